import {
  type AutoDeletedNote,
  addsContent,
  createDerivedId,
  createManualDeleteHistoryEntry,
  type LiveDocument,
  mergeAutoDeletedNotes,
  type NuvrelNote,
  type RoomDocumentState,
  sha256HexOfText,
} from "@vantorel/protocol";

/** What one submission makes of the room's document. */
interface Change {
  current: LiveDocument;
  /** As the client sent it, deleted pins included. */
  sent: LiveDocument;
  /** What the client started from, where that is known. */
  base: LiveDocument | undefined;
  next: LiveDocument;
  deletedPinIds: ReadonlySet<string>;
}

/**
 * A deleted pin stays deleted, also while another device is writing in it. What was written there, unseen by who
 * deleted the pin, goes into the history. Returns the room's history with it, or the same list.
 */
export function archiveUnseenContent(
  room: Pick<RoomDocumentState, "autoDeletedNotes" | "consumedHistoryIds">,
  { current, sent, base, next, deletedPinIds }: Change,
  now: number,
): AutoDeletedNote[] {
  const isDropped = ({ id }: NuvrelNote) => deletedPinIds.has(id) && !findPin(next, id);
  // Who sends a document without a pin of its base has seen what that pin held.
  const ours = current.pins
    .filter(isDropped)
    .map((pin) => ({ pin, seen: findPin(sent, pin.id) ? undefined : findPin(base, pin.id) }));
  // Without a base nobody can tell a text from a copy that is merely old.
  const theirs = (base ? sent.pins.filter(isDropped) : []).map((pin) => ({
    pin,
    seen: findPin(base, pin.id),
  }));

  let history = room.autoDeletedNotes;
  for (const { pin, seen } of [...ours, ...theirs]) {
    const entries = history.filter(({ note }) => note.id === pin.id);
    if (!addsContent(pin, [seen, ...entries.map(({ note }) => note)])) continue;
    const id = createEntryId(pin);
    if (room.consumedHistoryIds.has(id)) continue;
    const entry = { ...createManualDeleteHistoryEntry(pin, next.defaultColor, now), id };
    // Whoever writes on until the deletion arrives adds to one entry, and of two forms of it the later one holds.
    const earlier = entries.find(
      ({ note, deletionReason }) => deletionReason === "manual" && !addsContent(note, [pin]),
    );
    if (earlier) Object.assign(entry, { id: earlier.id, deletedAt: Math.max(now, earlier.deletedAt + 1) });
    history = mergeAutoDeletedNotes([entry], history);
  }
  return history;
}

const findPin = (document: LiveDocument | undefined, id: string): NuvrelNote | undefined =>
  document?.pins.find((pin) => pin.id === id);

/** Follows from the content: what has left the history doesn't come back when a client repeats itself. */
function createEntryId({ id, text, attachments, drawings }: NuvrelNote): string {
  const hash = sha256HexOfText(JSON.stringify([text, attachments, drawings]));
  return createDerivedId("manual-delete:", id, Number.parseInt(hash.slice(0, 13), 16));
}
