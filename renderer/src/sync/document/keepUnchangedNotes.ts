import { deepEqualSameKeys, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";

/**
 * The incoming document with the previous one's notes wherever they are equal, and its list of pins where that is.
 * Every message brings new objects, and whoever draws or stores pins goes by their identity.
 */
export function keepUnchangedNotes(previous: LiveDocument, incoming: LiveDocument): LiveDocument {
  const known = new Map([previous.active, previous.live, ...previous.pins].map((note) => [note.id, note]));
  const keep = (note: NuvrelNote): NuvrelNote => {
    const before = known.get(note.id);
    return before && deepEqualSameKeys(before, note) ? before : note;
  };
  const pins = incoming.pins.map(keep);
  const isSameList =
    pins.length === previous.pins.length && pins.every((pin, index) => pin === previous.pins[index]);
  const live = keep(incoming.live);
  return {
    ...incoming,
    active: incoming.active.id === live.id ? live : keep(incoming.active),
    live,
    pins: isSameList ? previous.pins : pins,
  };
}
