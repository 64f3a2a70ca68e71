import { hasSameItems, isBoundedIdentifier, MAX_SYNC_PINS } from "@vantorel/protocol";

/**
 * All lists in one, each id at its first place: the newest 2000, which is what a room remembers. The first list itself where the
 * others add nothing.
 */
export function unionTombstones(...lists: readonly (readonly string[])[]): readonly string[] {
  const [first = [], ...others] = lists;
  const added = others.filter((list) => list !== first && list.length > 0);
  const union = added.length === 0 ? first : [...new Set([first, ...added].flat())];
  if (union.length > MAX_SYNC_PINS) return union.slice(-MAX_SYNC_PINS);
  return hasSameItems(first, union) ? first : union;
}

/** The deletions in a stored value; what is no id is skipped. */
export const normalizeJournalTombstones = (value: unknown): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter(isBoundedIdentifier))].slice(-MAX_SYNC_PINS) : [];
