import {
  fitsInMessage,
  gatherNotes,
  type LiveDocument,
  MAX_AUTO_DELETED_NOTES,
  MAX_SYNC_PINS,
  type NuvrelNote,
} from "@vantorel/protocol";

/** Half of the history. The other half is for what somebody deletes to make room for them: it would push them out. */
const MAX_LEFT_OUT = MAX_AUTO_DELETED_NOTES / 2;

/**
 * The merged document as far as the room has a place for it: two devices may fill the board at the same time. What goes is
 * the client's, the longest first, so that it is little: new pins, and what it has written in others. `leaveOut` gets
 * that, in so few notes that the history can keep them. Where it can't, everything stays in. Then the room refuses the
 * document, and its author, who still has every word, decides what to delete.
 */
export function fitIntoRoom(
  merged: LiveDocument,
  current: LiveDocument,
  leaveOut: (note: NuvrelNote) => void,
): LiveDocument {
  const isFull = ({ pins }: LiveDocument) => pins.length > MAX_SYNC_PINS;
  const fits = (document: LiveDocument) => !isFull(document) && fitsInMessage(document);
  if (fits(merged)) return merged;
  const known = new Map(current.pins.map((pin) => [pin.id, pin]));
  const measure = (note?: NuvrelNote) => (note ? JSON.stringify(note).length : 0);
  const grown = [
    ...(merged.live.id === current.live.id ? [{ note: merged.live, before: current.live }] : []),
    // A live note that the client has saved is new among them.
    ...merged.pins.map((note) => ({ note, before: known.get(note.id) })),
  ]
    .filter(({ note, before }) => note !== before)
    .map((change) => ({ ...change, growth: measure(change.note) - measure(change.before) }))
    .filter(({ growth }) => growth > 0)
    .sort((left, right) => right.growth - left.growth);
  const pins: NuvrelNote[] = [];
  const versions: NuvrelNote[] = [];
  let document = merged;
  for (const { note, before } of grown) {
    if (isFull(document) && before) continue;
    document = replaceNote(document, note.id, before);
    (before ? versions : pins).push(note);
    if (fits(document)) break;
  }
  const gathered = gatherNotes(pins, MAX_LEFT_OUT - versions.length);
  if (!gathered || !fits(document)) return merged;
  for (const note of [...versions, ...gathered]) leaveOut(note);
  return document;
}

/** The document with another version of a note, or without the pin. */
function replaceNote(document: LiveDocument, id: string, version: NuvrelNote | undefined): LiveDocument {
  const live = document.live.id === id ? version! : document.live;
  const pins = document.pins.flatMap((pin) => (pin.id === id ? (version ?? []) : pin));
  return { ...document, active: document.active.id === id ? (version ?? live) : document.active, live, pins };
}
