import {
  type AutoDeletedNote,
  createDerivedId,
  createManualDeleteHistoryEntry,
  detachHomelessNote,
  mergeAutoDeletedNotes,
  type NoteColor,
  type NuvrelNote,
} from "@vantorel/protocol";

// Where two computers together have more than their group can hold, one of them keeps the rest in the history of its own room.

export const STORAGE_FULL = "Sync storage is full. Your data was kept.";

const PREFIX = "left-out:";

export const createLeftOutEntry = (
  note: NuvrelNote,
  defaultColor: NoteColor,
  deletedAt: number,
): AutoDeletedNote => ({
  ...createManualDeleteHistoryEntry(detachHomelessNote(note), defaultColor, deletedAt),
  id: createDerivedId(PREFIX, note.id, note.updatedAt),
});

export const isLeftOut = ({ id }: AutoDeletedNote): boolean => id.startsWith(PREFIX);

/** The part of a room's history that its group shares. */
export const withoutLeftOut = (history: readonly AutoDeletedNote[]): AutoDeletedNote[] =>
  history.filter((entry) => !isLeftOut(entry));

/** The group's history with what the room's own has beside it. */
export function withLeftOut(history: AutoDeletedNote[], own: readonly AutoDeletedNote[]): AutoDeletedNote[] {
  const leftOut = own.filter(isLeftOut);
  return leftOut.length > 0 ? mergeAutoDeletedNotes(leftOut, history) : history;
}

/** Whether a room's history has no place for an entry of its group's, as its own take some of the ten: nobody has deleted that. */
export const isPushedOut = (entry: AutoDeletedNote, history: readonly AutoDeletedNote[]): boolean =>
  !history.some(({ id }) => id === entry.id) && !mergeAutoDeletedNotes(history, [entry]).includes(entry);

/** The group's history with what has changed in a room's between `before` and `after`. */
export function joinHistories(
  shared: readonly AutoDeletedNote[],
  before: readonly AutoDeletedNote[],
  after: readonly AutoDeletedNote[],
): AutoDeletedNote[] {
  const [known, kept] = [new Set(before.map(({ id }) => id)), new Set(after.map(({ id }) => id))];
  return mergeAutoDeletedNotes(
    shared.filter((entry) => !known.has(entry.id) || kept.has(entry.id) || isPushedOut(entry, after)),
    withoutLeftOut(after).filter(({ id }) => !known.has(id)),
  );
}
