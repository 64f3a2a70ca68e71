import { rememberEach } from "@vantorel/protocol";
import { pinsKeyPrefix } from "./storageKeys.js";
import { listStorageKeys, removeStorageKey, type WindowStorage } from "./windowStorage.js";

/**
 * Long parts of a journal lie under keys of their own, each written once and never changed. A part is written before the
 * journal that names it, and removed after the first one that doesn't: whenever a window dies, all that its journal names
 * is there.
 */

const memories: ((storage: WindowStorage) => Map<string, unknown>)[] = [];

/** What this page knows of each journal's parts, by the start of their keys. */
export function rememberParts<Known>(
  create: () => Known,
): (storage: WindowStorage, keyPrefix: string) => Known {
  const listAll = rememberEach((_storage: WindowStorage) => new Map<string, Known>());
  memories.push(listAll);
  return (storage, keyPrefix) => {
    const all = listAll(storage);
    const known = all.get(keyPrefix) ?? create();
    all.set(keyPrefix, known);
    return known;
  };
}

const namedParts = rememberParts<{ keys: string | null }>(() => ({ keys: null }));

/** Removes what a journal doesn't name any more, now that it is stored. */
export function removeUnusedParts(
  storage: WindowStorage,
  journalKey: string,
  usedKeys: readonly string[],
): void {
  const named = namedParts(storage, pinsKeyPrefix(journalKey));
  const keys = usedKeys.join();
  if (keys === named.keys) return;
  named.keys = keys;
  for (const key of listStorageKeys(storage, pinsKeyPrefix(journalKey)))
    if (!usedKeys.includes(key)) removeStorageKey(storage, key);
}

/** Removes all parts of a journal that is gone. The page forgets them too: a later journal there must not name them. */
export function removeJournalParts(storage: WindowStorage, journalKey: string): void {
  const keyPrefix = pinsKeyPrefix(journalKey);
  for (const memory of memories) memory(storage).delete(keyPrefix);
  for (const key of listStorageKeys(storage, keyPrefix)) removeStorageKey(storage, key);
}
