import { addsContent, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";

/**
 * The room's document with those notes as they came that hold all that the room has of them, and more. Where nobody
 * knows what a client began with, they would count as second versions: who is removed from a group in the middle of a
 * sentence, and goes on writing it, would find the rest of it in a pin of its own.
 */
export function takeContinuedNotes(current: LiveDocument, incoming: LiveDocument): LiveDocument {
  const follow = (note: NuvrelNote, written: NuvrelNote | undefined): NuvrelNote => {
    // A window that has just started shows its live note in another colour, and no later.
    const goesOn = written && written.updatedAt >= note.updatedAt && !addsContent(note, [written]);
    return goesOn ? written : note;
  };
  const written = new Map(incoming.pins.map((pin) => [pin.id, pin]));
  const live = follow(current.live, current.live.id === incoming.live.id ? incoming.live : undefined);
  const pins = current.pins.map((pin) => follow(pin, written.get(pin.id)));
  return { ...current, active: pins.find(({ id }) => id === current.active.id) ?? live, live, pins };
}
