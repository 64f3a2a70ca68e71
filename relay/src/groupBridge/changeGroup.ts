import type { ObservedGroupState } from "@vantorel/protocol/group";
import type { GroupRoom } from "../model/group.js";
import type { BridgeState } from "./bridgeState.js";
import { joinHistories, STORAGE_FULL } from "./leftOut.js";
import { joinToGroup, mirrorGroup } from "./mirrorGroup.js";
import { hasSameContent, type RoomContent, readRoomContent } from "./roomContent.js";

/**
 * Begins a change of the room, which is the caller's to make. The result writes into the group what has changed. When that fails,
 * `restore` gives the room back what it had.
 */
export function beginRoomChange(
  bridge: BridgeState,
  room: GroupRoom,
  restore: () => void,
): () => Promise<void> {
  if (bridge.isClosing)
    throw new Error("Vantorel is preparing Connect. Your data was kept. Try again shortly.");
  const before = readRoomContent(room);
  // What comes in from now on is unknown to the author of this change.
  const { observed } = bridge.shown;
  return whileBusy(bridge, async () => {
    const after = readRoomContent(room);
    if (hasSameContent(before, after)) return;
    await shareRoom(bridge, before, after, observed).catch((error) => {
      restore();
      throw error;
    });
  });
}

/** Writes a change that isn't made in the room: that follows when the group has it. */
export const changeGroupDocument = (
  bridge: BridgeState,
  before: RoomContent,
  after: RoomContent,
): Promise<void> => whileBusy(bridge, () => writeChange(bridge, before, after, bridge.shown.observed))();

/** Writes what the room has and the group lacks, if anything. A change that is under way does that too. */
export async function shareOwnContent(bridge: BridgeState): Promise<void> {
  const { busy, callbacks, local, room, shown } = bridge;
  const isMember = shown.view.group.members.some(({ deviceId }) => deviceId === local.deviceId);
  if (room.groupBase === undefined || busy > 0 || !isMember || bridge.isClosing) return;
  const content = readRoomContent(room);
  const share = () => shareRoom(bridge, content, content, shown.observed);
  await whileBusy(bridge, share)().catch(callbacks.onError);
}

/** Holds the mirror back from now on until the returned operation has ended. */
export function whileBusy(bridge: BridgeState, operation: () => Promise<void>): () => Promise<void> {
  bridge.busy++;
  return async () => {
    try {
      await operation();
    } finally {
      bridge.busy--;
      if (bridge.busy === 0 && bridge.shown !== bridge.read()) mirrorGroup(bridge);
    }
  };
}

/** Writes what the room has beyond `before`. Where there is no place for that, the room keeps it and says so. */
async function shareRoom(
  bridge: BridgeState,
  before: RoomContent,
  after: RoomContent,
  observed: ObservedGroupState,
): Promise<void> {
  const { callbacks, persistRoomChange, room } = bridge;
  const hasOwn = room.groupBase !== undefined;
  try {
    await writeChange(bridge, before, after, observed, persistRoomChange);
    // The room's log knows that already, and also whether the disk has taken it.
    if (room.groupBase !== undefined) callbacks.onBase(undefined);
  } catch (error) {
    const { code, message, syscall } = Object(error);
    // Any other change would be refused as well.
    const isFull = code === "replica_limit" || message === STORAGE_FULL || syscall !== undefined;
    if (!isFull) throw error;
    if (!hasOwn) callbacks.onBase(before);
    callbacks.onUnshared(STORAGE_FULL);
  }
}

async function writeChange(
  bridge: BridgeState,
  before: RoomContent,
  after: RoomContent,
  observed: ObservedGroupState,
  persist?: BridgeState["persistRoomChange"],
): Promise<void> {
  const { node, read, room } = bridge;
  const { groupId } = node.shared.document;
  const { groupBase } = room;
  // After a pairing the notes have other ids, and what the room kept for itself belongs to this change too.
  const isDirect = groupBase === undefined && observed.document.groupId === groupId;
  const change = isDirect
    ? { ...after, history: joinHistories(observed.history, before.history, after.history) }
    : joinToGroup(bridge, after, groupBase === undefined ? before : groupBase);
  if (!change) throw new Error(STORAGE_FULL);
  const start = isDirect ? { ...before, observed } : { ...read().view, observed: read().observed };
  const { document, history, deletedPinIds, letters } = change;
  try {
    await node.updateDocument(
      start.document,
      document,
      history,
      deletedPinIds,
      start.observed,
      letters,
      persist,
    );
  } catch (error) {
    if (node.shared.document.groupId === groupId) throw error;
    await writeChange(bridge, before, after, observed, persist);
  }
}
