import { type AutoDeletedNote, isAutoDeletedNote, isRecord, mergeAutoDeletedNotes } from "@vantorel/protocol";
import {
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
  historyRestoreOutboxKey,
  relayHistoryKey,
  type StorageOwner,
} from "../../storage/storageKeys.js";
import { readStoredList, type WindowStorage, writeStoredList } from "../../storage/windowStorage.js";

/** An entry of the history that was brought back, and the pin that it became. */
export interface HistoryRestore {
  historyId: string;
  restoredNoteId: string;
}

/** What a window did to the history and the relay hasn't confirmed. Each window stores its own. */
export interface HistoryCommands {
  /** Newest first, as many as a history holds. */
  readonly archives: readonly AutoDeletedNote[];
  readonly restores: readonly HistoryRestore[];
  /** Ids of entries that are gone for good. */
  readonly deletes: readonly string[];
}

export const isHistoryRestore = (value: unknown): value is HistoryRestore =>
  isRecord(value) && isText(value.historyId) && isText(value.restoredNoteId);

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

/** The commands that a window has stored, without what can't be read. */
export function readHistoryCommands(
  storage: WindowStorage,
  code: string,
  owner: StorageOwner,
): HistoryCommands {
  const archives = readStoredList(storage, historyArchiveOutboxKey(code, owner), isAutoDeletedNote);
  return {
    archives: mergeAutoDeletedNotes(archives),
    restores: readStoredList(storage, historyRestoreOutboxKey(code, owner), isHistoryRestore),
    deletes: readStoredList(storage, historyDeleteOutboxKey(code, owner), isText),
  };
}

/** Stores the lists that have changed. Whether all of them were stored. */
export function writeHistoryCommands(
  storage: WindowStorage,
  code: string,
  owner: StorageOwner,
  { archives, restores, deletes }: HistoryCommands,
  previous?: HistoryCommands,
): boolean {
  const write = (key: string, list: readonly unknown[], before?: readonly unknown[]): boolean =>
    list === before || writeStoredList(storage, key, list);
  return [
    write(historyArchiveOutboxKey(code, owner), archives, previous?.archives),
    write(historyRestoreOutboxKey(code, owner), restores, previous?.restores),
    write(historyDeleteOutboxKey(code, owner), deletes, previous?.deletes),
  ].every((isStored) => isStored);
}

/** The relay's history as it came last. Who goes on without other devices has no connection after the next start. */
export const readRelayHistory = (storage: WindowStorage, code: string): AutoDeletedNote[] =>
  readStoredList(storage, relayHistoryKey(code), isAutoDeletedNote);

export const writeRelayHistory = (
  storage: WindowStorage,
  code: string,
  entries: readonly AutoDeletedNote[],
): boolean => writeStoredList(storage, relayHistoryKey(code), entries);
