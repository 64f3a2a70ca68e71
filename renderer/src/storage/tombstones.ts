import { isBoundedIdentifier, MAX_SYNC_PINS } from "@vantorel/protocol";

/** All lists in one, each id at its first place: the newest 2000, which is what a room remembers. */
export function unionTombstones(...lists: readonly (readonly string[])[]): readonly string[] {
  const [first = [], ...others] = lists;
  if (others.every((list) => list === first || list.length === 0) && first.length <= MAX_SYNC_PINS)
    return first;
  return [...new Set(lists.flat())].slice(-MAX_SYNC_PINS);
}

/** The deletions in a stored value; what is no id is skipped. */
export const normalizeJournalTombstones = (value: unknown): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter(isBoundedIdentifier))].slice(-MAX_SYNC_PINS) : [];
