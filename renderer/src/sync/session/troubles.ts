import type { SessionContext, Trouble } from "./context.js";

/** The windows show one at a time. */
const MOST_URGENT_FIRST: readonly Trouble[] = [
  "disk",
  "storage",
  "sharing",
  "refusal",
  "connection",
  "message",
];

/** Milliseconds; what only happened, and doesn't last, can be read in that time. */
const READ_WITHIN_MS = 10_000;

/** Tells the user in one sentence; null: it's over. */
export function showTrouble(context: SessionContext, trouble: Trouble, sentence: string | null): void {
  const troubles = { ...context.troubles, [trouble]: sentence };
  context.troubles = troubles;
  context.show({ error: MOST_URGENT_FIRST.map((each) => troubles[each]).find(Boolean) ?? null });
}

/** Tells what didn't work just now. */
export function showMessage(context: SessionContext, sentence: string): void {
  context.forgetMessage();
  showTrouble(context, "message", sentence);
  const stopTimer = context.environment.clock.after(READ_WITHIN_MS, () => context.forgetMessage());
  context.forgetMessage = () => {
    stopTimer();
    showTrouble(context, "message", null);
  };
}

/** What lasts is shown until it's over. */
export function clearError(context: SessionContext): void {
  context.forgetMessage();
  context.show({ pairingError: null, deviceRemovalError: null });
}
