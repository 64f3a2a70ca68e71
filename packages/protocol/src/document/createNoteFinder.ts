import type { NuvrelNote } from "../note/types.js";
import type { LiveDocument } from "./types.js";

/**
 * Finds many notes of a document by their ids. The place is where another document has the note, its live one at 0: of
 * thousands of pins, nearly all are in the same one.
 */
export function createNoteFinder(
  document: LiveDocument | undefined,
): (id: string, place: number) => NuvrelNote | undefined {
  let byId: ReadonlyMap<string, NuvrelNote> | undefined;
  return (id, place) => {
    const note = place === 0 ? document?.live : document?.pins[place - 1];
    if (note?.id === id) return note;
    byId ??= new Map(document && [document.live, ...document.pins].map((other) => [other.id, other]));
    return byId.get(id);
  };
}
