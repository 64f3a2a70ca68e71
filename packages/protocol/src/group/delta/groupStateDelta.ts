import { deepCopy } from "../../values/deepCopy.js";
import {
  GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES,
  groupStateDeltaBytes,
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
    if (!snapshot) return null;
    cache.set(text, snapshot);
    cachedBytes += snapshot.bytes;
    for (const [oldest, entry] of cache) {
      if (cache.size <= MAX_CACHED_SNAPSHOTS && cachedBytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES) break;
      drop(oldest, entry);
    }
    return snapshot;
  }

  function findDelta(baseText: string, nextText: string): GroupStateDelta | null {
    const base = read(baseText);
    const next = base && read(nextText);
    if (!next) return null;
    const patch = createOperations(base.value, next.value);
    if (!patch || jsonBytes(patch) > GROUP_STATE_DELTA_MAX_BYTES) return null;
    base.canonicalBytes ??= jsonBytes(base.value);
    const rebuilt = applyOperations({ value: base.value, bytes: base.canonicalBytes }, patch);
    // Only what provably leads to the very text is sent.
    if (rebuilt?.bytes !== next.bytes || JSON.stringify(rebuilt.value) !== nextText) return null;
    next.canonicalBytes = next.bytes;
    return { patch, nextBytes: next.bytes };
  }

  /** Mostly all peers have got the same state before, and now get the same difference. */
  let last: { base: string; next: string; delta: GroupStateDelta | null } | undefined;

  return {
    create(base, next) {
      if (last?.base !== base || last.next !== next) last = { base, next, delta: findDelta(base, next) };
      return deepCopy(last.delta);
    },
    clear() {
      cache.clear();
      cachedBytes = 0;
      last = undefined;
    },
  };
}

/**
 * The state that a peer's difference leads to, with its text, or null when it breaks a rule. The base stays as it is, and
 * what the difference doesn't touch is the same object in both.
 */
export function applyToSnapshot(base: SizedState, patch: unknown): (SizedState & { text: string }) | null {
  try {
    if (!isPatch(patch)) return null;
    const result = applyOperations(base, deepCopy(patch));
    if (!result || !safeJson(result.value)) return null;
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
