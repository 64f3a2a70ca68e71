import { deepCopy } from "@vantorel/protocol";
import { isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import type { GroupRoom, GroupSyncBridge, GroupSyncBridgeCallbacks } from "../model/group.js";
import type { BridgeState } from "./bridgeState.js";
import { beginRoomChange, changeGroupDocument, shareOwnContent } from "./changeGroup.js";
import { CheckpointFiles } from "./checkpointFiles.js";
import { openGroup, settleStandalone } from "./goAlone.js";
import { mirrorGroup } from "./mirrorGroup.js";
import { openCheckpoint } from "./openCheckpoint.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";
import { GroupPeers } from "./peers.js";
import { readRoomContent } from "./roomContent.js";
import { startMesh } from "./runtime.js";
import { prepareSandboxPairing, readSandboxDocumentImport } from "./sandbox/prepareSandboxPairing.js";
import { createSandboxPolicy } from "./sandbox/sandboxPolicy.js";

/** Opens the group of a room, or makes one; nothing runs before `start`. Fails with a text for the user. */
export async function createGroupSyncBridge(
  parts: GroupBridgeParts,
  options: GroupBridgeOptions,
  room: GroupRoom,
  localDeviceId: string,
  callbacks: GroupSyncBridgeCallbacks,
): Promise<GroupSyncBridge> {
  const { log, onBase } = callbacks;
  const files = new CheckpointFiles(options.stateFile, parts.fileSystem, log, () => onBase(null));
  const sandbox = createSandboxPolicy(files, options, localDeviceId);
  const now = parts.now ?? Date.now;
  const opened = await openCheckpoint({ files, options, room, localDeviceId, sandbox, onBase, now });
  const bridge = {
    options,
    parts,
    room,
    callbacks,
    localDeviceId,
    roomCode: room.code,
    files,
    peers: new GroupPeers(),
    isQuarantined: sandbox.isQuarantined(opened.journal),
    busy: 0,
    needsMirror: false,
    isStarted: false,
    isClosing: false,
    isRetiring: false,
  } as BridgeState;
  openGroup(bridge, opened.checkpoint, opened.journal);
  return presentBridge(bridge);
}

/** The bridge as the relay knows it. */
function presentBridge(bridge: BridgeState): GroupSyncBridge {
  const { localDeviceId, options, peers, room, roomCode } = bridge;
  return {
    roomCode,
    localDeviceId,
    node: {
      get view() {
        return bridge.runtime.read().view;
      },
      get autoClearPresentationDeadline() {
        return bridge.runtime.node.autoClearPresentationDeadline;
      },
      rename: (deviceId, name) => bridge.runtime.node.rename(deviceId, name),
      remove: (deviceId) => bridge.runtime.node.remove(deviceId),
      updateDocument: (before, document, history, deletedPinIds) =>
        changeGroupDocument(
          bridge,
          { ...readRoomContent(room), document: before },
          { document, history, deletedPinIds },
        ),
    },
    get mesh() {
      return bridge.runtime.mesh;
    },
    get onlinePeers() {
      return peers.online;
    },
    get sandboxPairingRequired() {
      return bridge.isQuarantined;
    },
    get isStandalone() {
      const { shared } = bridge.runtime.node;
      return isGroupSyncStateStandalone(shared, localDeviceId, options.localFingerprintBase64);
    },
    get sandboxDocumentImport() {
      return readSandboxDocumentImport(bridge);
    },
    start: () => start(bridge),
    close: () => close(bridge),
    async settleStandalone() {
      await bridge.leaving;
      await settleStandalone(bridge);
    },
    beginLegacyMutation: (room) => beginRoomChange(bridge, room),
    shareOwnContent: () => shareOwnContent(bridge),
    mirror: () => mirrorGroup(bridge),
    findNoteId: (id) => bridge.shown.ids.noteId(id),
    publishPresence: (presence) => bridge.runtime.presence.publish(presence),
    bootstrapFor(deviceId) {
      const { mesh, node, read } = bridge.runtime;
      if (!read().view.group.members.some((member) => member.deviceId === deviceId)) return null;
      const deliveries = mesh.privateState.deliveries.filter(({ recipient }) => recipient === deviceId);
      return { state: deepCopy(node.safe), profiles: deliveries.map(({ route }) => route) };
    },
    prepareSandboxPairing: () => prepareSandboxPairing(bridge),
    prepareForDataReset() {
      const leaving = prepareForDataReset(bridge);
      bridge.leaving = leaving.catch(() => {});
      return leaving;
    },
  };
}

async function start(bridge: BridgeState): Promise<void> {
  if (bridge.isClosing) return;
  if (bridge.isQuarantined) return mirrorGroup(bridge);
  await startMesh(bridge.runtime);
  bridge.isStarted = true;
  await settleStandalone(bridge);
  mirrorGroup(bridge);
  await shareOwnContent(bridge);
}

async function close(bridge: BridgeState): Promise<void> {
  bridge.isClosing = true;
  bridge.runtime.presence.close();
  await bridge.standaloneTask?.catch(() => {});
  // The task may have opened another one meanwhile.
  const { mesh, node, presence } = bridge.runtime;
  presence.close();
  await node.drain();
  // The others are to have the last letter before the links end.
  await bridge.files.settle();
  try {
    await mesh.close();
  } finally {
    node.close();
    // What it was still storing.
    await node.drain();
    await bridge.files.close();
  }
}

/**
 * Takes this desktop out of a shared group; resolves when the others know, or will learn it without this desktop. That is
 * demanded only once.
 */
async function prepareForDataReset(bridge: BridgeState): Promise<void> {
  await bridge.standaloneTask;
  // The real users' group is out of reach, and none of a sandbox's business.
  if (bridge.isQuarantined) return;
  const { localDeviceId, runtime } = bridge;
  const { mesh, node } = runtime;
  bridge.busy++;
  try {
    await node.drain();
    const { members } = runtime.read().view.group;
    const isMember = members.length > 1 && members.some(({ deviceId }) => deviceId === localDeviceId);
    if (isMember) await node.remove(localDeviceId);
    await mesh.prepareForDataReset().catch((error) => {
      // Its user was told so the last time, and tries again: there may be nobody left who can hear of it.
      if (isMember) throw error;
    });
  } finally {
    bridge.busy--;
    if (bridge.needsMirror) mirrorGroup(bridge);
  }
}
