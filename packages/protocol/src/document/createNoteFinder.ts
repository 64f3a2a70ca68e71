import type { NuvrelNote } from "../note/types.js";
import type { LiveDocument } from "./types.js";

/**
 * Finds many notes of a document by their ids. The place is where another document has the note, its live one at 0: of
 * thousands of pins, nearly all are in the same one.
 */
export function createNoteFinder(
  document: LiveDocument | undefined,
): (id: string, place: number) => NuvrelNote | undefined {
  const notes = document ? [document.live, ...document.pins] : [];
  let byId: ReadonlyMap<string, NuvrelNote> | undefined;
  return (id, place) => {
    if (notes[place]?.id === id) return notes[place];
    byId ??= new Map(notes.map((note) => [note.id, note]));
    return byId.get(id);
  };
}
