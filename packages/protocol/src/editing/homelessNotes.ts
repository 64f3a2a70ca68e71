import {
  createManualDeleteHistoryEntry,
  findNextDeletion,
  HOMELESS_PREFIX,
  mergeAutoDeletedNotes,
} from "../document/history.js";
import type { AutoDeletedNote } from "../document/types.js";
import { addsContent } from "../merge/droppedContent.js";
import type { NuvrelNote } from "../note/types.js";
import { createDerivedId } from "../values/identifiers.js";
import { sha256HexOfText } from "../values/incrementalSha256.js";

/** Follows from the content: what has left the history doesn't come back when somebody repeats it. */
export function createContentEntryId({ id, text, attachments, drawings }: NuvrelNote): string {
  const hash = sha256HexOfText(JSON.stringify([text, attachments, drawings]));
  return createDerivedId("manual-delete:", id, Number.parseInt(hash.slice(0, 13), 16));
}

/** A version of a note that lives on, as a note of its own. */
export const detachHomelessNote = (note: NuvrelNote): NuvrelNote => ({
  ...note,
  id: createDerivedId(HOMELESS_PREFIX, note.id, 0),
});

/**
 * The history with the versions of notes that others have deleted unseen, or that lost against others and found the board
 * full; the same list when it holds them. They come first, however old they are, as they have been nowhere else. One that has
 * grown since takes the place of its entry.
 */
export function archiveHomelessNotes(
  history: readonly AutoDeletedNote[],
  homeless: readonly NuvrelNote[],
): readonly AutoDeletedNote[] {
  return homeless.map(detachHomelessNote).reduce((known, note) => {
    const copies = known.map((entry) => entry.note).filter(({ id }) => id === note.id);
    if (!addsContent(note, copies)) return known;
    const deletedAt = findNextDeletion(known, note.updatedAt);
    const entry = createManualDeleteHistoryEntry(note, note.color ?? "default", deletedAt);
    return archiveGrownNote(known, { ...entry, id: createContentEntryId(note) });
  }, history);
}

/**
 * The history with an entry, which takes the place of those whose note has grown into its own; the same list when newer
 * ones leave it none.
 */
export function archiveGrownNote<History extends readonly AutoDeletedNote[]>(
  history: History,
  entry: AutoDeletedNote,
): History | AutoDeletedNote[] {
  const isOutgrown = ({ note }: AutoDeletedNote) =>
    note.id === entry.note.id && !addsContent(note, [entry.note]);
  const kept = history.filter((other) => !isOutgrown(other));
  const merged = mergeAutoDeletedNotes([entry], kept);
  return merged.includes(entry) ? merged : history;
}
