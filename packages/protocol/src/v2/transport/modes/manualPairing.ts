/*
 * Pairs two devices through the relay alone, with a six-digit code as the sole input from the
 * user. The code yields the route id and the relay admission, and it is also the secret that the
 * handshake proves. The other device first offers its id and fingerprint; then the secret exchange
 * runs, and then the approval messages travel over the new session. These arrive in a fixed order:
 * pending, result, profile. One inbox serves all three reads, and the pending callback tells the
 * caller when to show and when to drop its prompt.
 */
import { isSixDigits, isWholeNumber } from "../../../values/primitives.js";
import { errorTreeContainsCode, SECURE_HANDSHAKE_REJECTED, secureError } from "../../errors.js";
import { NativePairingClient } from "../../handshakes/pairing/client.js";
import type { PairingApprovalOfferFrame } from "../../handshakes/pairing/frames.js";
import { createSecurePairingTranscript } from "../../handshakes/pairing/transcript.js";
import { isSecureId, requireId } from "../../identifiers.js";
import {
  MANUAL_PAIRING_APPROVAL_MS,
  manualPairingDeviceName,
  UNNAMED_DEVICE,
} from "../../invitation/manualApproval.js";
import {
  MANUAL_PAIRING_BUSY_CLOSE,
  MANUAL_PAIRING_UPDATE_REQUIRED,
  manualControlInbox,
  readManualControl,
  sendManualControl,
} from "../../invitation/manualControls.js";
import { isSecureProfileControl } from "../../records/controls.js";
import { SecureJsonSession } from "../../records/secureSession.js";
import type { EnvelopeInbox } from "../../wire/envelopeInbox.js";
import { closeEventOf, type RawSocket } from "../../wire/rawSocket.js";
import { sendPairingFrame } from "../../wire/wireEnvelope.js";
import { assertSecureReconnectProfile, type SecureReconnectProfile } from "../reconnectProfile.js";
import { deriveManualPairingRelayMaterial } from "../relayAdmission.js";
import { handshakeTimeoutOf, openEndpoint, runHandshake } from "../routes.js";
import type { ConnectingSocket, EstablishedSecureConnection, SecureClientSocketOptions } from "../types.js";
import { waitForEnvelope } from "../waits.js";
import { proveSecret, requireProfileOf } from "./pairing.js";

/**
 * Shared by two paths: the other device reporting "expired", and the local wait for a decision
 * running out.
 */
const EXPIRED = "The connection request expired. Enter the new code to try again.";
/**
 * The fallback for a decision without a sentence in REFUSALS, including one that belongs to
 * another attempt.
 */
const CANCELLED = "The connection request was cancelled. Enter the new code to try again.";
/** The cloud relay says the second while somebody else waits there for the same computer. */
const BUSY_CLOSES: readonly unknown[] = [MANUAL_PAIRING_BUSY_CLOSE, 1013];
const BUSY = "The other computer is busy with another request. Answer that first, then try again.";
/** What the user reads after each decision that has a sentence of its own. */
const REFUSALS = new Map<unknown, string>([
  ["expired", EXPIRED],
  ["declined", "The connection request was declined. Enter the new code to try again."],
]);

/** First contact by a six-digit code, over the cloud relay, with the approval of the other device's user. */
export async function connectManualPairing(
  socket: ConnectingSocket,
  localFingerprintBase64: string,
): Promise<EstablishedSecureConnection> {
  const { options } = socket;
  const { target, native } = options;
  // The mode check also narrows the target's type for the destructuring below. A malformed code
  // fails here, before anything is derived from it or a route is opened.
  if (target.mode !== "manual-pairing" || !isSixDigits(target.pairingCode))
    throw secureError("invalid_secure_target");
  const { pairingCode, localDeviceId, relayUrl, deviceName = UNNAMED_DEVICE } = target;
  requireId(localDeviceId);
  // The derived id addresses each frame below and also stands as the invitation id in the
  // transcript.
  const { invitationId: routeId, admission } = deriveManualPairingRelayMaterial(
    pairingCode,
    localFingerprintBase64,
  );
  const route = await openEndpoint(socket, relayUrl, admission);
  // The route stays outside the callback because the catch at the end still needs its socket to
  // read the close code.
  const handshake = runHandshake(route, "Pairing failed", async (raw, onFailure) => {
    const timeoutMs = handshakeTimeoutOf(options);
    // A scanned invitation carries the server's id and fingerprint, but a six-digit code can't.
    // They come with the offer, so neither the transcript nor the client can be built before it.
    const offer = await requestOffer(raw, routeId, localDeviceId, timeoutMs);
    const { serverDeviceId, serverFingerprint } = offer;
    const commitment = await native.qrSecretCommitment(pairingCode);
    const transcript = createSecurePairingTranscript(routeId, localDeviceId, serverDeviceId, commitment);
    const client = new NativePairingClient(native, transcript, pairingCode, serverFingerprint);
    // Registered before the exchange begins, so that a failure in any of its awaits finds the
    // cleanup in place. The session gets its own as soon as it exists.
    onFailure(() => client.abort());
    const { frame, channel } = await proveSecret(raw, routeId, client, timeoutMs);
    const session = new SecureJsonSession(channel, options.createMessageId);
    onFailure(() => session.close());
    // It listens before the last frame goes out, so that no message of the other device is missed.
    const inbox = manualControlInbox(raw);
    try {
      // This frame ends the handshake, so it must go out before the approval request, which
      // already uses the session.
      sendPairingFrame(raw, routeId, frame);
      await sendManualControl(raw, routeId, session, {
        type: "manual.approval.request",
        deviceName: manualPairingDeviceName(deviceName),
      });
      const profile = await awaitApproval(inbox, routeId, session, options, timeoutMs);
      requireProfileOf(profile, localDeviceId, serverDeviceId, serverFingerprint);
      return { raw, routeId, channel, session, profile };
    } finally {
      // This runs on success and failure alike. The callback may therefore get null twice after an
      // approval, or get null without a pending request before it; a handler must tolerate both.
      inbox.dispose();
      options.onManualPairingPending?.(null);
    }
  });
  // The close code decides here, not the error: a handshake that failed by timeout still reads as
  // busy if the socket was closed with 1013. Without such a code the original error passes
  // through. Failures of openEndpoint happen earlier and don't come this way.
  return handshake.catch((error) => {
    throw BUSY_CLOSES.includes(closeEventOf(route.raw)?.code) ? new Error(BUSY) : error;
  });
}

/** Asks who shows the code. Whoever doesn't answer in kind speaks an older form. */
async function requestOffer(
  raw: RawSocket,
  routeId: string,
  clientDeviceId: string,
  timeoutMs: number,
): Promise<PairingApprovalOfferFrame> {
  sendPairingFrame(raw, routeId, {
    type: "pairing.manual.approval.request",
    invitationId: routeId,
    clientDeviceId,
  });
  // A rejected handshake becomes the request to update, while a timeout or any other failure keeps
  // its own error.
  const { payload: offer } = await waitForEnvelope(raw, "pairing", routeId, timeoutMs).catch(
    (error: Error) => {
      throw errorTreeContainsCode(error, SECURE_HANDSHAKE_REJECTED)
        ? new Error(MANUAL_PAIRING_UPDATE_REQUIRED)
        : error;
    },
  );
  if (offer.type !== "pairing.manual.approval.offer") throw new Error(MANUAL_PAIRING_UPDATE_REQUIRED);
  // An offer that ends at this very millisecond counts as expired: with expiresAt 5000 and a clock
  // at 5000 it is refused.
  if (offer.expiresAt <= Date.now()) throw secureError("pairing_expired");
  return offer;
}

/** Waits for the other device's user, and then for the profile that their yes brings. */
async function awaitApproval(
  { next }: EnvelopeInbox,
  routeId: string,
  session: SecureJsonSession,
  { onManualPairingPending }: SecureClientSocketOptions,
  timeoutMs: number,
): Promise<SecureReconnectProfile> {
  // Each call takes the next control from the same inbox, so the three reads below must keep the
  // order in which the other device sends. Each has its own time limit.
  const read = (withinMs: number) => readManualControl(next, routeId, session, withinMs);
  const { type, attemptId, remainingMs } = await read(timeoutMs);
  // The remaining time sets both the wait below and the expiry told to the caller, so it is
  // checked before either use. Zero is refused because it would leave no time to answer.
  if (
    type !== "manual.approval.pending" ||
    !isSecureId(attemptId) ||
    !isWholeNumber(remainingMs, MANUAL_PAIRING_APPROVAL_MS) ||
    remainingMs === 0
  )
    throw new Error(MANUAL_PAIRING_UPDATE_REQUIRED);
  // The peer sends a duration, not a moment, so the two clocks needn't agree: 60000 ms received at
  // local time 1000000 gives 1060000.
  onManualPairingPending?.({ attemptId, deviceName: "", expiresAt: Date.now() + remainingMs });

  // A person answers this one, so the wait lasts as long as the request does instead of the
  // handshake's timeout.
  const decision = await read(remainingMs).catch((error: Error) => {
    throw errorTreeContainsCode(error, "manual_pairing_timeout") ? new Error(EXPIRED) : error;
  });
  // The result must name the attempt announced before. An "approved" for another attempt fails
  // isForThis, finds no sentence in REFUSALS and ends as CANCELLED.
  const isForThis = decision.type === "manual.approval.result" && decision.attemptId === attemptId;
  if (!isForThis || decision.result !== "approved")
    throw new Error(REFUSALS.get(decision.result) ?? CANCELLED);
  // The prompt goes away at the decision, although the profile may still take up to timeoutMs to
  // arrive.
  onManualPairingPending?.(null);

  const control = await read(timeoutMs);
  if (!isSecureProfileControl(control)) throw secureError("invalid_secure_profile");
  const { profile } = control;
  assertSecureReconnectProfile(profile);
  return profile;
}
