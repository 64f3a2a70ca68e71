import { deepEqualSameKeys } from "./values/equality.js";
import { isWholeNumber } from "./values/primitives.js";

/** Gets the name of a stage and how long it took, in milliseconds. */
type TimingHook = (stage: string, milliseconds: number) => void;
type WireHook = (stage: string, counters: Record<string, number>) => void;

/** The two places where an outside measuring tool may put its callbacks; nothing here installs them. */
const hooks = globalThis as { __VANTOREL_QA_TIMING__?: unknown; __VANTOREL_QA_WIRE__?: unknown };

const now = (): number => globalThis.performance?.now() ?? Date.now();

/** The only stages whose counters are passed on. */
export const wireStages: ReadonlySet<string> = new Set([
  "wire.queued",
  "wire.sent",
  "wire.received",
  "wire.offer",
  "wire.commit",
  "wire.private",
]);

/** The only counters that are passed on: numbers, never content. */
export const wireFields = [
  "packet",
  "bytes",
  "records",
  "trace",
  "revision",
  "peers",
  "pending",
  "reason",
  "changes",
  "documentChanges",
  "controlChanges",
  "privateChanges",
  "equal",
  "equalOffered",
  "source",
  "deltaSupported",
  "hasBase",
  "trigger",
  "observeUs",
] as const;

export type WireCounters = { [Field in (typeof wireFields)[number]]?: number };

/** Starts a stopwatch and returns what stops it, or nothing when nobody measures. Neither ever throws. */
export function startSyncTiming(stage: string): (() => void) | undefined {
  try {
    const hook = hooks.__VANTOREL_QA_TIMING__;
    if (typeof hook !== "function") return undefined;
    const start = now();
    return () => {
      try {
        const elapsed = now() - start;
        if (Number.isFinite(elapsed) && elapsed >= 0) (hook as TimingHook)(stage, elapsed);
      } catch {
        // a measurement never changes what it measures
      }
    };
  } catch {
    return undefined;
  }
}

/** Runs a step, timed as the stage when somebody measures, also when it fails. */
export function timeStage<Result>(stage: string, step: () => Result): Result {
  const stop = startSyncTiming(stage);
  if (!stop) return step();
  let result: Result;
  try {
    result = step();
  } catch (error) {
    stop();
    throw error;
  }
  if (result instanceof Promise) return result.finally(stop) as Result;
  stop();
  return result;
}

/** Passes counters on; `produce` runs only when somebody measures this stage. Never throws. */
export function recordSyncWireDiagnostic(stage: string, produce: () => WireCounters): void {
  try {
    if (!wireStages.has(stage)) return;
    const hook = hooks.__VANTOREL_QA_WIRE__;
    if (typeof hook !== "function") return;
    const start = now();
    const produced = produce();
    const counters: Record<string, number> = {};
    for (const field of wireFields) {
      const value = produced[field];
      if (isWholeNumber(value)) counters[field] = value;
    }
    const observeUs = Math.round((now() - start) * 1000);
    if (isWholeNumber(observeUs)) counters.observeUs = observeUs;
    (hook as WireHook)(stage, counters);
  } catch {
    // a measurement never changes what it measures
  }
}

const GROUP_KINDS = ["hello", "state", "delta", "ack", "resync", "error"];
const MESH_KINDS = [
  "ping",
  "pong",
  "routes",
  "route-acks",
  "lan-endpoints",
  "lan-ready",
  "lan-ready-ack",
  "endpoint-mailbox-key",
  "endpoint-mailbox-key-ack",
  "introduction-state-request",
  "control-notice",
  "control-notice-ack",
];

/** The number that stands for a message's kind in the counters; 0 for anything unknown. Never throws. */
export function syncWirePacketKind(message: unknown): number {
  try {
    if (typeof message !== "object" || message === null) return 0;
    const { protocol, kind, type } = message as Record<string, unknown>;
    if (protocol === "vantorel.group.v1") return 1 + GROUP_KINDS.indexOf(String(kind));
    if (protocol === "vantorel.group.mesh.v1") return 11 + MESH_KINDS.indexOf(String(kind));
    return typeof type === "string" && type.startsWith("asset:") ? 30 : 0;
  } catch {
    return 0;
  }
}

/**
 * A number whose bit i is set when the values under the i-th key differ. Bits hold at most 31 keys.
 * Never throws.
 */
export function syncWireChangeMask(
  before: object | null | undefined,
  after: object | null | undefined,
  keys: readonly string[],
): number {
  const valueUnder = (state: object | null | undefined, key: string) =>
    (state as Record<string, unknown> | null | undefined)?.[key];
  try {
    let mask = 0;
    keys.forEach((key, bit) => {
      if (bit < 32 && !deepEqualSameKeys(valueUnder(before, key), valueUnder(after, key))) mask |= 1 << bit;
    });
    return mask;
  } catch {
    return 0;
  }
}
