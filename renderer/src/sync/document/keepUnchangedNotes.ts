import { type DrawingPath, deepEqualSameKeys, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";
import { areSame, isSameDrawing } from "./isSameDrawing.js";

/**
 * The incoming document with the previous one's notes and drawings wherever they are equal, and its list of pins where that
 * is. Every message brings new objects, and whoever draws or stores pins goes by their identity.
 */
export function keepUnchangedNotes(previous: LiveDocument, incoming: LiveDocument): LiveDocument {
  const known = new Map([previous.active, previous.live, ...previous.pins].map((note) => [note.id, note]));
  const keep = (note: NuvrelNote) => keepUnchanged(known.get(note.id), note);
  const live = keep(incoming.live);
  return {
    ...incoming,
    active: incoming.active.id === live.id ? live : keep(incoming.active),
    live,
    pins: keepList(previous.pins, incoming.pins.map(keep)),
  };
}

function keepUnchanged(before: NuvrelNote | undefined, note: NuvrelNote): NuvrelNote {
  if (!before || before === note) return note;
  const known = new Map(before.drawings.map((drawing) => [drawing.id, drawing]));
  const keep = (drawing: DrawingPath) => {
    const same = known.get(drawing.id);
    return same && isSameDrawing(same, drawing) ? same : drawing;
  };
  const drawings = keepList(before.drawings, note.drawings.map(keep));
  const kept = { ...note, drawings };
  return deepEqualSameKeys(before, kept) ? before : kept;
}

const keepList = <Item>(previous: Item[], next: Item[]): Item[] =>
  areSame(previous, next, Object.is) ? previous : next;
