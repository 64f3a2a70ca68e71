/**
 * The key-value store that both windows share. A write may fail, as when the store is full, and
 * then leaves the earlier value. Nothing here can be read and written in one step while the other window writes too:
 * so each key has one window that writes it.
 */
export type WindowStorage = Pick<Storage, "getItem" | "setItem" | "removeItem" | "key" | "length">;

/** The text under the key; null also when the store can't be read. */
export function readStorageKey(storage: Pick<WindowStorage, "getItem">, key: string): string | null {
  try {
    return storage.getItem(key);
  } catch {
    return null;
  }
}

/** Whether the text was stored. */
export function writeStorageKey(storage: WindowStorage, key: string, text: string): boolean {
  try {
    storage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function removeStorageKey(storage: WindowStorage, key: string): void {
  try {
    storage.removeItem(key);
  } catch {
    // What stays is read again and means the same.
  }
}

/** The keys that begin so. */
export const listStorageKeys = (storage: WindowStorage, prefix: string): string[] =>
  Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "").filter((key) =>
    key.startsWith(prefix),
  );

/** The value in a stored text; undefined when there is none. */
export function parseJson(text: string | null): unknown {
  try {
    return text === null ? undefined : JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The items of a stored list, without what can't be read. */
export function readStoredList<Item>(
  storage: WindowStorage,
  key: string,
  isItem: (value: unknown) => value is Item,
): Item[] {
  const list = parseJson(readStorageKey(storage, key));
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** Whether the list was stored. An empty one has no key. */
export function writeStoredList(storage: WindowStorage, key: string, list: readonly unknown[]): boolean {
  if (list.length > 0) return writeStorageKey(storage, key, JSON.stringify(list));
  removeStorageKey(storage, key);
  return true;
}
