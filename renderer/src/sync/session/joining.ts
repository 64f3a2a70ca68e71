import { createId, type RelayMessage } from "@vantorel/protocol";
import { SANDBOX_RELAY_PAIRING_MESSAGE, sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import { readJoinTarget } from "../devices/joinTarget.js";
import { type SessionContext, send } from "./context.js";
import { prepareSandboxPairing } from "./sandboxPairing.js";

/** Longer than the relay tries. */
const JOIN_TIMEOUT_MS = 50_000;

const NO_CODE = "Enter the other device’s six-digit code or QR link.";
const STARTING = "Vantorel is starting. Try again shortly.";
const INTERRUPTED = "Connect was interrupted. Try again.";
const STILL_CONNECTING = "Still connecting. Keep both apps open.";
const REFUSED = "The devices could not connect. Try the code again.";

/** Takes this desktop into the group of another device. The session says what comes of it. */
export function joinGroup(context: SessionContext, input: string): void {
  const { window, pairing, view, environment, options } = context;
  const { clock } = environment;
  if (window.isBoard || pairing.join) return;
  const isOwn = [view.pairingInviteCode, view.pairingUrl].includes(input.replace(/\s/g, ""));
  const target = isOwn ? null : readJoinTarget(input, clock.now());
  if (!target || (!context.connection?.isOpen && !view.sandboxPairingRequired)) {
    context.show({ pairingError: target ? STARTING : NO_CODE });
    return;
  }
  // Before the sandbox leaves its old group for a join that could only be refused.
  if (environment.sandbox && sandboxRelayPairingRequired("sandbox", ...Object.values(target))) {
    context.show({ pairingError: SANDBOX_RELAY_PAIRING_MESSAGE });
    return;
  }
  const requestId = createId("group-join", clock.now());
  const attempt = {
    requestId,
    stopTimer: clock.after(JOIN_TIMEOUT_MS, () => endJoin(context, STILL_CONNECTING)),
  };
  pairing.join = attempt;
  context.show({ pairingError: null, groupJoining: true });
  options.onPairingStarted?.();
  prepareSandboxPairing(context).then(
    () => {
      if (pairing.join !== attempt) return;
      const isSent = context.documents.isReady && send(context, { type: "group:join", requestId, ...target });
      if (!isSent) endJoin(context, INTERRUPTED);
    },
    ({ message }: Error) => {
      if (pairing.join === attempt) endJoin(context, message);
    },
  );
}

function endJoin(context: SessionContext, pairingError: string | null): void {
  context.pairing.join?.stopTimer();
  context.pairing.join = null;
  context.show({ groupJoining: false, manualPairingWaiting: null, pairingError });
}

/** The connection has ended, and with it whatever the relay was asked or has asked. */
export function interruptJoin(context: SessionContext): void {
  const { join, preparation } = context.pairing;
  if (join && !preparation) endJoin(context, INTERRUPTED);
  context.show({ manualPairingRequest: null });
}

/** Answers without an id tell of a device that has come to this one. */
export function receiveJoinResult(
  context: SessionContext,
  { requestId, accepted, message = REFUSED }: Extract<RelayMessage, { type: "group:join:result" }>,
): void {
  const { pairing, options } = context;
  if (requestId !== pairing.join?.requestId) return;
  endJoin(context, accepted ? null : message);
  if (!accepted) return;
  options.onPairingCommitted?.();
  options.onPairingAccepted?.();
}

/** The other device's user is being asked, and has a minute for it. */
export function receiveManualWaiting(
  context: SessionContext,
  { requestId, pending }: Extract<RelayMessage, { type: "group:manual:waiting" }>,
): void {
  const { join } = context.pairing;
  if (requestId !== join?.requestId) return;
  context.show({ manualPairingWaiting: pending });
  if (pending) join?.stopTimer();
}

export const decideManualPairing = (context: SessionContext, attemptId: string, approve: boolean): void =>
  void send(context, { type: "group:manual:decision", attemptId, approve });

export function cancelManualPairing(context: SessionContext): void {
  const { join } = context.pairing;
  if (join) send(context, { type: "group:manual:cancel", requestId: join.requestId });
  endJoin(context, context.view.pairingError);
}
