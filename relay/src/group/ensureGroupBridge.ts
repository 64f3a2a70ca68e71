import { describeFailure, messageOf } from "../model/describeFailure.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { createBridgeCallbacks } from "./bridgeCallbacks.js";

/**
 * Joins the local desktop's room to its group and returns the bridge, started; undefined on a relay without
 * group options. There is one bridge for the whole installation: fails when another group owns it.
 */
export async function ensureGroupBridge(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): Promise<GroupSyncBridge | undefined> {
  const { group } = relay;
  if (!relay.options.groupSync || !group.service) return undefined;
  // Whoever asked first decides; after a failure the next one tries again.
  while (group.opening !== undefined) await group.opening.catch(() => {});
  if (group.bridge && isLeftBehind(group.bridge, room, localDeviceId))
    await retireBridge(relay, group.bridge);

  const { bridge } = group;
  if (!bridge) {
    group.opening = openBridge(relay, room, localDeviceId).finally(() => {
      group.opening = undefined;
    });
    return group.opening;
  }
  if (bridge.roomCode !== room.code || bridge.localDeviceId !== localDeviceId)
    throw new Error("A different group already owns this desktop installation.");
  if (room.sharing?.bridge !== bridge) room.sharing = { bridge };
  return bridge;
}

export const GROUP_NOT_OPENED = "The saved group could not be opened. Your data was kept.";

/**
 * The same for the main window's hello. A group that can't be opened keeps nobody from his notes: the room goes on by
 * itself, and the next hello tries again. Returns what the window has to hear of that, each reason once.
 */
export async function openGroupOfWindow(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): Promise<string | undefined> {
  const { group } = relay;
  try {
    await ensureGroupBridge(relay, room, localDeviceId);
    group.toldFailure = undefined;
  } catch (error) {
    // That is no failure to open: this room isn't the one of the group.
    if (group.bridge) throw error;
    console.warn("Vantorel group synchronization:", messageOf(error));
    // What replicas and stores say of their records is for nobody, though in sentences.
    const isForPeople = error instanceof Error && error.name === "Error" && !("code" in error);
    const reason = isForPeople ? describeFailure(error, GROUP_NOT_OPENED) : GROUP_NOT_OPENED;
    if (reason === group.toldFailure) return undefined;
    group.toldFailure = reason;
    return reason;
  }
}

/** The desktop was removed from the bridge's group and now stands alone in another room. */
function isLeftBehind(bridge: GroupSyncBridge, room: RelayRoom, localDeviceId: string): boolean {
  const { members } = room.group;
  return (
    bridge.roomCode !== room.code &&
    bridge.localDeviceId === localDeviceId &&
    !bridge.node.view.group.members.some((member) => member.deviceId === localDeviceId) &&
    members.length === 1 &&
    members[0]!.deviceId === localDeviceId
  );
}

async function openBridge(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): Promise<GroupSyncBridge> {
  const { group, manualApproval, options } = relay;
  const environment = options.environment ?? "production";
  const bridge = await group.service!.create(
    { ...options.groupSync!, manualApproval, environment },
    room,
    localDeviceId,
    createBridgeCallbacks(relay, room, localDeviceId),
  );
  group.bridge = bridge;
  room.sharing = { bridge };
  try {
    if (relay.closing) throw new Error("The relay is closing.");
    await removeRevoked(room, bridge);
    await bridge.start();
  } catch (error) {
    // A bridge that never started would keep the desktop out of its group until the next restart.
    await retireBridge(relay, bridge).catch(() => {});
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

async function retireBridge({ group, rooms }: RelayState, bridge: GroupSyncBridge): Promise<void> {
  try {
    await bridge.close();
  } finally {
    for (const room of rooms.values()) if (room.sharing?.bridge === bridge) room.sharing = undefined;
    if (group.bridge === bridge) group.bridge = undefined;
  }
}
