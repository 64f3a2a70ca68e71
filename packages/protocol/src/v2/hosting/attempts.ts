import { secureError } from "../errors.js";

/** Enough for a few mistyped digits and the two routes by which one right device may come. */
export const MAX_PAIRING_ATTEMPTS = 5;

/** How often an invitation may be tried, by its QR code and its six-digit codes together. */
export interface PairingAttemptBudget {
  remaining: number;
  /** Attempts that have been counted and haven't ended, each under its socket. */
  readonly running: Set<object>;
  /** A device was paired. */
  isConsumed: boolean;
  /** The invitation was taken back. */
  isCancelled: boolean;
}

export const createPairingAttemptBudget = (remaining = MAX_PAIRING_ATTEMPTS): PairingAttemptBudget => ({
  remaining,
  running: new Set(),
  isConsumed: false,
  isCancelled: false,
});

/** Counts an attempt before any secret is used. Throws "pairing_attempt_limit" when none is left. */
export function beginPairingAttempt(budget: PairingAttemptBudget, socket: object): void {
  if (budget.remaining === 0) throw secureError("pairing_attempt_limit");
  budget.remaining--;
  budget.running.add(socket);
}

/** An attempt that the user was asked about and turned down tells the other end nothing, so it is given back. */
export function endPairingAttempt(budget: PairingAttemptBudget, socket: object, isGivenBack: boolean): void {
  if (budget.running.delete(socket) && isGivenBack) budget.remaining++;
}

/** Whether no attempt is left and none that was counted can still succeed. */
export const isPairingExhausted = ({ remaining, running }: PairingAttemptBudget): boolean =>
  remaining === 0 && running.size === 0;
