import { autoDeleteNote } from "../rooms/changeRoom.js";
import { archiveAutoDeletedNote, deleteAutoDeletedNote, restoreAutoDeletedNote } from "../rooms/history.js";
import type { ClientRequest, MessageOf } from "./clientRequest.js";

/** A window saw the live pin's time run out; the relay has the last word on that. */
export function requestAutoDelete(
  { relay, room }: ClientRequest,
  { expectedDeadline }: MessageOf<"note:auto-delete">,
): string | undefined {
  if (expectedDeadline === 0) return "Auto-delete deadline must be a finite positive number.";
  autoDeleteNote(relay, room, expectedDeadline);
}

export function restoreHistoryEntry(
  { relay, room, clientId }: ClientRequest,
  { historyId, restoredNoteId }: MessageOf<"history:restore">,
): string | undefined {
  const outcome = restoreAutoDeletedNote(relay, room, historyId, clientId, restoredNoteId);
  return outcome === "refused" ? "This pin could not be restored. The history was kept." : undefined;
}

export function archiveHistoryEntry(
  { relay, room, clientId }: ClientRequest,
  { entry }: MessageOf<"history:archive">,
): void {
  // The client may know the pin by the id from before a pairing, under which the group has deleted nothing.
  const { note } = entry;
  const id = room.sharing?.bridge.findNoteId(note.id) ?? note.id;
  archiveAutoDeletedNote(relay, room, id === note.id ? entry : { ...entry, note: { ...note, id } }, clientId);
}

export function deleteHistoryEntry(
  { relay, room, clientId }: ClientRequest,
  { historyId }: MessageOf<"history:delete">,
): void {
  deleteAutoDeletedNote(relay, room, historyId, clientId);
}
