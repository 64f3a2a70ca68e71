import {
  type AutoDeletedNote,
  expireAutoClear,
  mergeAutoDeletedNotes,
  mergePinTombstonesStrict,
  rememberDocumentVersion,
  replaceRoomHistory,
} from "@vantorel/protocol";
import type { RelayContext } from "../context.js";
import { describeFailure } from "../group/describeFailure.js";
import { findAutoClearDeadline } from "../rooms/autoClearDeadline.js";
import { broadcast } from "../rooms/broadcast.js";
import type { RelayRoom } from "../rooms/room.js";

/** Clears the room's active note in the background, if that deadline is still in force and has passed. */
export function autoDeleteNote(context: RelayContext, room: RelayRoom, expectedDeadline: number): void {
  expireNote(context, room, expectedDeadline).catch((error) =>
    console.warn("Vantorel group auto-delete:", describeFailure(error, "failed")),
  );
}

/** Waits for the group only: in a room of its own the note is cleared before this returns. */
async function expireNote(context: RelayContext, room: RelayRoom, expectedDeadline: number): Promise<void> {
  const bridge = room.meshBridge;
  if (bridge) await bridge.settleStandalone();
  if (context.closing || room.meshBridge !== bridge) return;

  const { document } = room;
  if (document.autoClearDeadline !== expectedDeadline) return;
  const deadline = findAutoClearDeadline(document, room);
  if (deadline === null) return;
  const now = context.options.now();
  if (now < deadline) return context.scheduleAutoDelete(room);
  // By the clock of the desktop that set it, the deadline has passed, even where this one's runs behind.
  const expiry = expireAutoClear(document, expectedDeadline, Math.max(now, expectedDeadline));
  if (!expiry) return;

  const { historyEntry: entry } = expiry;
  if (bridge) {
    const history = entry ? mergeAutoDeletedNotes([entry], room.autoDeletedNotes) : room.autoDeletedNotes;
    const deletedPinIds = mergePinTombstonesStrict(room.deletedPinIds, entry ? [entry.note.id] : []);
    // The room follows when the group has taken it.
    return bridge.node.updateDocument(document, expiry.document, history, [...deletedPinIds]);
  }
  const isArchived = entry !== null && archiveEntry(room, entry);
  room.document = { ...expiry.document, version: document.version + 1 };
  rememberDocumentVersion(room);
  context.schedulePersistence();
  if (isArchived) broadcast(room, { type: "history:updated", autoDeletedNotes: room.autoDeletedNotes });
  broadcast(room, {
    type: "document:updated",
    autoClearRemainingMs: context.autoClearRemainingMs(room.document, room),
    document: room.document,
    deletedPinIds: [...room.deletedPinIds],
    updatedBy: "relay",
  });
}

/**
 * Puts an entry into the room's history and its note among the deleted ones. Returns whether the history holds it
 * now: it doesn't when it is older than all entries there, or was restored or deleted before.
 */
export function archiveEntry(room: RelayRoom, entry: AutoDeletedNote): boolean {
  room.deletedPinIds = mergePinTombstonesStrict(room.deletedPinIds, [entry.note.id]);
  if (room.consumedHistoryIds.has(entry.id)) return false;
  replaceRoomHistory(room, mergeAutoDeletedNotes([entry], room.autoDeletedNotes), [entry.id]);
  return room.autoDeletedNotes.some(({ id }) => id === entry.id);
}
