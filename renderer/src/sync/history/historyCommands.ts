import { type AutoDeletedNote, isAutoDeletedNote, mergeAutoDeletedNotes } from "@vantorel/protocol";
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
  /** Ids of entries that are gone for good, or a pin again. */
  readonly deletes: readonly string[];
}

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
    deletes: readStoredList(storage, historyDeleteOutboxKey(code, owner), isText),
  };
}

/** Stores the lists that have changed. Whether all of them were stored. */
export function writeHistoryCommands(
  storage: WindowStorage,
  code: string,
  owner: StorageOwner,
  { archives, deletes }: HistoryCommands,
  previous?: HistoryCommands,
): boolean {
  const write = (key: string, list: readonly unknown[], before?: readonly unknown[]): boolean =>
    list === before || writeStoredList(storage, key, list);
  return [
    write(historyArchiveOutboxKey(code, owner), archives, previous?.archives),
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
