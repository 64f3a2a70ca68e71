import {
  type AutoDeletedNote,
  compareHistoryEntries,
  cutHistory,
  isValidAutoDeletedNoteForSync,
} from "@vantorel/protocol";
import {
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
  type StorageOwner,
} from "../../storage/storageKeys.js";
import type { WindowStorage } from "../../storage/windowStorage.js";
import { deletesEntry, isHistoryDeletion } from "./historyCommands.js";

// For whoever carries a room's history elsewhere. A queue that can't be read as a whole is an error here: what is left
// out would be lost.

const OWNERS: readonly StorageOwner[] = ["main", "board"];

function readList(storage: WindowStorage, key: string, notJson: string, notList: string): unknown[] {
  const text = storage.getItem(key);
  if (text === null) return [];
  let list: unknown;
  try {
    list = JSON.parse(text);
  } catch {
    throw new Error(notJson);
  }
  if (!Array.isArray(list)) throw new Error(notList);
  return list;
}

/** What neither window has seen archived by the relay. */
export const readHistoryArchiveOutbox = (storage: WindowStorage, code: string): AutoDeletedNote[] =>
  OWNERS.flatMap((owner) => {
    const invalid = "History archive queue is invalid.";
    const key = historyArchiveOutboxKey(code, owner);
    const entries = readList(storage, key, "History archive queue is malformed.", invalid);
    if (!entries.every(isValidAutoDeletedNoteForSync)) throw new Error(invalid);
    return entries;
  });

/** Tells which entries are deleted by commands under way. */
export function readPendingDeletions(
  storage: WindowStorage,
  code: string,
): (entry: AutoDeletedNote) => boolean {
  const invalid = "History command queue is invalid.";
  const deletes = OWNERS.flatMap((owner) =>
    readList(storage, historyDeleteOutboxKey(code, owner), invalid, invalid),
  );
  if (!deletes.every(isHistoryDeletion)) throw new Error("History delete queue is invalid.");
  return (entry) => deletes.some((deletion) => deletesEntry(deletion, entry));
}

/** One history of both, newest first: of two entries with one id the newer, and as many as a history keeps. */
export function mergeHistoryEntries(
  first: readonly AutoDeletedNote[],
  second: readonly AutoDeletedNote[],
): { entries: AutoDeletedNote[] } {
  const entries = [...first, ...second].sort(compareHistoryEntries);
  const ids = entries.map(({ id }) => id);
  return { entries: cutHistory(entries.filter(({ id }, index) => ids.indexOf(id) === index)) };
}
