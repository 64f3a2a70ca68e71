import { type AutoDeletedNote, deepEqual } from "@vantorel/protocol";
import type { WindowStorage } from "../storage/windowStorage.js";
import {
  mergeHistoryEntries,
  readHistoryArchiveOutbox,
  readPendingDeletions,
} from "../sync/history/historyQueues.js";
import { type ImportedIds, remapHistoryEntry } from "./importedRoomView.js";

/**
 * What neither room's relay has archived yet, without entries that commands of the shadow room delete. With `dropCovered`,
 * those that came from there earlier go as well. `ids` tells how the shadow room's own change on the way. Throws when a queue
 * can't be read.
 */
export function mergeArchiveOutboxes(
  storage: WindowStorage,
  canonicalCode: string,
  shadowCode: string,
  dropCovered: boolean,
  ids?: ImportedIds,
): { entries: AutoDeletedNote[] } {
  const isCovered = readPendingDeletions(storage, shadowCode);
  const shadow = readHistoryArchiveOutbox(storage, shadowCode);
  const remap = (entry: AutoDeletedNote) => remapHistoryEntry(entry, ids);
  const usedUp = shadow.filter(isCovered).map(remap);
  const isDropped = (entry: AutoDeletedNote) =>
    dropCovered && usedUp.some((other) => deepEqual(other, entry));
  return mergeHistoryEntries(
    readHistoryArchiveOutbox(storage, canonicalCode).filter((entry) => !isDropped(entry)),
    shadow.filter((entry) => !isCovered(entry)).map(remap),
  );
}
