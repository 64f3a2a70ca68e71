import { repeat } from "../../clock.js";
import type { SessionContext } from "./context.js";

/** Milliseconds; the relay's answer takes a few, and some hundred where there is much handwriting. */
const MOMENT_MS = 2000;
/** Nobody waits longer for a window to close. What is left waits for the next start. */
const SENT_WITHIN_MS = 4000;
const LOOK_INTERVAL_MS = 20;
/** The largest files take a slow disk some seconds. One that needs longer has failed, and the window could never close. */
const STORED_WITHIN_MS = 30_000;

/** Follows one document at a time on its way to the relay, and tells when that takes longer than it should. */
export function followDelivery(context: SessionContext): void {
  const { documents, followed, environment } = context;
  if (followed && documents.inFlight.includes(followed.update)) return;
  followed?.stopTimer();
  const update = documents.inFlight.at(-1);
  const isLate = () => context.show({ isBehind: true });
  context.followed = update
    ? { update, sentAt: environment.clock.now(), stopTimer: environment.clock.after(MOMENT_MS, isLate) }
    : null;
  const wasLate = followed && environment.clock.now() - followed.sentAt >= MOMENT_MS;
  if (!context.isClosing && (!update || !wasLate)) context.show({ isBehind: false });
}

/**
 * Resolves as soon as the relay has all that was written and inserted here, or when that takes too long; and not before
 * new attachments are stored: nobody else has them yet. These come first, since one that is still being read has yet to
 * change its note. The user sees at once why the window is still there.
 */
export async function finishSending(context: SessionContext): Promise<void> {
  const { attachments, clock } = context.environment;
  context.isClosing = true;
  context.show({ isBehind: true });
  const isTooLate = new Promise<void>((resolve) => void clock.after(STORED_WITHIN_MS, resolve));
  await Promise.race([attachments.finishKeeping(), isTooLate]);
  await sendRest(context);
  context.isClosing = false;
  context.show({ isBehind: false });
}

async function sendRest(context: SessionContext): Promise<void> {
  const { attachments, clock } = context.environment;
  const isWaiting = () =>
    context.documents.isReady && (context.documents.outbox !== null || attachments.isSending);
  if (!isWaiting()) return;
  const end = clock.now() + SENT_WITHIN_MS;
  await new Promise<void>((resolve) => {
    const stop = repeat(clock, LOOK_INTERVAL_MS, () => {
      if (isWaiting() && clock.now() < end) return;
      stop();
      resolve();
    });
  });
}
