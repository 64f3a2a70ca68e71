import {
  createNoteFinder,
  fitsInMessage,
  type LiveDocument,
  MAX_AUTO_DELETED_NOTES,
  MAX_SYNC_PINS,
  type NuvrelNote,
} from "@vantorel/protocol";

/**
 * The merged document as far as the room has a place for it: two devices may fill the board at the same time. What goes is
 * the client's, the longest first, so that it is little: new pins, and what it has written in others. `keepElsewhere` gets
 * that. Where it is more than the history can hold, everything stays in, and the document is for the client to keep.
 */
export function fitIntoRoom(
  merged: LiveDocument,
  current: LiveDocument,
  keepElsewhere: (note: NuvrelNote) => void,
): LiveDocument {
  const isFull = ({ pins }: LiveDocument) => pins.length > MAX_SYNC_PINS;
  if (!isFull(merged) && fitsInMessage(merged)) return merged;
  const findCurrent = createNoteFinder(current);
  const measure = (note?: NuvrelNote) => (note ? JSON.stringify(note).length : 0);
  const grown = [merged.live, ...merged.pins]
    .map((note, place) => ({ note, before: findCurrent(note.id, place) }))
    .filter(({ note, before }) => note !== before && (before || note !== merged.live))
    .map((change) => ({ ...change, growth: measure(change.note) - measure(change.before) }))
    .filter(({ growth }) => growth > 0)
    .sort((left, right) => right.growth - left.growth);
  const homeless: NuvrelNote[] = [];
  let document = merged;
  for (const { note, before } of grown) {
    if (!isFull(document) && fitsInMessage(document)) break;
    if (isFull(document) && before) continue;
    document = replaceNote(document, note.id, before);
    homeless.push(note);
  }
  if (homeless.length > MAX_AUTO_DELETED_NOTES) return merged;
  homeless.forEach(keepElsewhere);
  return document;
}

/** The document with another version of a note, or without the pin. */
function replaceNote(document: LiveDocument, id: string, version: NuvrelNote | undefined): LiveDocument {
  const live = document.live.id === id ? version! : document.live;
  const pins = document.pins.flatMap((pin) => (pin.id === id ? (version ?? []) : pin));
  return { ...document, active: document.active.id === id ? (version ?? live) : document.active, live, pins };
}
