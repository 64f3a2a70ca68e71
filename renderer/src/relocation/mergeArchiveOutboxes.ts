import { type AutoDeletedNote, deepEqual } from "@vantorel/protocol";
import type { WindowStorage } from "../storage/windowStorage.js";
import {
  mergeHistoryEntries,
  pendingHistoryCommandIds,
  readHistoryArchiveOutbox,
} from "../sync/history/historyQueues.js";

/**
 * What neither room's relay has archived yet, without entries that commands of the shadow room have used up. With
 * `dropCovered`, those that came from there earlier go as well. Throws when a queue can't be read.
 */
export function mergeArchiveOutboxes(
  storage: WindowStorage,
  canonicalCode: string,
  shadowCode: string,
  noteIds: Iterable<string>,
  dropCovered: boolean,
): { entries: AutoDeletedNote[] } {
  const shadow = readHistoryArchiveOutbox(storage, shadowCode);
  const covered = pendingHistoryCommandIds(storage, shadowCode, noteIds);
  const isDropped = (entry: AutoDeletedNote) =>
    dropCovered && covered.has(entry.id) && shadow.some((other) => deepEqual(other, entry));
  return mergeHistoryEntries(
    readHistoryArchiveOutbox(storage, canonicalCode).filter((entry) => !isDropped(entry)),
    shadow.filter(({ id }) => !covered.has(id)),
  );
}
