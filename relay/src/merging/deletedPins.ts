import {
  type AutoDeletedNote,
  addsContent,
  archiveGrownNote,
  createContentEntryId,
  createManualDeleteHistoryEntry,
  detachHomelessNote,
  findNote,
  type LiveDocument,
  type NoteRenames,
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

/**
 * The room's history with what has no place in the next document, or the same list: what no pin can hold, and what a client has in
 * deleted pins of which nobody knows any more whether it is new.
 */
export function archiveHomelessContent(
  room: Pick<RoomDocumentState, "autoDeletedNotes" | "consumedHistoryIds">,
  change: Change,
  now: number,
): AutoDeletedNote[] {
  const { base, homeless, next } = change;
  let history = room.autoDeletedNotes;
  // Their own notes live on.
  for (const note of [...(base ? [] : findDeletedNotes(change)), ...homeless.map(detachHomelessNote)]) {
    const archived = history.map((entry) => entry.note).filter(({ id }) => id === note.id);
    if (!addsContent(note, [findNote(next, note.id), ...archived])) continue;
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

const findDeletedNotes = ({ current, incoming, deletedPinIds }: Change): NuvrelNote[] =>
  [...current.pins, incoming.live, ...incoming.pins].filter(({ id }) => deletedPinIds.has(id));

/**
 * The history without pins that stay on the board under other ids, as others were writing in them. While both the room and the sender
 * have one, the entry came before its deletion, which is still on its way.
 */
export function dropKeptPins(
  history: AutoDeletedNote[],
  renames: NoteRenames,
  { current, incoming, next }: Change,
): AutoDeletedNote[] {
  const isKept = ({ note, deletionReason }: AutoDeletedNote) => {
    const id = renames.get(note.id);
    if (id === undefined || deletionReason !== "manual") return false;
    const pin = findNote(next, id);
    const isDeleted = !findNote(current, id) || !findNote(incoming, id);
    return pin && isDeleted && !addsContent(note, [pin]);
  };
  return history.some(isKept) ? history.filter((entry) => !isKept(entry)) : history;
}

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
