/*
 * Gets a sandbox ready to pair and gives the caller a promise for the outcome. With the documents
 * ready, it asks the relay under a new request id and waits for receivePreparation; otherwise it
 * prepares through the environment, reconnects and waits for endReconnection. Both kinds of wait
 * are kept in context.pairing with a timer of 30 seconds, and interruptPreparation fails the relay
 * requests when the connection ends.
 */
import { createId } from "@vantorel/protocol";
import type { Waiting } from "../devices/pairingState.js";
import type { SessionContext } from "./context.js";
import { prepareInvitation } from "./invitation.js";
import { clearError } from "./troubles.js";

const PREPARATION_TIMEOUT_MS = 30_000;

const STARTING = "Vantorel is starting. Try Connect again shortly.";
const STILL_STARTING = "Connect is still starting. Existing data was kept. Try again shortly.";
const STILL_PREPARING = "Connect is still preparing. Existing data was kept. Try again shortly.";
const NOT_SENT = "Connect could not be sent. Try again.";
const NOT_FINISHED = "Connect could not finish. Existing data was kept.";
const INTERRUPTED = "Connect was interrupted. Existing data was kept.";

/**
 * What a desktop must do before it may pair: nothing, unless it is a sandbox whose data came from the real application.
 * Fails with a sentence for the user.
 */
export function prepareSandboxPairing(context: SessionContext): Promise<void> {
  const { pairing } = context;
  // Calls made during a preparation get the same promise, so they don't send a request of their
  // own.
  pairing.preparation ??= prepare(context).finally(() => {
    pairing.preparation = null;
  });
  return pairing.preparation;
}

async function prepare(context: SessionContext): Promise<void> {
  const { window, view, documents, environment } = context;
  if (!window.isBoard && documents.isReady)
    return view.sandboxPairingRequired ? askRelay(context) : undefined;
  // Only a main window whose documents aren't ready gets past this, and only in a sandbox that
  // still needs the preparation.
  if (window.isBoard || !view.sandboxPairingRequired || !environment.sandbox) throw new Error(STARTING);

  await environment.sandbox.preparePairing();
  const { pairing } = context;
  // Registered before reconnect is called, so that endReconnection finds the wait however soon the
  // connection is there.
  const connected = wait(context, STILL_STARTING, (waiting) => {
    pairing.reconnection = waiting;
  });
  Object.assign(pairing, { isRemoved: false, relocation: null });
  clearError(context);
  context.reconnect();
  await connected;
}

async function askRelay(context: SessionContext): Promise<void> {
  const { preparationRequests } = context.pairing;
  const requestId = createId("sandbox-pairing", context.environment.clock.now());
  const answered = wait(context, STILL_PREPARING, (waiting) => preparationRequests.set(requestId, waiting));
  try {
    const { connection, window } = context;
    const { code, clientId } = window;
    if (!connection?.send({ type: "sandbox:pairing:prepare", code, clientId, requestId }))
      throw new Error(NOT_SENT);
    await answered;
  } finally {
    // Runs after success, refusal, timeout and a failed send alike. In the last case nobody awaits
    // the answer, and a timer left running would later reject a promise without a handler.
    preparationRequests.get(requestId)?.stopTimer();
    preparationRequests.delete(requestId);
  }
}

/** Fails with the sentence when it takes too long. */
function wait(
  { environment }: SessionContext,
  sentence: string,
  register: (waiting: Waiting) => void,
): Promise<void> {
  // The function given to a promise runs at once, so the wait is registered by the time this
  // returns.
  return new Promise((resolve, reject) => {
    const stopTimer = environment.clock.after(PREPARATION_TIMEOUT_MS, () => reject(new Error(sentence)));
    register({ resolve, reject, stopTimer });
  });
}

export function receivePreparation(
  context: SessionContext,
  { requestId, accepted, message = NOT_FINISHED }: { requestId: string; accepted: boolean; message?: string },
): void {
  const request = context.pairing.preparationRequests.get(requestId);
  // An answer that comes after the timeout finds no entry and changes nothing.
  if (!request) return;
  context.show(accepted ? { sandboxPairingRequired: false, pairingError: null } : { pairingError: message });
  if (accepted) {
    // Whoever awaits this goes on in a later microtask, so prepareInvitation is called first.
    request.resolve();
    prepareInvitation(context); // which nobody could follow so far
  } else request.reject(new Error(message));
}

/** The connection that a preparation waited for is there. */
export function endReconnection({ pairing }: SessionContext): void {
  pairing.reconnection?.stopTimer();
  pairing.reconnection?.resolve();
  pairing.reconnection = null;
}

/** The connection has ended. */
export function interruptPreparation({ pairing }: SessionContext): void {
  // Rejecting is enough here: the finally block in askRelay stops the timers and removes the
  // entries.
  for (const request of pairing.preparationRequests.values()) request.reject(new Error(INTERRUPTED));
}
