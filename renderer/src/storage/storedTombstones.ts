import { createId } from "@vantorel/protocol";
import { rememberParts } from "./journalParts.js";
import { pinsKeyPrefix } from "./storageKeys.js";
import { LIES_ELSEWHERE } from "./storageOverflow.js";
import { normalizeJournalTombstones } from "./tombstones.js";
import { parseJson, readStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";

/** The newest list of each journal that this window reads or writes. */
const newestLists = rememberParts<{ list?: { key: string; ids: readonly string[] } }>(() => ({}));

/** The 2000 deletions that a room remembers take 110 KB. So few are written with a letter as fast as none. */
const FEW = 100;

/** Deletions as a journal holds them: a few themselves, of many the key under which they lie. */
export function storeTombstones(
  storage: WindowStorage,
  journalKey: string,
  ids: readonly string[],
): readonly string[] | string {
  if (ids.length <= FEW) return ids;
  const keyPrefix = pinsKeyPrefix(journalKey);
  const newest = newestLists(storage, keyPrefix);
  if (newest.list?.ids === ids) return newest.list.key;
  const key = `${keyPrefix}${createId("deleted")}`;
  if (!writeStorageKey(storage, key, JSON.stringify(ids))) return ids;
  newest.list = { key, ids };
  return key;
}

/**
 * None where their key is gone: what was written is worth more than that a deleted pin stays away. Undefined where they are on
 * their way from the other window.
 */
export function readTombstones(storage: WindowStorage, value: unknown): readonly string[] | undefined {
  if (typeof value !== "string") return normalizeJournalTombstones(value);
  const newest = newestLists(storage, value.slice(0, value.lastIndexOf(".") + 1));
  if (newest.list?.key === value) return newest.list.ids;
  const text = readStorageKey(storage, value);
  if (text === LIES_ELSEWHERE) return undefined;
  const ids = normalizeJournalTombstones(parseJson(text));
  if (text !== null) newest.list = { key: value, ids };
  return ids;
}
