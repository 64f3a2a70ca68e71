import { deepCopy, isRecord } from "@vantorel/protocol";
import { createOperations, type GroupStateDeltaOperation } from "@vantorel/protocol/group";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";

/**
 * Names a state by its group and by how many writes it knows. Each change knows at least one more, and a computer has one
 * state after the other.
 */
function nameState({ state: { document } }: GroupSyncCheckpoint): string {
  const writes = Object.values(document.clock).reduce((sum, count) => sum + count, 0);
  return `${writes} ${document.groupId}`;
}

/** The way from one checkpoint to the next as JSON, with the state that it begins with; null when more than the notes are different. */
export function describeChange(before: GroupSyncCheckpoint, after: GroupSyncCheckpoint): string | null {
  const steps = createOperations(before, after);
  const isInDocument = ({ path }: GroupStateDeltaOperation) =>
    path[0] === "state" && path[1] === "document" && path.length > 2;
  return steps?.every(isInDocument) ? JSON.stringify([nameState(before), steps]) : null;
}

/** The checkpoint with the changes that were noted since it was written. Earlier ones, which it has already, mean nothing. */
export function takeInChanges(
  checkpoint: GroupSyncCheckpoint,
  changes: readonly string[],
): GroupSyncCheckpoint {
  if (changes.length === 0) return checkpoint;
  const next = deepCopy(checkpoint);
  try {
    for (const text of changes) {
      const [before, steps] = JSON.parse(text) as [string, GroupStateDeltaOperation[]];
      if (before === nameState(next)) for (const step of steps) takeStep(next, step);
    }
  } catch {
    return checkpoint;
  }
  return isGroupSyncCheckpoint(next) ? next : checkpoint;
}

export function takeStep(checkpoint: unknown, step: GroupStateDeltaOperation): void {
  const name = step.path.at(-1)!;
  let parent = checkpoint;
  for (const member of step.path.slice(0, -1))
    parent = isRecord(parent) && Object.hasOwn(parent, member) ? parent[member] : undefined;
  if (!isRecord(parent)) throw new Error("The change belongs to another checkpoint.");
  // Members without a value aren't written.
  if (step.op === "delete" || step.value === undefined) delete parent[name];
  else parent[name] = step.value;
}
