import { GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES, isSafeName, safeJson } from "./json.js";
import {
  applyOperations,
  bytesAfter,
  createOperations,
  GROUP_STATE_DELTA_MAX_BYTES,
  type GroupStateDeltaOperation,
  isPatch,
  patchBytes,
  type SizedState,
} from "./operations.js";

/** How members announce that they take differences. */
export const GROUP_STATE_DELTA_CAPABILITY = "state-delta.v1";

export interface GroupStateDelta {
  readonly patch: GroupStateDeltaOperation[];
  /** Of the text that the patch leads to. */
  readonly nextBytes: number;
}

/**
 * The way from one state to another, or null when the whole state has to be sent. Both are never altered: what they share is
 * neither read nor compared nor written. The base is known to be safe, and so is the next one, unless the answer is null.
 */
export function findStateDelta(base: SizedState, next: unknown): GroupStateDelta | null {
  const patch = createOperations(base.value, next);
  if (!patch?.every(isSafeStep)) return null;
  const bytes = patchBytes(patch);
  // Whoever applies it must not pass the bound at any step.
  const isBounded =
    bytes <= GROUP_STATE_DELTA_MAX_BYTES && base.bytes + bytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES;
  return isBounded ? { patch, nextBytes: bytesAfter(base, patch) } : null;
}

const isSafeStep = (step: GroupStateDeltaOperation): boolean =>
  step.path.every(isSafeName) && (step.op === "delete" || safeJson(step.value, step.path.length));

/**
 * The state that a peer's difference leads to, or null when it breaks a rule. The base stays as it is. The state consists
 * of the same objects as the base and the difference, so none of them may be altered any more.
 */
export function applyToSnapshot(base: SizedState, patch: unknown): SizedState | null {
  try {
    // The base and the steps have been tested, so what they lead to needn't be.
    return isPatch(patch) ? applyOperations(base, patch) : null;
  } catch {
    return null;
  }
}
