/** What one address has failed at within the current window. */
export interface PairingAttempt {
  failedAttempts: number;
  /** First counted attempt, in milliseconds since the epoch. */
  startedAt: number;
}

/** Under the keys that `getPairingAttemptKey` gives. */
export type PairingAttempts = Map<string, PairingAttempt>;

const MAPPED_IPV4 = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i;

/** The address that attempts are counted under; an IPv4 address counts the same in its IPv6 form. */
export const getPairingAttemptKey = (remoteAddress: string | undefined): string =>
  remoteAddress ? (MAPPED_IPV4.exec(remoteAddress)?.[1] ?? remoteAddress) : "unknown";

const isOver = (attempt: PairingAttempt, windowMs: number, now: number) =>
  now - attempt.startedAt >= windowMs;

export function isPairingAttemptBlocked(
  attempts: PairingAttempts,
  key: string,
  limit: number,
  windowMs: number,
  now: number,
): boolean {
  const attempt = attempts.get(key);
  if (!attempt) return false;
  if (!isOver(attempt, windowMs, now)) return attempt.failedAttempts >= Math.max(1, limit);
  attempts.delete(key);
  return false;
}

/** Counts one attempt; the first one after a window opens the next. */
export function recordFailedPairingAttempt(
  attempts: PairingAttempts,
  key: string,
  windowMs: number,
  now: number,
): void {
  const attempt = attempts.get(key);
  if (attempt && !isOver(attempt, windowMs, now)) attempt.failedAttempts++;
  else attempts.set(key, { failedAttempts: 1, startedAt: now });
}

export function prunePairingAttempts(attempts: PairingAttempts, windowMs: number, now: number): void {
  for (const [key, attempt] of attempts) if (isOver(attempt, windowMs, now)) attempts.delete(key);
}
