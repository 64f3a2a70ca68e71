import { addsContent, createNoteFinder, type LiveDocument, type RoomSnapshot } from "@vantorel/protocol";
import { listNotes } from "./listNotes.js";

/** The room as a connection begins. */
export type RestoredRoom = Pick<RoomSnapshot, "document" | "deletedPinIds"> &
  Partial<Pick<RoomSnapshot, "autoDeletedNotes" | "restarts">>;

/**
 * Whether a power cut has taken words from the relay that this window knows as confirmed. The room uses the lost version
 * numbers again, so they tell nothing once others have written. `restartedAt` is the newest restart that the window had
 * heard of when it got the document.
 */
export function hasLostWords(
  { document, deletedPinIds, autoDeletedNotes = [], restarts = [] }: RestoredRoom,
  known: LiveDocument,
  restartedAt: number | undefined,
): boolean {
  // The relay may have forgotten that one: it stores a restart with the room's next change.
  const since = restarts.filter(({ at }) => at > (restartedAt ?? 0));
  if (since.every(({ version }) => known.version <= version)) return false;
  const findNote = createNoteFinder(document);
  return listNotes(known).some((note, place) => {
    const archived = autoDeletedNotes.flatMap((entry) => (entry.note.id === note.id ? [entry.note] : []));
    const copies = [findNote(note.id, place), ...archived].filter((copy) => copy !== undefined);
    const isGone = copies.length === 0 && deletedPinIds.includes(note.id);
    return !isGone && addsContent(note, copies);
  });
}
