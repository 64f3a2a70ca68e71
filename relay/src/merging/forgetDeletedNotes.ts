import {
  type AutoDeletedNote,
  addsContent,
  findNewNoteId,
  hasNuvrelNoteContent,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { RelayRoom } from "../rooms/room.js";

/**
 * Forgets what clients submitted last where it has a note that has left the history since: somebody wants nothing left of
 * it, and it would lie on the disk until they write again. Who is away may send it once more, and would double it.
 */
export function forgetDeletedNotes(
  { autoDeletedNotes, clients, deletedPinIds, document: { live, pins }, submissions }: RelayRoom,
  historyBefore: readonly AutoDeletedNote[],
): void {
  if (autoDeletedNotes === historyBefore) return;
  const archived = autoDeletedNotes.map(({ note }) => note);
  const shown = [live, ...pins].filter(hasNuvrelNoteContent);
  const hasId = (notes: readonly NuvrelNote[], noteId: string) => notes.some(({ id }) => id === noteId);
  const holds = (notes: readonly NuvrelNote[], note: NuvrelNote) =>
    notes.some((other) => !addsContent(note, [other]));
  // A restored note may have another id. So have all, also in the history, when groups join or part.
  const gone = historyBefore
    .map(({ note }) => note)
    .filter((note) => !hasId(archived, note.id) && !holds([...archived, ...shown], note));
  if (gone.length === 0) return;
  // People may go on in a cleared note. Once it is saved, it has another id.
  const findNextId = (noteId: string) => findNewNoteId(noteId, (next) => !deletedPinIds.has(next));
  // Who has it empty may be writing elsewhere, and needs what was submitted for the next letter.
  const isDeleted = (note: NuvrelNote) =>
    hasNuvrelNoteContent(note) &&
    !hasId(shown, note.id) &&
    (holds(gone, note) || (hasId(gone, note.id) && !hasId(shown, findNextId(note.id))));
  for (const [clientId, { document }] of submissions)
    if (clients.has(clientId) && [document.live, ...document.pins].some(isDeleted))
      submissions.delete(clientId);
}
