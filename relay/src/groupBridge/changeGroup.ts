import { GroupDocumentReplicaError, type ObservedGroupState } from "@vantorel/protocol/group";
import type { GroupRoom } from "../model/group.js";
import type { BridgeState } from "./bridgeState.js";
import { settleStandalone } from "./goAlone.js";
import { joinHistories } from "./leftOut.js";
import { joinToGroup, mirrorGroup, showLeftOut } from "./mirrorGroup.js";
import { hasSameContent, type RoomContent, readRoomContent } from "./roomContent.js";
import { toError } from "./toError.js";

const STORAGE_FULL = "Sync storage is full. Your data was kept.";
const DISK_FULL =
  "Storage is full. Free some space and keep Vantorel open, or your latest changes will be lost.";
const NOT_STORED = "Your changes can't be saved for your other computers at the moment. Your data was kept.";

/**
 * Begins a change of the room, which is the caller's to make. The result writes into the group what has changed; it
 * fails when the group's own content must be shown again.
 */
export function beginRoomChange(bridge: BridgeState, room: GroupRoom): () => Promise<void> {
  if (bridge.isRetiring || bridge.isClosing)
    throw new Error("Vantorel is preparing Connect. Your data was kept. Try again shortly.");
  const before = readRoomContent(room);
  // What comes in from now on is unknown to the author of this change.
  const { observed } = bridge.shown;
  return whileBusy(bridge, async () => {
    const after = readRoomContent(room);
    if (hasSameContent(before, after)) return;
    try {
      await writeChange(bridge, before, after, observed, true);
    } catch (error) {
      if (!isWithoutPlace(error)) {
        // The rest is in the group.
        showLeftOut(bridge, before.history);
        throw error;
      }
      if (room.groupBase === undefined) bridge.callbacks.onBase(before);
      bridge.callbacks.onUnshared(describeRefusal(error));
    }
  });
}

/** Writes a change that isn't made in the room: that follows when the group has it. */
export const changeGroupDocument = (
  bridge: BridgeState,
  before: RoomContent,
  after: RoomContent,
): Promise<void> =>
  whileBusy(bridge, () => writeChange(bridge, before, after, bridge.shown.observed, false))();

/** Writes what the room has and the group lacks, if anything. Where that can't be, the room keeps it and says so. */
export async function shareOwnContent(bridge: BridgeState): Promise<void> {
  const { callbacks, localDeviceId, room, shown } = bridge;
  const isMember = shown.view.group.members.some(({ deviceId }) => deviceId === localDeviceId);
  if (room.groupBase === undefined || !isMember || bridge.isRetiring || bridge.isClosing) return;
  const content = readRoomContent(room);
  try {
    await whileBusy(bridge, () => writeChange(bridge, content, content, shown.observed, true))();
  } catch (error) {
    if (isWithoutPlace(error)) callbacks.onUnshared(describeRefusal(error));
    else callbacks.onError(toError(error));
  }
}

/** Holds the mirror back from now on until the returned operation has ended. */
function whileBusy(bridge: BridgeState, operation: () => Promise<void>): () => Promise<void> {
  bridge.busy++;
  return async () => {
    try {
      await operation();
    } catch (error) {
      bridge.needsMirror = true;
      throw error;
    } finally {
      await endChange(bridge);
    }
  };
}

async function endChange(bridge: BridgeState): Promise<void> {
  bridge.busy--;
  if (bridge.busy > 0) return;
  if (bridge.needsMirror) mirrorGroup(bridge);
  // The change is made, whatever comes of this; the next message tries it again.
  await settleStandalone(bridge).catch((error) => bridge.callbacks.onError(toError(error)));
}

async function writeChange(
  bridge: BridgeState,
  before: RoomContent,
  after: RoomContent,
  observed: ObservedGroupState,
  isFromRoom: boolean,
): Promise<void> {
  const { callbacks, room, runtime } = bridge;
  const { node } = runtime;
  const { groupId } = node.shared.document;
  // After a pairing the notes have other ids, and what the room kept for itself belongs to this change too.
  const hasOwn = room.groupBase !== undefined;
  const isDirect = !hasOwn && observed.document.groupId === groupId;
  const history = joinHistories(observed.history, before.history, after.history);
  const change = isDirect
    ? { before, after: { ...after, history }, observed }
    : rebase(bridge, before, after);
  try {
    await node.updateDocument(
      change.before.document,
      change.after.document,
      change.after.history,
      change.after.deletedPinIds,
      change.observed,
      change.after.letters,
      isFromRoom ? runtime.persistRoomChange : undefined,
    );
  } catch (error) {
    if (node.shared.document.groupId === groupId) throw error;
    return writeChange(bridge, before, after, observed, isFromRoom);
  }
  if (hasOwn) callbacks.onBase(undefined);
}

/** The same change, made in what the group has now. */
function rebase(bridge: BridgeState, before: RoomContent, after: RoomContent) {
  const { view, observed } = bridge.runtime.read();
  const { groupBase = before } = bridge.room;
  const joined = joinToGroup(bridge, after, groupBase);
  if (!joined) throw new Error(STORAGE_FULL);
  return { before: view, after: joined, observed };
}

const isGroupFull = (error: unknown): boolean =>
  (error instanceof GroupDocumentReplicaError && error.code === "replica_limit") ||
  (error instanceof Error && error.message === STORAGE_FULL);
const isDiskFull = (error: unknown): boolean => ["ENOSPC", "EDQUOT", "EFBIG"].includes(Object(error).code);

/** Whether the change itself was right, but the group has no space for it or the disk doesn't take it. */
const isWithoutPlace = (error: unknown): boolean =>
  isGroupFull(error) || isDiskFull(error) || (error instanceof Error && "syscall" in error);

const describeRefusal = (error: unknown): string =>
  isDiskFull(error) ? DISK_FULL : isGroupFull(error) ? STORAGE_FULL : NOT_STORED;
