import {
  type AutoDeletedNote,
  hasSameContent,
  isAutoDeletedNote,
  mergeAutoDeletedNotes,
} from "@vantorel/protocol";
import {
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
  relayHistoryKey,
  type StorageOwner,
} from "../../storage/storageKeys.js";
import { readStoredList, type WindowStorage, writeStoredList } from "../../storage/windowStorage.js";

/** What a window did to the history and the relay hasn't confirmed. Each window stores its own. */
export interface HistoryCommands {
  /** Newest first, as many as a history holds. */
  readonly archives: readonly AutoDeletedNote[];
  /** Entries that are gone for good, or a pin again. */
  readonly deletes: readonly HistoryDeletion[];
}

/**
 * The entry's id; the entry itself where the relay had not yet told of it. It may have cleared the same note with others'
 * words: nobody has deleted those.
 */
export type HistoryDeletion = string | AutoDeletedNote;

export const isHistoryDeletion = (value: unknown): value is HistoryDeletion =>
  typeof value === "string" ? value !== "" : isAutoDeletedNote(value);

export const deletedIdOf = (deletion: HistoryDeletion): string =>
  typeof deletion === "string" ? deletion : deletion.id;

/** Whether the deletion means this version of the entry. */
export const deletesEntry = (deletion: HistoryDeletion, { id, note }: AutoDeletedNote): boolean =>
  deletedIdOf(deletion) === id && (typeof deletion === "string" || hasSameContent(deletion.note, note));

/** The commands that a window has stored, without what can't be read. */
export function readHistoryCommands(
  storage: WindowStorage,
  code: string,
  owner: StorageOwner,
): HistoryCommands {
  const archives = readStoredList(storage, historyArchiveOutboxKey(code, owner), isAutoDeletedNote);
  return {
    archives: mergeAutoDeletedNotes(archives),
    deletes: readStoredList(storage, historyDeleteOutboxKey(code, owner), isHistoryDeletion),
  };
}

/**
 * Stores the lists that have changed. Whether all of them were stored. An entry that is deleted leaves the archives last:
 * until then it's somewhere.
 */
export function writeHistoryCommands(
  storage: WindowStorage,
  code: string,
  owner: StorageOwner,
  { archives, deletes }: HistoryCommands,
  previous?: HistoryCommands,
): boolean {
  const write = (key: string, list: readonly unknown[], before?: readonly unknown[]): boolean =>
    list === before || writeStoredList(storage, key, list);
  return (
    write(historyDeleteOutboxKey(code, owner), deletes, previous?.deletes) &&
    write(historyArchiveOutboxKey(code, owner), archives, previous?.archives)
  );
}

/** The relay's history as it came last. Who goes on without other devices has no connection after the next start. */
export const readRelayHistory = (storage: WindowStorage, code: string): AutoDeletedNote[] =>
  readStoredList(storage, relayHistoryKey(code), isAutoDeletedNote);

export const writeRelayHistory = (
  storage: WindowStorage,
  code: string,
  entries: readonly AutoDeletedNote[],
): boolean => writeStoredList(storage, relayHistoryKey(code), entries);
