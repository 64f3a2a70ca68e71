import type { NuvrelNote } from "../note/types.js";
import { rememberEach } from "../values/rememberEach.js";
import type { LiveDocument } from "./types.js";

const mapById = rememberEach(
  (pins: readonly NuvrelNote[]): ReadonlyMap<string, NuvrelNote> => new Map(pins.map((pin) => [pin.id, pin])),
);

/**
 * Finds many notes of a document by their ids. The place is where another document has the note, its live one at 0: of
 * thousands of pins, nearly all are in the same one.
 */
export const createNoteFinder =
  (document: LiveDocument | undefined) =>
  (id: string, place: number): NuvrelNote | undefined => {
    if (!document) return undefined;
    const { live, pins } = document;
    const note = place === 0 ? live : pins[place - 1];
    if (note?.id === id) return note;
    return live.id === id ? live : mapById(pins).get(id);
  };
