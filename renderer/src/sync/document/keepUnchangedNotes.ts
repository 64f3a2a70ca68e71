import {
  type DrawingPath,
  deepEqualSameKeys,
  hasSameItems,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import { isSameDrawing } from "./isSameDrawing.js";

/**
 * The incoming document with the previous one's notes and drawings wherever they are equal, and its list of pins where that
 * is. Every message brings new objects, and whoever draws or stores pins goes by their identity.
 */
export function keepUnchangedNotes(previous: LiveDocument, incoming: LiveDocument): LiveDocument {
  const isSameBoard = previous.pins === incoming.pins;
  const known = new Map(
    [previous.active, previous.live, ...(isSameBoard ? [] : previous.pins)].map((note) => [note.id, note]),
  );
  const keep = (note: NuvrelNote) => keepUnchanged(known.get(note.id), note);
  const live = keep(incoming.live);
  return {
    ...incoming,
    active: incoming.active.id === live.id ? live : keep(incoming.active),
    live,
    pins: isSameBoard ? incoming.pins : keepList(previous.pins, incoming.pins.map(keep)),
  };
}

/** Notes with the equal one that was found for them: the other window's journal brings the same pins at each letter. */
const equalNotes = new WeakMap<NuvrelNote, NuvrelNote>();

const PARTS = ["text", "richText", "attachments"] as const;

function keepUnchanged(before: NuvrelNote | undefined, note: NuvrelNote): NuvrelNote {
  if (!before || before === note) return note;
  if (equalNotes.get(note) === before) return before;
  const known = new Map(before.drawings.map((drawing) => [drawing.id, drawing]));
  const keep = (drawing: DrawingPath) => {
    const same = known.get(drawing.id);
    return same && isSameDrawing(same, drawing) ? same : drawing;
  };
  const drawings = keepList(before.drawings, note.drawings.map(keep));
  const kept = { ...note, drawings };
  // The relay gives a note that it confirms another time. The editor knows its text by its parts, and so does the journal.
  for (const part of PARTS)
    if (note[part] && deepEqualSameKeys(before[part], note[part]))
      Object.assign(kept, { [part]: before[part] });
  if (!deepEqualSameKeys(before, kept)) return kept;
  equalNotes.set(note, before);
  return before;
}

const keepList = <Item>(previous: Item[], next: Item[]): Item[] =>
  hasSameItems(previous, next) ? previous : next;
