import { compareStableIdentifiers } from "../../values/identifiers.js";
import { FALLBACK_LIVE_PREFIX } from "./identities.js";

export const MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES = 4096;

/** Distinct and in order. */
export const sortedIds = (ids: Iterable<string>): string[] =>
  [...new Set(ids)].sort(compareStableIdentifiers);

/**
 * The deleted ids that a state keeps, sorted. A full list gives some up instead of refusing an edit: former live notes
 * first, of which every auto-clear leaves one, then the smallest ids, which among ours are the oldest. The choice
 * depends on the ids alone, so that all members keep the same ones whatever the order in which they learn of them.
 * What has no tombstone any more stays deleted all the same: the clocks tell that it was seen and is gone.
 */
export function keepTombstones(ids: Iterable<string>): string[] {
  const sorted = sortedIds(ids);
  const excess = sorted.length - MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES;
  if (excess <= 0) return sorted;
  const isFormerLive = (id: string) => id.startsWith(FALLBACK_LIVE_PREFIX);
  const formerLive = sorted.filter(isFormerLive);
  const givenUp = new Set([...formerLive, ...sorted.filter((id) => !isFormerLive(id))].slice(0, excess));
  return sorted.filter((id) => !givenUp.has(id));
}

/** The union of two sorted lists; the first one itself when it has everything. */
export function joinTombstones(left: readonly string[], right: readonly string[]): readonly string[] {
  if (left.length === right.length && left.every((id, index) => id === right[index])) return left;
  return sortedIds([...left, ...right]);
}
