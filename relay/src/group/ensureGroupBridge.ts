import { describeFailure, messageOf } from "../model/describeFailure.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast } from "../rooms/broadcast.js";
import { PERSISTENCE_RETRY_MS } from "../state/persistence.js";
import { createBridgeCallbacks } from "./bridgeCallbacks.js";
import { retractGroupInvite, windowsOf } from "./ownWindows.js";

/**
 * Joins the local desktop's room to its group and returns the bridge, started; undefined on a relay without
 * group options. There is one bridge for the whole installation: fails when another group owns it. As whatever opens or closes
 * a bridge, it has its turn in the application queue: so nobody's message comes between.
 */
export async function ensureGroupBridge(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): Promise<GroupSyncBridge | undefined> {
  const { group } = relay;
  if (!relay.options.groupSync || !group.service) return undefined;
  if (group.bridge && isLeftBehind(group.bridge, room, localDeviceId))
    await retireBridge(relay, group.bridge);

  const { bridge } = group;
  if (!bridge) return openBridge(relay, room, localDeviceId);
  if (bridge.roomCode !== room.code || bridge.localDeviceId !== localDeviceId)
    throw new Error("A different group already owns this desktop installation.");
  if (room.sharing?.bridge !== bridge) room.sharing = { bridge };
  return bridge;
}

/** The same, but a sandbox leaves a group of the real users, with all its notes. When that fails, it goes on there. */
export async function ensureOwnGroup(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): Promise<GroupSyncBridge | undefined> {
  const bridge = await ensureGroupBridge(relay, room, localDeviceId);
  if (!bridge?.sandboxPairingRequired) return bridge;
  await retireBridge(relay, bridge);
  try {
    return await openBridge(relay, room, localDeviceId, { leavesRealGroup: true });
  } catch (error) {
    await reopenGroup(relay, room, localDeviceId);
    throw error;
  }
}

export const GROUP_NOT_OPENED = "The saved group could not be opened. Your data was kept.";

/**
 * The same for the main window's hello. A group that can't be opened keeps nobody from his notes: the room goes on by
 * itself, and it is tried again until it is open. Returns what the window has to hear of that, each reason once.
 */
export async function openGroupOfWindow(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): Promise<string | undefined> {
  const { group } = relay;
  clearTimeout(group.retryTimer);
  try {
    await ensureGroupBridge(relay, room, localDeviceId);
    group.toldFailure = undefined;
  } catch (error) {
    // That is no failure to open: this room isn't the one of the group.
    if (group.bridge) throw error;
    console.warn("Vantorel group synchronization:", messageOf(error));
    const tryAgain = async () => {
      // A window that has left the room says hello wherever it comes.
      if (!relay.closing && !group.bridge && windowsOf(room, localDeviceId).length > 0)
        await reopenGroup(relay, room, localDeviceId);
    };
    const retry = () => void group.applicationQueue.run(tryAgain);
    group.retryTimer = setTimeout(retry, PERSISTENCE_RETRY_MS).unref();
    // What replicas and stores say of their records is for nobody, though in sentences.
    const isForPeople = error instanceof Error && error.name === "Error" && !("code" in error);
    const reason = isForPeople ? describeFailure(error, GROUP_NOT_OPENED) : GROUP_NOT_OPENED;
    if (reason === group.toldFailure) return undefined;
    group.toldFailure = reason;
    return reason;
  }
}

/** To be called before each message: gives a desktop that all others have left a group of its own. */
export async function settleStandalone(relay: RelayState, room: RelayRoom): Promise<void> {
  const bridge = room.sharing?.bridge;
  if (bridge?.isLeftAlone) await reopenGroup(relay, room, bridge.localDeviceId);
}

/** The same without a hello, for the windows that are there. */
async function reopenGroup(relay: RelayState, room: RelayRoom, localDeviceId: string): Promise<void> {
  const message = await openGroupOfWindow(relay, room, localDeviceId);
  if (message !== undefined) broadcast(room, { type: "error", code: "invalid_message", message });
}

/** The others have left the bridge's group, or the desktop was removed from it and now stands alone in another room. */
function isLeftBehind(bridge: GroupSyncBridge, room: RelayRoom, localDeviceId: string): boolean {
  if (bridge.localDeviceId !== localDeviceId) return false;
  if (bridge.roomCode === room.code) return bridge.isLeftAlone;
  const { members } = room.group;
  return (
    !bridge.node.view.group.members.some((member) => member.deviceId === localDeviceId) &&
    members.length === 1 &&
    members[0]!.deviceId === localDeviceId
  );
}

async function openBridge(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
  more: { leavesRealGroup?: boolean } = {},
): Promise<GroupSyncBridge> {
  const { group, manualApproval, options } = relay;
  const environment = options.environment ?? "production";
  if (relay.closing) throw new Error("The relay is closing.");
  const bridge = await group.service!.create(
    { ...options.groupSync!, ...more, manualApproval, environment },
    room,
    localDeviceId,
    createBridgeCallbacks(relay, room, localDeviceId),
  );
  group.bridge = bridge;
  room.sharing = { bridge };
  try {
    await removeRevoked(room, bridge);
    await bridge.start();
  } catch (error) {
    // A bridge that never started would keep the desktop out of its group until the next restart.
    await retireBridge(relay, bridge);
    throw error;
  }
  return bridge;
}

/**
 * Who was removed while the group was closed must not come back with it. To be called before the start: the room keeps its own
 * list until all are gone.
 */
async function removeRevoked(
  { group, revokedDeviceIds }: RelayRoom,
  { localDeviceId, node, sandboxPairingRequired }: GroupSyncBridge,
): Promise<void> {
  // A power cut may have left the room behind the group. Then whoever it has as removed may be back since.
  const { groupId, revision, members } = node.view.group;
  const isNewer = group.groupId === groupId && group.revision > revision;
  if (sandboxPairingRequired || !isNewer) return;
  const present = new Set([localDeviceId, ...group.members.map(({ deviceId }) => deviceId)]);
  const removed = members.filter(({ deviceId }) => revokedDeviceIds.has(deviceId) && !present.has(deviceId));
  for (const { deviceId } of removed) await node.remove(deviceId);
}

/** Never fails: what the group's file lacks then is in the room's log. */
async function retireBridge({ group, rooms }: RelayState, bridge: GroupSyncBridge): Promise<void> {
  await bridge.close().catch((error) => console.warn("Vantorel group synchronization:", messageOf(error)));
  for (const room of rooms.values()) {
    if (room.sharing?.bridge !== bridge) continue;
    retractGroupInvite(room, bridge.localDeviceId);
    room.sharing = undefined;
  }
  if (group.bridge === bridge) group.bridge = undefined;
}
