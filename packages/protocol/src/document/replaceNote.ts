import type { NuvrelNote } from "../note/types.js";
import type { LiveDocument } from "./types.js";

/** The document with another version of a note, if it has that; the note that is open is one of them. */
export const replaceNote = (document: LiveDocument, note: NuvrelNote): LiveDocument => ({
  ...document,
  active: document.active.id === note.id ? note : document.active,
  live: document.live.id === note.id ? note : document.live,
  pins: document.pins.some(({ id }) => id === note.id)
    ? document.pins.map((pin) => (pin.id === note.id ? note : pin))
    : document.pins,
});
