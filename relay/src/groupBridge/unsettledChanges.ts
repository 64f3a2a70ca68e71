import { deepCopy } from "@vantorel/protocol";
import type { GroupStateDeltaOperation } from "@vantorel/protocol/group";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { takeStep } from "./checkpointLog.js";

/**
 * Names a state by its group and by how many writes it knows. Each change knows at least one more, and a computer has one
 * state after the other.
 */
function nameState({ state: { document } }: GroupSyncCheckpoint): string {
  const writes = Object.values(document.clock).reduce((sum, count) => sum + count, 0);
  return `${writes} ${document.groupId}`;
}

/** A change for the room's own log, with the state that it belongs to. `steps` is what the checkpoint's log has noted. */
export const describeForRoom = (before: GroupSyncCheckpoint, steps: string): string =>
  `[${JSON.stringify(nameState(before))},${steps}]`;

/**
 * The checkpoint with the changes that its log has lost in a power cut and the room's has kept. Written anew from the room's
 * text, others' words and those that others have heard of would be there twice.
 */
export function takeInChanges(
  checkpoint: GroupSyncCheckpoint,
  changes: readonly string[],
): GroupSyncCheckpoint {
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
