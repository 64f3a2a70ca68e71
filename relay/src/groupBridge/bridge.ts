import { deepCopy } from "@vantorel/protocol";
import { isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import type { GroupRoom, GroupSyncBridge, GroupSyncBridgeCallbacks } from "../model/group.js";
import type { BridgeState } from "./bridgeState.js";
import { beginRoomChange, changeGroupDocument, shareOwnContent, whileBusy } from "./changeGroup.js";
import { CheckpointFiles } from "./checkpointFiles.js";
import { mirrorGroup } from "./mirrorGroup.js";
import { isLeftAlone } from "./newGroup.js";
import { openCheckpoint } from "./openCheckpoint.js";
import { openGroup } from "./openGroup.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";
import { readRoomContent } from "./roomContent.js";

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
  return presentBridge(openGroup(context, await openCheckpoint(context)));
}

/** The bridge as the relay knows it. */
function presentBridge(bridge: BridgeState): GroupSyncBridge {
  const { checkpoint, isQuarantined, local, mesh, node, peers, presence, read, room } = bridge;
  const { deviceId, fingerprintBase64 } = local;
  return {
    roomCode: room.code,
    localDeviceId: deviceId,
    node: {
      get view() {
        return read().view;
      },
      get autoClearPresentationDeadline() {
        return node.autoClearPresentationDeadline;
      },
      rename: (deviceId, name) => node.rename(deviceId, name),
      remove: (deviceId) => node.remove(deviceId),
      updateDocument: (before, document, history, deletedPinIds) =>
        changeGroupDocument(
          bridge,
          { ...readRoomContent(room), document: before },
          { document, history, deletedPinIds },
        ),
    },
    mesh,
    get onlinePeers() {
      return peers.online;
    },
    sandboxPairingRequired: isQuarantined,
    get isStandalone() {
      return isGroupSyncStateStandalone(node.shared, deviceId, fingerprintBase64);
    },
    get isLeftAlone() {
      return !isQuarantined && isLeftAlone(node.shared, bridge);
    },
    sandboxDocumentImport: checkpoint.sandboxDocumentImport,
    start: () => start(bridge),
    close: () => close(bridge),
    beginLegacyMutation: (room, restore) => beginRoomChange(bridge, room, restore),
    shareOwnContent: () => shareOwnContent(bridge),
    findNoteId: (id) => bridge.shown.ids.noteId(id),
    publishPresence: (state) => presence.publish(state),
    bootstrapFor(deviceId) {
      if (!read().view.group.members.some((member) => member.deviceId === deviceId)) return null;
      const deliveries = mesh.privateState.deliveries.filter(({ recipient }) => recipient === deviceId);
      return { state: deepCopy(node.safe), profiles: deliveries.map(({ route }) => route) };
    },
    prepareForDataReset: () => prepareForDataReset(bridge),
  };
}

async function start(bridge: BridgeState): Promise<void> {
  if (bridge.isClosing) return;
  bridge.busy--;
  // The room may lack all of it, not only what is new since it was opened.
  bridge.shown = bridge.read();
  mirrorGroup(bridge);
  // Before the others are heard: it is the same then as if it had never been apart from the group.
  await shareOwnContent(bridge);
  if (bridge.isQuarantined) return;
  await bridge.mesh.start();
  bridge.isMeshStarted = true;
}

async function close(bridge: BridgeState): Promise<void> {
  const { files, mesh, node, presence } = bridge;
  bridge.isClosing = true;
  await node.drain();
  // The others are to have the last letter before the links end.
  await files.settle();
  presence.close();
  try {
    await mesh.close();
  } finally {
    // What came over them until then.
    await node.drain();
    node.close();
    await files.close();
  }
}

/**
 * Takes this desktop out of a shared group; resolves when the others know, or will learn it without this desktop. That is
 * demanded only once.
 */
async function prepareForDataReset(bridge: BridgeState): Promise<void> {
  const { isQuarantined, local, mesh, node, read } = bridge;
  // The real users' group is out of reach, and none of a sandbox's business.
  if (isQuarantined) return;
  await whileBusy(bridge, async () => {
    await node.drain();
    const { deviceId } = local;
    const { members } = read().view.group;
    const isMember = members.length > 1 && members.some((member) => member.deviceId === deviceId);
    if (isMember) await node.remove(deviceId);
    await mesh.prepareForDataReset().catch((error) => {
      // Its user was told so the last time, and tries again: there may be nobody left who can hear of it.
      if (isMember) throw error;
    });
  })();
}
