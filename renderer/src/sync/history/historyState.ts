import {
  type AutoDeletedNote,
  archiveHomelessNotes,
  type ClientMessage,
  createManualDeleteHistoryEntry,
  dropOldest,
  findNote,
  hasNuvrelNoteContent,
  MAX_HISTORY_TOMBSTONES,
  mergeAutoDeletedNotes,
  type NoteColor,
  type NuvrelNote,
  restoreAutoDeletedHistory,
  type WithoutEnvelope,
} from "@vantorel/protocol";
import { findRestoredId } from "../document/deletedPins.js";
import type { DocumentState } from "../document/documentState.js";
import { editDocument } from "../document/editDocument.js";
import { deletedIdOf, deletesEntry, type HistoryCommands, type HistoryDeletion } from "./historyCommands.js";

/** What a window knows of the history of deleted pins. Never changed in place. */
export interface HistoryState {
  /** The relay's history as it came last. */
  readonly confirmed: readonly AutoDeletedNote[];
  /** Ids of all entries that the relay has had: they need no archiving any more. */
  readonly settledIds: ReadonlySet<string>;
  /** What this window has yet to see confirmed. */
  readonly own: HistoryCommands;
  /** The same of the other window, which may have no way to the relay. */
  readonly other: HistoryCommands;
}

/** `confirmed`: as a window knew it that was open before. Without a connection, it is all that there is. */
export const openHistory = (
  own: HistoryCommands,
  other: HistoryCommands,
  confirmed: readonly AutoDeletedNote[] = [],
): HistoryState => ({
  confirmed,
  settledIds: new Set(),
  own,
  other,
});

const changeOwn = (state: HistoryState, change: Partial<HistoryCommands>): HistoryState => ({
  ...state,
  own: { ...state.own, ...change },
});

/** Whether either window has deleted this version of the entry. */
const isDeleted = ({ own, other }: Pick<HistoryState, "own" | "other">, entry: AutoDeletedNote): boolean =>
  [...own.deletes, ...other.deletes].some((deletion) => deletesEntry(deletion, entry));

/** What the relay has yet to archive, of both windows. */
const listWaiting = (state: HistoryState): AutoDeletedNote[] =>
  [...state.own.archives, ...state.other.archives].filter(
    (entry) => !state.settledIds.has(entry.id) && !isDeleted(state, entry),
  );

/** The history as the user sees it, newest first. */
export const listHistory = (state: HistoryState): AutoDeletedNote[] =>
  mergeAutoDeletedNotes(
    state.confirmed.filter((entry) => !isDeleted(state, entry)),
    listWaiting(state),
  );

/** For the pins that were written last, as many as the history keeps. A blank one would take the place of what somebody wrote. */
export const createDeletionEntries = (
  pins: readonly NuvrelNote[],
  defaultColor: NoteColor,
  now: number,
): AutoDeletedNote[] =>
  mergeAutoDeletedNotes(
    pins.filter(hasNuvrelNoteContent).map((pin) => createManualDeleteHistoryEntry(pin, defaultColor, now)),
  );

export const archiveEntries = (state: HistoryState, entries: readonly AutoDeletedNote[]): HistoryState =>
  changeOwn(state, { archives: mergeAutoDeletedNotes(state.own.archives, entries) });

/**
 * Puts back entries that newer ones have pushed out of the history, behind all that are still there. The relay never takes an
 * entry again that has left: they get new ids, which follow from their times.
 */
export const returnEntries = (state: HistoryState, entries: readonly AutoDeletedNote[]): HistoryState => {
  const present = new Set(listHistory(state).map(({ id }) => id));
  const missing = entries.filter(({ id }) => !present.has(id));
  const returned = missing.map((entry) => {
    const { id, deletedAt } = createManualDeleteHistoryEntry(entry.note, "default", entry.deletedAt - 1);
    return { ...entry, id, deletedAt };
  });
  return archiveEntries(state, returned);
};

/** Keeps versions of notes that a full board has no place for. */
export const archiveHomeless = (state: HistoryState, notes: readonly NuvrelNote[]): HistoryState =>
  changeOwn(state, { archives: archiveHomelessNotes(state.own.archives, notes) });

export function deleteEntry(state: HistoryState, historyId: string): HistoryState {
  const { archives, deletes } = state.own;
  const entry = listHistory(state).find(({ id }) => id === historyId);
  const deletion = !entry || state.confirmed.includes(entry) ? historyId : entry;
  return changeOwn(state, {
    archives: keepWhere(archives, ({ id }) => id !== historyId),
    deletes: [...deletes.filter((other) => deletedIdOf(other) !== historyId), deletion].slice(
      -MAX_HISTORY_TOMBSTONES,
    ),
  });
}

/** The other window has changed its commands. What it has deleted needs no archiving. */
export const followOtherCommands = (state: HistoryState, other: HistoryCommands): HistoryState => ({
  ...changeOwn(state, {
    archives: keepWhere(state.own.archives, (entry) => !isDeleted({ own: state.own, other }, entry)),
  }),
  other,
});

/** The same list when all of it stays: unchanged lists aren't stored again. */
const keepWhere = <Item>(list: readonly Item[], isKept: (item: Item) => boolean): readonly Item[] =>
  list.every(isKept) ? list : list.filter(isKept);

/** A command as the relay gets it, without the fields that say who sends it. Sending one again does no harm. */
type HistoryMessage<Type extends ClientMessage["type"]> = WithoutEnvelope<
  Extract<ClientMessage, { type: Type }>
>;

/** What the relay has yet to archive, of both windows. */
export const listArchives = (state: HistoryState): HistoryMessage<"history:archive">[] =>
  listWaiting(state).map((entry) => ({ type: "history:archive", entry }));

/** What the relay has yet to delete, of both windows. It has told of each: only then is it sure what it would delete. */
export const listDeletions = (state: HistoryState): HistoryMessage<"history:delete">[] =>
  state.confirmed
    .filter((entry) => isDeleted(state, entry))
    .map(({ id }) => ({ type: "history:delete", historyId: id }));

export interface RestoredEntry {
  documents: DocumentState;
  history: HistoryState;
  restoredNote: NuvrelNote;
}

/**
 * Brings an entry back as the first pin and deletes the entry. The pin is a change like any other: it waits for the relay
 * whatever becomes of the entry, and others' changes leave it alone. Null when there is no such entry, or no room for a pin.
 * `updatedAt`: when the pin counts as changed.
 */
export function restoreEntry(
  documents: DocumentState,
  history: HistoryState,
  historyId: string,
  now: number = Date.now(),
  updatedAt: number = now,
): RestoredEntry | null {
  const { document } = documents;
  const noteId = findRestoredId(documents, historyId);
  const restoredNote = findNote(document, noteId);
  if (restoredNote) return { documents, history: deleteEntry(history, historyId), restoredNote };
  const restored = restoreAutoDeletedHistory(document, listHistory(history), historyId, noteId, updatedAt);
  if (!restored) return null;
  const edited = editDocument(documents, restored.document, now);
  return (
    edited && {
      documents: edited,
      history: deleteEntry(history, historyId),
      restoredNote: restored.restoredNote,
    }
  );
}

/** What the relay says of its history. */
export interface HistoryNews {
  autoDeletedNotes: readonly AutoDeletedNote[];
  /** With a snapshot: what has left the history lately. */
  consumedHistoryIds?: readonly string[];
  /** The entry whose archiving, restoring or deletion this confirms. */
  historyId?: string;
}

export function receiveHistory(
  state: HistoryState,
  { autoDeletedNotes, consumedHistoryIds, historyId }: HistoryNews,
): HistoryState {
  const told = new Map(autoDeletedNotes.map((entry) => [entry.id, entry]));
  const settledIds = new Set([...state.settledIds, ...(consumedHistoryIds ?? []), ...told.keys()]);
  if (historyId !== undefined) settledIds.add(historyId);
  dropOldest(settledIds, 2 * MAX_HISTORY_TOMBSTONES);
  const { own, other } = state;
  // A snapshot holds the answers to all that an earlier connection has sent. An entry may still come from the other window.
  // One that was only just archived is yet to be deleted.
  const isOpen = (deletion: HistoryDeletion) => {
    const id = deletedIdOf(deletion);
    const entry = told.get(id);
    if (entry) return deletesEntry(deletion, entry);
    return id !== historyId && (!consumedHistoryIds || other.archives.some((waiting) => waiting.id === id));
  };
  return {
    ...changeOwn(state, {
      archives: keepWhere(own.archives, ({ id }) => !settledIds.has(id)),
      deletes: keepWhere(own.deletes, isOpen),
    }),
    confirmed: autoDeletedNotes,
    settledIds,
  };
}
