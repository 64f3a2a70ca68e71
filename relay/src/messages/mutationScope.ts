import type { RelayMessage } from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast, getPeers } from "../rooms/broadcast.js";
import { scheduleAutoDelete } from "../rooms/changeRoom.js";
import { listDeletions } from "../rooms/describeRoom.js";
import { findShownHistory } from "../rooms/messageSpace.js";
import { schedulePersistence } from "../state/persistence.js";

/** What a change replaces in a room, or its group meanwhile. */
const CHANGED = [
  "autoDeletedNotes",
  "consumedHistoryIds",
  "deletedPinIds",
  "document",
  "group",
  "groupBase",
  "protectedRestoredPins",
  "submissions",
  "textHistory",
] as const;

/**
 * Applies a change to a room. Where the room belongs to a group, its clients hear of the change only once the
 * group has it: until then all broadcasts are held back, and when that fails the room shows the group's state
 * again as if nothing had happened.
 */
export async function runInMutationScope<Result>(
  relay: RelayState,
  room: RelayRoom,
  change: () => Result | Promise<Result>,
): Promise<Result> {
  const { sharing } = room;
  if (!sharing) return change();
  const before = { ...room };
  const held: RelayMessage[] = [];
  const release = () => Object.assign(sharing, { before: undefined, heldMessages: undefined });
  const finish = sharing.bridge.beginLegacyMutation(room, () => {
    release();
    // Neither clients nor the disk have heard of it.
    for (const name of CHANGED) Object.assign(room, { [name]: before[name] });
    scheduleAutoDelete(relay, room);
  });
  Object.assign(sharing, { before, heldMessages: held });
  try {
    return await change();
  } finally {
    await finish().catch((error) => {
      release();
      // Who came or went meanwhile, and what was uploaded, has nothing to do with the change that failed.
      if (held.some(({ type }) => type === "peers:updated"))
        broadcast(room, { type: "peers:updated", peers: getPeers(room) });
      broadcast(room, ...held.filter(({ type }) => type === "asset:available"));
      throw error;
    });
    release();
    // Of what the group has no place for, or doesn't share, the disk learns only now. Most messages, as each move of a cursor,
    // change nothing that is stored.
    if (room.document !== before.document || room.autoDeletedNotes !== before.autoDeletedNotes)
      schedulePersistence(relay);
    broadcast(room, ...held.map((message) => rebase(room, message)));
  }
}

/** The group may have merged more into the room meanwhile, and what clients get must be its newest state. */
function rebase(room: RelayRoom, message: RelayMessage): RelayMessage {
  switch (message.type) {
    case "document:updated":
      return { ...message, document: room.document, deletedPinIds: listDeletions(room.deletedPinIds) };
    case "history:updated":
      return { ...message, autoDeletedNotes: findShownHistory(room) };
    case "group:updated":
      return { ...message, group: room.group };
    default:
      return message;
  }
}
