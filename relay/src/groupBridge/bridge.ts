import { deepCopy } from "@vantorel/protocol";
import { isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import type { GroupRoom, GroupSyncBridge, GroupSyncBridgeCallbacks } from "../model/group.js";
import type { BridgeState } from "./bridgeState.js";
import { beginRoomChange, changeGroupDocument, shareOwnContent, whileBusy } from "./changeGroup.js";
import { CheckpointFiles } from "./checkpointFiles.js";
import { openGroup, settleStandalone } from "./goAlone.js";
import { mirrorGroup } from "./mirrorGroup.js";
import { openCheckpoint } from "./openCheckpoint.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";
import { readRoomContent } from "./roomContent.js";
import { closeRuntime, startMesh } from "./runtime.js";
import { prepareSandboxPairing } from "./sandboxPairing.js";

/** Opens the group of a room, or makes one; nothing runs before `start`. Fails with a text for the user. */
export async function createGroupSyncBridge(
  parts: GroupBridgeParts,
  options: GroupBridgeOptions,
  room: GroupRoom,
  deviceId: string,
  callbacks: GroupSyncBridgeCallbacks,
): Promise<GroupSyncBridge> {
  const { localFingerprintBase64: fingerprintBase64, stateFile } = options;
  const { fileSystem, now = Date.now } = parts;
  const files = new CheckpointFiles(stateFile, fileSystem, callbacks.log, () => callbacks.onBase(null));
  const context = { options, parts, room, callbacks, local: { deviceId, fingerprintBase64 }, files, now };
  const stored = await openCheckpoint(context);
  const bridge = { ...context, busy: 1, settlesFrom: 0, isClosing: false } as BridgeState; // until it starts
  openGroup(bridge, stored);
  return presentBridge(bridge);
}

/** The bridge as the relay knows it. */
function presentBridge(bridge: BridgeState): GroupSyncBridge {
  const { local, room } = bridge;
  const { deviceId, fingerprintBase64 } = local;
  return {
    roomCode: room.code,
    localDeviceId: deviceId,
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
      return bridge.runtime.peers.online;
    },
    get sandboxPairingRequired() {
      return bridge.isQuarantined;
    },
    get isStandalone() {
      return isGroupSyncStateStandalone(bridge.runtime.node.shared, deviceId, fingerprintBase64);
    },
    get sandboxDocumentImport() {
      return bridge.runtime.checkpoint.sandboxDocumentImport;
    },
    start: () => start(bridge),
    close: () => close(bridge),
    async settleStandalone() {
      await bridge.leaving;
      await settleStandalone(bridge);
    },
    beginLegacyMutation: (room, restore) => beginRoomChange(bridge, room, restore),
    shareOwnContent: () => shareOwnContent(bridge),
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
  bridge.busy--;
  // The room may lack all of it, not only what is new since it was opened.
  bridge.shown = bridge.runtime.read();
  mirrorGroup(bridge);
  // Before the others are heard: it is the same then as if it had never been apart from the group.
  await shareOwnContent(bridge);
  if (!bridge.isQuarantined) await startMesh(bridge.runtime);
  await settleStandalone(bridge);
}

async function close(bridge: BridgeState): Promise<void> {
  const { files } = bridge;
  bridge.isClosing = true;
  await bridge.exchange?.catch(() => {});
  await bridge.runtime.node.drain();
  // The others are to have the last letter before the links end.
  await files.settle();
  await closeRuntime(bridge.runtime).finally(() => files.close());
}

/**
 * Takes this desktop out of a shared group; resolves when the others know, or will learn it without this desktop. That is
 * demanded only once.
 */
async function prepareForDataReset(bridge: BridgeState): Promise<void> {
  await bridge.exchange;
  // The real users' group is out of reach, and none of a sandbox's business.
  if (bridge.isQuarantined) return;
  const { mesh, node, read } = bridge.runtime;
  await whileBusy(bridge, async () => {
    await node.drain();
    const { deviceId } = bridge.local;
    const { members } = read().view.group;
    const isMember = members.length > 1 && members.some((member) => member.deviceId === deviceId);
    if (isMember) await node.remove(deviceId);
    await mesh.prepareForDataReset().catch((error) => {
      // Its user was told so the last time, and tries again: there may be nobody left who can hear of it.
      if (isMember) throw error;
    });
  })();
}
