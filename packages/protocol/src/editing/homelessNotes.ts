import { createManualDeleteHistoryEntry, mergeAutoDeletedNotes } from "../document/history.js";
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
  id: createDerivedId("conflict:", note.id, 0),
});

/**
 * The history with the versions of notes that lost against others and found the board full; the same list when it holds
 * them. One that has grown since takes the place of its entry.
 */
export function archiveHomelessNotes(
  history: readonly AutoDeletedNote[],
  homeless: readonly NuvrelNote[],
): readonly AutoDeletedNote[] {
  return homeless.map(detachHomelessNote).reduce((known, note) => {
    const earlier = known.filter((entry) => entry.note.id === note.id);
    const copies = earlier.map((entry) => entry.note);
    if (!addsContent(note, copies)) return known;
    const entry = createManualDeleteHistoryEntry(note, note.color ?? "default", note.updatedAt);
    const outgrown = earlier.filter((other) => !addsContent(other.note, [note]));
    const kept = known.filter((other) => !outgrown.includes(other));
    return mergeAutoDeletedNotes([{ ...entry, id: createContentEntryId(note) }], kept);
  }, history);
}
