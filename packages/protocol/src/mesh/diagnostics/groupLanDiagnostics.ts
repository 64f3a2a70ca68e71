import type { GroupLanDiagnostics, GroupLanTrace } from "../options.js";
import { GROUP_LAN_REASONS, GROUP_LAN_STAGE_COUNT } from "./lanStages.js";

/** Whoever looks into a fault in the field switches the recorder on by it. It guards nothing. */
export const GROUP_LAN_QA_MARKER = "5ac17d3-harbor4-slate-quill62-19750318";

/** A log that somebody forgot to switch off stays small. */
const MAX_EVENTS = 1024;
const MAX_DELAY_MS = 60_000;
const REASON_COUNT = Object.keys(GROUP_LAN_REASONS).length;

/** One step in the life of a link or a pairing. */
export interface GroupLanEvent {
  readonly seq: number;
  /** 0 when the step belongs to none. */
  readonly attempt: number;
  readonly stage: number;
  readonly reason: number;
  readonly atMs: number;
  /** Since the attempt began. */
  readonly elapsedMs: number;
  /** Until the next attempt. */
  readonly delayMs: number;
}

export interface GroupLanDiagnosticsOptions {
  readonly marker: unknown;
  /** At most so many events, 1024 when absent. */
  readonly limit?: number;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
  readonly onEvent: (event: GroupLanEvent) => void;
}

/** Numbers what the meshes of this process go through; nothing without the right marker. Never throws. */
export function createGroupLanDiagnostics({
  marker,
  limit = MAX_EVENTS,
  now = Date.now,
  onEvent,
}: GroupLanDiagnosticsOptions): GroupLanDiagnostics | undefined {
  if (marker !== GROUP_LAN_QA_MARKER) return undefined;
  const maximum = Number.isFinite(limit) ? Math.min(Math.max(Math.floor(limit), 0), MAX_EVENTS) : MAX_EVENTS;
  let seq = 0;
  let attempts = 0;
  let lastMs = 0;

  /** Time never goes back here, whatever the clock does. */
  function readTime(): number {
    const reading = now();
    if (!Number.isFinite(reading)) throw new Error("The clock gives no time.");
    lastMs = Math.max(lastMs, Math.floor(reading));
    return lastMs;
  }

  function record(
    trace: GroupLanTrace | undefined,
    stage: number,
    reason: number = GROUP_LAN_REASONS.none,
    delayMs = 0,
  ): void {
    const isKnown =
      isWithin(stage, 1, GROUP_LAN_STAGE_COUNT) &&
      isWithin(reason, 0, REASON_COUNT - 1) &&
      isWithin(Math.floor(delayMs), 0, Number.MAX_VALUE);
    if (seq >= maximum || !isKnown) return;
    try {
      const atMs = readTime();
      const { attempt, startedAt } = trace ?? { attempt: 0, startedAt: atMs };
      if (!isWithin(attempt, 0, Number.MAX_SAFE_INTEGER) || !Number.isFinite(startedAt)) return;
      seq++;
      const elapsedMs = Math.max(0, atMs - startedAt);
      const delay = Math.min(Math.floor(delayMs), MAX_DELAY_MS);
      onEvent(Object.freeze({ seq, attempt, stage, reason, atMs, elapsedMs, delayMs: delay }));
    } catch {
      // Who watches must not disturb.
    }
  }

  function begin(stage: number): GroupLanTrace | undefined {
    if (seq >= maximum) return undefined;
    try {
      const startedAt = readTime();
      attempts++;
      const trace = Object.freeze({ attempt: attempts, startedAt });
      record(trace, stage);
      return trace;
    } catch {
      return undefined;
    }
  }

  return { record, begin };
}

const isWithin = (value: number, least: number, most: number): boolean =>
  Number.isInteger(value) && value >= least && value <= most;
