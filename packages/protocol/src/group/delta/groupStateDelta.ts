import { deepCopy } from "../../values/deepCopy.js";
import {
  GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES,
  isSafeName,
  jsonBytes,
  readSnapshot,
  type Snapshot,
  safeJson,
} from "./json.js";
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
/** One peer's base, the current state, and those of two others. */
const MAX_CACHED_SNAPSHOTS = 4;

interface CachedSnapshot extends Snapshot {
  /** Of the value's compact text, once it is known. */
  canonicalBytes?: number;
}

export interface GroupStateDelta {
  readonly patch: GroupStateDeltaOperation[];
  /** Of the text that the patch leads to. */
  readonly nextBytes: number;
}

export interface GroupStateDeltaEncoder {
  /** The way from one state's text to another's, or null when the whole state has to be sent. */
  create(base: string, next: string): GroupStateDelta | null;
  clear(): void;
}

/** Remembers the states it has read last, since one base serves for many differences. */
export function createGroupStateDeltaEncoder(): GroupStateDeltaEncoder {
  const cache = new Map<string, CachedSnapshot>();
  let cachedBytes = 0;

  const drop = (text: string, snapshot: Snapshot) => {
    cache.delete(text);
    cachedBytes -= snapshot.bytes;
  };

  function read(text: string): CachedSnapshot | null {
    const known = cache.get(text);
    if (known) drop(text, known);
    const snapshot = known ?? readSnapshot(text);
    if (snapshot) remember(text, snapshot);
    return snapshot;
  }

  function remember(text: string, snapshot: CachedSnapshot): void {
    cache.set(text, snapshot);
    cachedBytes += snapshot.bytes;
    for (const [oldest, entry] of cache) {
      if (cache.size <= MAX_CACHED_SNAPSHOTS && cachedBytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES) break;
      drop(oldest, entry);
    }
  }

  return {
    create(baseText, nextText) {
      const [base, next] = [read(baseText), read(nextText)];
      if (!base || !next) return null;
      base.canonicalBytes ??= jsonBytes(base.value);
      const patch = createOperations(base.value, next.value);
      if (!patch || patchBytes(patch) > GROUP_STATE_DELTA_MAX_BYTES) return null;
      const rebuilt = applyOperations({ value: base.value, bytes: base.canonicalBytes }, patch);
      // Unless it provably leads to the very text, the whole state has to be sent.
      if (rebuilt?.bytes !== next.bytes || JSON.stringify(rebuilt.value) !== nextText) return null;
      next.canonicalBytes = next.bytes;
      return { patch: deepCopy(patch), nextBytes: next.bytes };
    },
    clear() {
      cache.clear();
      cachedBytes = 0;
    },
  };
}

/**
 * The same as `create`, for states that are never altered, of which the base is known to be a snapshot. What both share is
 * neither read nor compared nor written. The next one is a snapshot as well, unless the answer is null.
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

/** The same from the text of the state that the difference starts from, as a value of its own. */
export function applyGroupStateDelta(base: string, patch: unknown): unknown {
  const value = readSnapshot(base)?.value;
  if (value === undefined) return null;
  return deepCopy(applyToSnapshot({ value, bytes: jsonBytes(value) }, patch)?.value ?? null);
}
