import { MAX_HISTORY_TOMBSTONES } from "../../room/roomDocumentState.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import { rememberEach } from "../../values/rememberEach.js";
import { FALLBACK_LIVE_PREFIX } from "./identities.js";

export const MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES = 4096;

/** Distinct and in order. */
export const sortedIds = (ids: Iterable<string>): string[] =>
  [...new Set(ids)].sort(compareStableIdentifiers);

/** The ids of a state's list. It stays the same from letter to letter, and may have thousands. */
export const idSet = rememberEach((ids: readonly string[]): ReadonlySet<string> => new Set(ids));

/** Places among them for former live notes, of which every auto-clear leaves one. */
export const MAX_FORMER_LIVE_TOMBSTONES = 256;

const largest = (sortedIds: readonly string[], count: number): readonly string[] =>
  count > 0 ? sortedIds.slice(-count) : [];

/**
 * The deleted ids that a state keeps, sorted. A full list gives some up instead of refusing an edit: former live notes
 * first, then the smallest ids, which among ours are the oldest. The choice depends on the ids alone, so that all
 * members keep the same ones whatever the order in which they learn of them. What has no tombstone any more stays
 * deleted all the same: the clocks tell that it was seen and is gone.
 */
export function keepTombstones(ids: Iterable<string>): string[] {
  const sorted = sortedIds(ids);
  if (sorted.length <= MAX_FORMER_LIVE_TOMBSTONES) return sorted;
  const isFormerLive = (id: string) => id.startsWith(FALLBACK_LIVE_PREFIX);
  const others = largest(
    sorted.filter((id) => !isFormerLive(id)),
    MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES,
  );
  const places = Math.min(MAX_FORMER_LIVE_TOMBSTONES, MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES - others.length);
  return sortedIds([...others, ...largest(sorted.filter(isFormerLive), places)]);
}

/** The same for history entries. Each auto-clear leaves one of these too, and a room remembers no more. */
export const keepHistoryTombstones = (ids: Iterable<string>): string[] => [
  ...largest(sortedIds(ids), MAX_HISTORY_TOMBSTONES),
];

/** The union of two sorted lists; the first one itself when it has everything. */
export function joinTombstones(left: readonly string[], right: readonly string[]): readonly string[] {
  if (left.length === right.length && left.every((id, index) => id === right[index])) return left;
  return sortedIds([...left, ...right]);
}
