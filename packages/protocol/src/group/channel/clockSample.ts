import { validClockTime } from "./messages.js";

/** Longer waits say little about the clocks. */
const MAX_ELAPSED_MS = 30_000;
const MAX_ROUND_TRIP_MS = 5000;

/** How another computer's clock stands to this one's. */
export interface GroupPeerClockSample {
  /** Its clock minus this one's. */
  readonly offsetMs: number;
  /** The shorter, the better the offset is known. */
  readonly roundTripMs: number;
  /** In this computer's clock. */
  readonly sampledAt: number;
}

/** From a message and its answer; null when they took too long, or the times make no sense. */
export function groupPeerClockSample(
  sentAt: unknown,
  receivedAt: unknown,
  answeredAt: unknown,
  arrivedAt: unknown,
): GroupPeerClockSample | null {
  if (![sentAt, receivedAt, answeredAt, arrivedAt].every(validClockTime)) return null;
  const [t0, t1, t2, t3] = [sentAt, receivedAt, answeredAt, arrivedAt] as [number, number, number, number];
  const elapsed = t3 - t0;
  const processing = t2 - t1;
  const roundTripMs = elapsed - processing;
  if (elapsed < 0 || elapsed > MAX_ELAPSED_MS || processing < 0) return null;
  if (roundTripMs < 0 || roundTripMs > MAX_ROUND_TRIP_MS) return null;
  return { offsetMs: (t1 - t0 + (t2 - t3)) / 2, roundTripMs, sampledAt: t3 };
}
