import {
  fitsInMessage,
  gatherNotes,
  type LiveDocument,
  MAX_LEFT_OUT,
  MAX_SYNC_PINS,
  type NuvrelNote,
} from "@vantorel/protocol";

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
  const fits = (document: LiveDocument) => document.pins.length <= MAX_SYNC_PINS && fitsInMessage(document);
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
  // Where there are too many pins, only one less helps.
  const surplus = grown
    .filter(({ before }) => !before)
    .slice(0, Math.max(0, merged.pins.length - MAX_SYNC_PINS));
  const candidates = [...new Set([...surplus, ...grown])];
  const replaceFirst = (count: number) =>
    replaceNotes(merged, new Map(candidates.slice(0, count).map(({ note, before }) => [note.id, before])));
  // By halves: of thousands, to try one after the other takes half a second, in which nobody's letter comes in.
  let [count, most] = [surplus.length, candidates.length];
  while (count < most) {
    const middle = (count + most) >> 1;
    if (fits(replaceFirst(middle))) most = middle;
    else count = middle + 1;
  }
  const document = replaceFirst(count);
  const replaced = candidates.slice(0, count);
  const versions = replaced.flatMap(({ note, before }) => (before ? note : []));
  const pins = replaced.flatMap(({ note, before }) => (before ? [] : note));
  const gathered = gatherNotes(pins, MAX_LEFT_OUT - versions.length);
  if (!gathered || !fits(document)) return merged;
  for (const note of [...versions, ...gathered]) leaveOut(note);
  return document;
}

/** The document with other versions of notes, by their ids; without a pin that has none. */
function replaceNotes(
  document: LiveDocument,
  versions: ReadonlyMap<string, NuvrelNote | undefined>,
): LiveDocument {
  const find = (note: NuvrelNote) => (versions.has(note.id) ? versions.get(note.id) : note);
  const live = find(document.live)!;
  const pins = document.pins.flatMap((pin) => find(pin) ?? []);
  return { ...document, active: find(document.active) ?? live, live, pins };
}
