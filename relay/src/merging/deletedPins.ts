import {
  type AutoDeletedNote,
  addsContent,
  archiveGrownNote,
  createContentEntryId,
  createManualDeleteHistoryEntry,
  detachHomelessNote,
  type LiveDocument,
  type NuvrelNote,
  type RoomDocumentState,
} from "@vantorel/protocol";

/** What one submission makes of the room's document. */
interface Change {
  current: LiveDocument;
  /** As the client sent it, deleted pins included. */
  incoming: LiveDocument;
  /** What the client started from, if that is known. */
  base: LiveDocument | undefined;
  next: LiveDocument;
  deletedPinIds: ReadonlySet<string>;
  /** Versions of notes that lost against others and have no place on a full board. */
  homeless: readonly NuvrelNote[];
}

/** A version of a note that has no place in the next document. */
interface HomelessVersion {
  note: NuvrelNote;
  /** What whoever deleted the note had seen of it. */
  seen: readonly NuvrelNote[];
}

/**
 * A deleted pin stays deleted, also while another device is writing in it. What was written there, unseen by who
 * deleted the pin, goes into the history; so does what no pin can hold. Returns the room's history with it, or the same
 * list.
 */
export function archiveUnseenContent(
  room: Pick<RoomDocumentState, "autoDeletedNotes" | "consumedHistoryIds">,
  change: Change,
  now: number,
): AutoDeletedNote[] {
  const { base, next } = change;
  let history = room.autoDeletedNotes;
  for (const { note, seen } of findHomelessVersions(change)) {
    const archived = history.map((entry) => entry.note).filter(({ id }) => id === note.id);
    const known = [...seen, ...findCopies(note, next), ...archived];
    if (!addsContent(note, known)) continue;
    const id = createContentEntryId(note);
    if (room.consumedHistoryIds.has(id)) continue;
    // Without a base it may be a copy that is merely old. Then it mustn't push newer entries out.
    const time = base ? now : Math.min(now, note.updatedAt);
    // Whoever writes on until the deletion arrives replaces what came of it so far.
    history = archiveGrownNote(history, {
      ...createManualDeleteHistoryEntry(note, next.defaultColor, time),
      id,
    });
  }
  return history;
}

function findHomelessVersions({
  current,
  incoming,
  base,
  next,
  deletedPinIds,
  homeless,
}: Change): HomelessVersion[] {
  const isDeleted = ({ id }: NuvrelNote) => deletedPinIds.has(id);
  // While somebody types, all have the same list.
  const findDeleted = (pins: readonly NuvrelNote[]) => (pins === next.pins ? [] : pins.filter(isDeleted));
  const ours = findDeleted(current.pins).map((note) => {
    // Who sends a document without a pin of its base has seen what that pin held.
    const isStillTheirs = findCopies(note, incoming).length > 0;
    return { note, seen: isStillTheirs ? [] : findCopies(note, base) };
  });
  const theirs = findDeleted(incoming.pins);
  // What is still their live note may have been saved here, and deleted. Ours keeps its id when the timer has emptied it.
  if (isDeleted(incoming.live) && (!base || incoming.live.id !== current.live.id))
    theirs.unshift(incoming.live);
  return [
    ...ours,
    ...theirs.map((note) => ({ note, seen: findCopies(note, base) })),
    // Their own notes live on.
    ...homeless.map((note) => ({ note: detachHomelessNote(note), seen: [] })),
  ];
}

const findCopies = ({ id }: NuvrelNote, document?: LiveDocument): NuvrelNote[] =>
  document ? [document.live, ...document.pins].filter((note) => note.id === id) : [];

/**
 * Two devices may clear the same note at the same time, one of them with words that nobody else has. Their entries have
 * the same id: what the history lacks gets one of its own. The note's id doesn't count for that: windows may send the
 * same entry again with another. A deadline may come again as well, with a client that was away, when its entry has been
 * restored, deleted or outgrown: nobody knows any more which words that one held.
 */
export function withOwnEntryId(
  {
    autoDeletedNotes,
    consumedHistoryIds,
  }: Pick<RoomDocumentState, "autoDeletedNotes" | "consumedHistoryIds">,
  entry: AutoDeletedNote,
): AutoDeletedNote {
  const known = autoDeletedNotes.find(({ id }) => id === entry.id);
  return (known ? addsContent(entry.note, [known.note]) : consumedHistoryIds.has(entry.id))
    ? { ...entry, id: createContentEntryId({ ...entry.note, id: entry.id }) }
    : entry;
}

/**
 * The history without what the timer has cleared of the entry's note while its author, who hadn't seen that, wrote on:
 * the entry holds it. Of letters that arrive after their deadline, each one would else take a place in the history, and
 * ten of them all places.
 */
export const dropOutgrownClears = (
  history: AutoDeletedNote[],
  { note }: AutoDeletedNote,
  deadline: number,
): AutoDeletedNote[] =>
  history.filter(
    (other) => other.note.id !== note.id || other.deletedAt < deadline || addsContent(other.note, [note]),
  );
