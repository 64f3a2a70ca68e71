import { deepCopy } from "../../values/deepCopy.js";
import {
  GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES,
  groupStateDeltaBytes,
  isSafeName,
  jsonBytes,
  readSnapshot,
  type Snapshot,
  safeJson,
} from "./json.js";
import {
  applyOperations,
  createOperations,
  GROUP_STATE_DELTA_MAX_BYTES,
  type GroupStateDeltaOperation,
  isPatch,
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
  /**
   * The way from one state's text to another's, or null when the whole state has to be sent. Who has the next state as an
   * object that is never altered gives it along: what both states share needn't be read or compared then.
   */
  create(base: string, next: string, nextValue?: unknown): GroupStateDelta | null;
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

  function findDelta(baseText: string, nextText: string, nextValue: unknown): GroupStateDelta | null {
    const base = read(baseText);
    if (!base) return null;
    if (nextValue !== undefined && !cache.has(nextText)) {
      const next = { value: nextValue, bytes: groupStateDeltaBytes(nextText) };
      const delta = findProvenDelta(base, next, nextText);
      // What leads from one state that can take part to the next by such steps can as well.
      if (delta?.patch.every(isSafeStep)) {
        remember(nextText, next);
        return delta;
      }
    }
    const next = read(nextText);
    return next && findProvenDelta(base, next, nextText);
  }

  /** Mostly all peers have got the same state before, and now get the same difference. */
  let last: { base: string; next: string; delta: GroupStateDelta | null } | undefined;

  return {
    create(base, next, nextValue) {
      if (last?.base !== base || last.next !== next)
        last = { base, next, delta: findDelta(base, next, nextValue) };
      return deepCopy(last.delta);
    },
    clear() {
      cache.clear();
      cachedBytes = 0;
      last = undefined;
    },
  };
}

/** Null unless the difference provably leads to the very text. */
function findProvenDelta(
  base: CachedSnapshot,
  next: CachedSnapshot,
  nextText: string,
): GroupStateDelta | null {
  const patch = createOperations(base.value, next.value);
  if (!patch || jsonBytes(patch) > GROUP_STATE_DELTA_MAX_BYTES) return null;
  base.canonicalBytes ??= jsonBytes(base.value);
  const rebuilt = applyOperations({ value: base.value, bytes: base.canonicalBytes }, patch);
  if (rebuilt?.bytes !== next.bytes || JSON.stringify(rebuilt.value) !== nextText) return null;
  next.canonicalBytes = next.bytes;
  return { patch, nextBytes: next.bytes };
}

const isSafeStep = (step: GroupStateDeltaOperation): boolean =>
  step.path.every(isSafeName) && (step.op === "delete" || safeJson(step.value, step.path.length));

/**
 * The state that a peer's difference leads to, with its text, or null when it breaks a rule. The base stays as it is, and
 * what the difference doesn't touch is the same object in both.
 */
export function applyToSnapshot(base: SizedState, patch: unknown): (SizedState & { text: string }) | null {
  try {
    if (!isPatch(patch)) return null;
    // The base and the steps have been tested, so what they lead to needn't be.
    const result = applyOperations(base, deepCopy(patch));
    if (!result) return null;
    const text = JSON.stringify(result.value);
    return groupStateDeltaBytes(text) === result.bytes ? { ...result, text } : null;
  } catch {
    return null;
  }
}

/** The same from the text of the state that the difference starts from. */
export function applyGroupStateDelta(base: string, patch: unknown): unknown {
  const value = readSnapshot(base)?.value;
  if (value === undefined) return null;
  return applyToSnapshot({ value, bytes: jsonBytes(value) }, patch)?.value ?? null;
}
