import { applyDifference, type Difference, findDifference, NO_DIFFERENCE } from "@vantorel/protocol";
import type { GroupDocumentReplicaState } from "@vantorel/protocol/group";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";

/** How a document differs from the one of that name. */
type NotedChange = readonly [before: string, change: Difference];

/**
 * Names a document by its group and by how many writes it knows. Each change knows at least one more, and a computer has one
 * after the other.
 */
function nameDocument({ clock, groupId }: GroupDocumentReplicaState): string {
  const writes = Object.values(clock).reduce((sum, count) => sum + count, 0);
  return `${writes} ${groupId}`;
}

const withDocument = (
  { state, ...checkpoint }: GroupSyncCheckpoint,
  document: GroupDocumentReplicaState,
): GroupSyncCheckpoint => ({ ...checkpoint, state: { ...state, document } });

/** What is new in the notes of the next checkpoint, as JSON; null when more than the notes are different. */
export function describeChange(before: GroupSyncCheckpoint, after: GroupSyncCheckpoint): string | null {
  const { document } = before.state;
  if (findDifference(before, withDocument(after, document))) return null;
  const change = findDifference(document, after.state.document) ?? NO_DIFFERENCE;
  return JSON.stringify([nameDocument(document), change] satisfies NotedChange);
}

/**
 * The checkpoint with the changes that were noted since it was written. Earlier ones, which it has already, mean nothing. It is
 * whole unless there was one that doesn't lead to a sound checkpoint: then it ends before that.
 */
export function takeInChanges(
  checkpoint: GroupSyncCheckpoint,
  changes: readonly string[],
): { checkpoint: GroupSyncCheckpoint; isWhole: boolean } {
  const taken = [checkpoint];
  let isWhole = true;
  try {
    for (const text of changes) {
      const last = taken.at(-1)!;
      const { document } = last.state;
      const [before, change] = JSON.parse(text) as NotedChange;
      if (before === nameDocument(document))
        taken.push(withDocument(last, applyDifference(document, change) as GroupDocumentReplicaState));
    }
  } catch {
    isWhole = false;
  }
  const sound = taken.findLast(isGroupSyncCheckpoint) ?? checkpoint;
  return { checkpoint: sound, isWhole: isWhole && sound === taken.at(-1) };
}
