import {
  type AutoDeletedNote,
  archiveHomelessNotes,
  type ClientMessage,
  createId,
  dropOldest,
  hasSameContent,
  MAX_HISTORY_TOMBSTONES,
  mergeAutoDeletedNotes,
  type NuvrelNote,
  restoreAutoDeletedHistory,
  type WithoutEnvelope,
} from "@vantorel/protocol";
import type { DocumentState } from "../document/documentState.js";
import { editDocument } from "../document/editDocument.js";
import type { HistoryCommands } from "./historyCommands.js";

/** What a window knows of the history of deleted pins. Never changed in place. */
export interface HistoryState {
  /** The relay's history as it came last. */
  readonly confirmed: readonly AutoDeletedNote[];
  /** Ids of all entries that the relay has had: they need no archiving any more. */
  readonly settledIds: ReadonlySet<string>;
  /** Entries that either window deleted before the relay told of them. Its version may have others' words, too. */
  readonly deletedUnheard: readonly AutoDeletedNote[];
  /** Where it has: the other window has yet to see that, and to take its deletion back. */
  readonly sparedIds: readonly string[];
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
  deletedUnheard: [],
  sparedIds: [],
  own,
  other,
});

const changeOwn = (state: HistoryState, change: Partial<HistoryCommands>): HistoryState => ({
  ...state,
  own: { ...state.own, ...change },
});

/** The history as the user sees it, newest first. */
export function listHistory({ confirmed, settledIds, own, other }: HistoryState): AutoDeletedNote[] {
  const hidden = new Set([...own.deletes, ...other.deletes]);
  const waiting = [...own.archives, ...other.archives].filter(({ id }) => !settledIds.has(id));
  return mergeAutoDeletedNotes([...confirmed, ...waiting].filter(({ id }) => !hidden.has(id)));
}

export const archiveEntries = (state: HistoryState, entries: readonly AutoDeletedNote[]): HistoryState =>
  changeOwn(state, { archives: mergeAutoDeletedNotes(state.own.archives, entries) });

/** Keeps versions of notes that a full board has no place for. */
export const archiveHomeless = (state: HistoryState, notes: readonly NuvrelNote[]): HistoryState =>
  changeOwn(state, { archives: archiveHomelessNotes(state.own.archives, notes) });

/** The state that remembers what of these the relay has yet to tell of. */
function noteUnheard(state: HistoryState, deletes: ReadonlySet<string>): HistoryState {
  const { own, other, settledIds, deletedUnheard } = state;
  const isUnheard = ({ id }: AutoDeletedNote) => deletes.has(id) && !settledIds.has(id);
  const unheard = [...own.archives, ...other.archives].filter(isUnheard);
  return { ...state, deletedUnheard: [...deletedUnheard, ...unheard] };
}

export function deleteEntry(state: HistoryState, historyId: string): HistoryState {
  const { archives, deletes } = state.own;
  const deleted = new Set([historyId]);
  return changeOwn(noteUnheard(state, deleted), {
    archives: withoutIds(archives, deleted),
    deletes: [...deletes.filter((id) => id !== historyId), historyId].slice(-MAX_HISTORY_TOMBSTONES),
  });
}

/** The other window has changed its commands. What it has deleted needs no archiving. */
export function followOtherCommands(state: HistoryState, other: HistoryCommands): HistoryState {
  const deleted = new Set(other.deletes);
  const archives = withoutIds(state.own.archives, deleted);
  const { sparedIds } = state;
  return {
    ...changeOwn(noteUnheard(state, deleted), { archives }),
    other: { ...other, deletes: other.deletes.filter((id) => !sparedIds.includes(id)) },
    sparedIds: sparedIds.filter((id) => deleted.has(id)),
  };
}

const withoutIds = (
  entries: readonly AutoDeletedNote[],
  ids: ReadonlySet<string>,
): readonly AutoDeletedNote[] => keepWhere(entries, ({ id }) => !ids.has(id));

/** The same list when all of it stays: unchanged lists aren't stored again. */
const keepWhere = <Item>(list: readonly Item[], isKept: (item: Item) => boolean): readonly Item[] =>
  list.every(isKept) ? list : list.filter(isKept);

/** A command as the relay gets it, without the fields that say who sends it. */
export type HistoryMessage = WithoutEnvelope<
  Extract<ClientMessage, { type: "history:archive" | "history:delete" }>
>;

/** What waits for the relay, of both windows. Sending it again does no harm. */
export function listHistoryMessages({ confirmed, settledIds, own, other }: HistoryState): HistoryMessage[] {
  // The relay takes an entry's note for deleted, but somebody may have written in it meanwhile: then it lives on. What is
  // deleted goes with the document.
  const release = (entry: AutoDeletedNote): AutoDeletedNote => ({
    ...entry,
    note: { ...entry.note, id: createId("note") },
  });
  const known = new Set(confirmed.map(({ id }) => id));
  const deletes = [...new Set([...own.deletes, ...other.deletes])];
  return [
    ...[...own.archives, ...other.archives]
      .filter(({ id }) => !settledIds.has(id) && !deletes.includes(id))
      .map((entry): HistoryMessage => ({ type: "history:archive", entry: release(entry) })),
    ...deletes
      .filter((id) => known.has(id))
      .map((historyId): HistoryMessage => ({ type: "history:delete", historyId })),
  ];
}

export interface RestoredEntry {
  documents: DocumentState;
  history: HistoryState;
  restoredNote: NuvrelNote;
}

/**
 * Brings an entry back as the first pin, under a new id, and deletes the entry. The pin is a change like any other: it waits
 * for the relay whatever becomes of the entry, and others' changes leave it alone. Null when there is no such entry, or no
 * room for a pin.
 */
export function restoreEntry(
  documents: DocumentState,
  history: HistoryState,
  historyId: string,
  now: number = Date.now(),
): RestoredEntry | null {
  const restored = restoreAutoDeletedHistory(
    documents.document,
    listHistory(history),
    historyId,
    createId("note", now),
    now,
  );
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
  const known = new Map(autoDeletedNotes.map((entry) => [entry.id, entry.note]));
  const settledIds = new Set([...state.settledIds, ...(consumedHistoryIds ?? []), ...known.keys()]);
  if (historyId !== undefined) settledIds.add(historyId);
  dropOldest(settledIds, 2 * MAX_HISTORY_TOMBSTONES);
  const { own, other, deletedUnheard } = state;
  // The relay may have cleared the same note with words that this window had not yet got. They were never deleted. After a
  // restart, only entries that the relay had told of before are surely the deleted ones.
  const isDeletedOne = (id: string) => {
    const note = known.get(id);
    return (
      !note ||
      state.settledIds.has(id) ||
      state.confirmed.some((entry) => entry.id === id) ||
      deletedUnheard.some((deleted) => deleted.id === id && hasSameContent(deleted.note, note))
    );
  };
  // A snapshot holds the answers to all that an earlier connection has sent. An entry may still come from the other window.
  // One that was only just archived is yet to be deleted.
  const isOpen = (id: string) =>
    known.has(id) ||
    (id !== historyId && (!consumedHistoryIds || other.archives.some((entry) => entry.id === id)));
  return {
    ...changeOwn(state, {
      archives: withoutIds(own.archives, settledIds),
      deletes: keepWhere(own.deletes, (id) => isOpen(id) && isDeletedOne(id)),
    }),
    other: { ...other, deletes: keepWhere(other.deletes, isDeletedOne) },
    deletedUnheard: deletedUnheard.filter(({ id }) => !settledIds.has(id)),
    sparedIds: [...state.sparedIds, ...other.deletes.filter((id) => !isDeletedOne(id))],
    confirmed: autoDeletedNotes,
    settledIds,
  };
}
