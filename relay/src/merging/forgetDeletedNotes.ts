import {
  type AutoDeletedNote,
  addsContent,
  findNote,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { RelayRoom } from "../rooms/room.js";

/**
 * Forgets what clients submitted last where it has a note that has left the history since: somebody wants nothing left of
 * it, and it would lie on the disk until they write again. Who is away may send it once more, and would double it.
 */
export function forgetDeletedNotes(
  { autoDeletedNotes, clients, document: present, submissions }: RelayRoom,
  historyBefore: readonly AutoDeletedNote[],
): void {
  if (autoDeletedNotes === historyBefore) return;
  const kept = autoDeletedNotes.map(({ note }) => note);
  // When groups join or part, notes get other ids, in the history as well.
  const isKept = (note: NuvrelNote) =>
    kept.some(({ id }) => id === note.id) || kept.some((other) => !addsContent(note, [other]));
  // The live note keeps its id when it is cleared, and people may have gone on in it.
  const deletedIds = historyBefore.flatMap(({ note }) =>
    isKept(note) || hasContentOf(present, note.id) ? [] : [note.id],
  );
  // Who has it empty may be writing elsewhere, and needs what was submitted for the next letter.
  for (const [clientId, { document }] of submissions)
    if (clients.has(clientId) && deletedIds.some((id) => hasContentOf(document, id)))
      submissions.delete(clientId);
}

function hasContentOf(document: LiveDocument, noteId: string): boolean {
  const note = findNote(document, noteId);
  return note !== undefined && hasNuvrelNoteContent(note);
}
