import {
  type AutoDeletedNote,
  applyArchivedNoteCreatorOwnership,
  createId,
  deleteAutoDeletedHistoryEntry,
  isValidLiveDocument,
  rememberDocumentVersion,
  replaceRoomHistory,
  restoreAutoDeletedHistory,
} from "@vantorel/protocol";
import type { HistoryOutcome, RelayContext } from "../context.js";
import { broadcast } from "../rooms/broadcast.js";
import type { RelayRoom } from "../rooms/room.js";
import { archiveEntry } from "./expiry.js";

/** Brings a cleared or deleted pin back as the first saved one, under the wanted id where that is free. */
export function restoreAutoDeletedNote(
  context: RelayContext,
  room: RelayRoom,
  historyId: string,
  requester: string,
  wantedId?: string,
): HistoryOutcome {
  const entry = room.autoDeletedNotes.find(({ id }) => id === historyId);
  if (!entry) return "absent";
  const now = context.options.now();
  // What a group has deleted stays deleted under that id, whatever this room does.
  const isLost = room.meshBridge !== undefined && room.deletedPinIds.has(wantedId ?? entry.note.id);
  const restoration = restoreAutoDeletedHistory(
    room.document,
    room.autoDeletedNotes,
    historyId,
    isLost ? createId("note", now) : wantedId,
    now,
  );
  if (!restoration) return "refused";
  const document = { ...restoration.document, version: room.document.version + 1 };
  if (!isValidLiveDocument(document)) return "refused";

  const restoredNoteId = restoration.restoredNote.id;
  room.document = document;
  room.deletedPinIds.delete(restoredNoteId);
  room.protectedRestoredPins.set(restoredNoteId, document.version);
  rememberDocumentVersion(room);
  replaceRoomHistory(room, restoration.autoDeletedNotes);
  context.scheduleAutoDelete(room);
  context.schedulePersistence();
  broadcast(room, {
    type: "history:restored",
    historyId,
    restoredNoteId,
    document: room.document,
    autoDeletedNotes: room.autoDeletedNotes,
    updatedBy: requester,
  });
  return "applied";
}

/** Takes a pin that a client has deleted into the history. The pin leaves the document with the client's next one. */
export function archiveAutoDeletedNote(
  context: RelayContext,
  room: RelayRoom,
  entry: AutoDeletedNote,
  requester: string,
): void {
  if (!room.consumedHistoryIds.has(entry.id))
    archiveEntry(room, applyArchivedNoteCreatorOwnership(room, entry, requester));
  // A client that repeats itself is answered again, or it would go on.
  announceHistory(context, room, "history:archived", entry.id, requester);
}

/** Deletes an entry for good. */
export function deleteAutoDeletedNote(
  context: RelayContext,
  room: RelayRoom,
  historyId: string,
  requester: string,
): HistoryOutcome {
  const kept = deleteAutoDeletedHistoryEntry(room.autoDeletedNotes, historyId);
  if (!kept) return "absent";
  replaceRoomHistory(room, kept);
  announceHistory(context, room, "history:deleted", historyId, requester);
  return "applied";
}

function announceHistory(
  context: RelayContext,
  room: RelayRoom,
  type: "history:archived" | "history:deleted",
  historyId: string,
  updatedBy: string,
): void {
  context.schedulePersistence();
  broadcast(room, { type, historyId, autoDeletedNotes: room.autoDeletedNotes, updatedBy });
}
