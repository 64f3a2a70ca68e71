import { autoDeleteNote } from "../rooms/changeRoom.js";
import { archiveAutoDeletedNote, deleteAutoDeletedNote, restoreAutoDeletedNote } from "../rooms/history.js";
import { answerError, type ClientRequest, type MessageOf } from "./clientRequest.js";

/** A window saw the live pin's time run out; the relay has the last word on that. */
export function requestAutoDelete(
  request: ClientRequest,
  { expectedDeadline }: MessageOf<"note:auto-delete">,
) {
  if (expectedDeadline === 0)
    return answerError(request, "Auto-delete deadline must be a finite positive number.");
  autoDeleteNote(request.relay, request.room, expectedDeadline);
}

export function restoreHistoryEntry(
  request: ClientRequest,
  { historyId, restoredNoteId }: MessageOf<"history:restore">,
): void {
  const { relay, room, clientId } = request;
  const outcome = restoreAutoDeletedNote(relay, room, historyId, clientId, restoredNoteId);
  if (outcome === "refused") answerError(request, "This pin could not be restored. The history was kept.");
}

export function archiveHistoryEntry(
  { relay, room, clientId }: ClientRequest,
  { entry }: MessageOf<"history:archive">,
): void {
  // The client may know the pin by the id from before a pairing, under which the group has deleted nothing.
  const { note } = entry;
  const id = room.meshBridge?.findNoteId(note.id) ?? note.id;
  archiveAutoDeletedNote(relay, room, id === note.id ? entry : { ...entry, note: { ...note, id } }, clientId);
}

export function deleteHistoryEntry(
  { relay, room, clientId }: ClientRequest,
  { historyId }: MessageOf<"history:delete">,
): void {
  deleteAutoDeletedNote(relay, room, historyId, clientId);
}
