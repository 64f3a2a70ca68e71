/*
 * Checks a listener's options and gives back either usable values or an error, never a partial
 * result. One function settles the numeric limits; the other indexes the computers that may come
 * back. They share no state, but the second only compares profiles with the device id, room code
 * and relay URL, whose form the first one checks.
 */
import { isSixDigits, isWholeNumber } from "../../values/primitives.js";
import { secureError } from "../errors.js";
import { MAX_PAIRING_ATTEMPTS } from "../hosting/attempts.js";
import { isRouteId } from "../identifiers.js";
import { PAIRING_INVITATION_TTL_MS } from "../invitation/pairingInvitation.js";
import { isLoopbackHost, isSecureSocketEndpoint } from "../transport/addresses.js";
import { assertSecureReconnectProfile } from "../transport/reconnectProfile.js";
import { secureRelayPeerFromFingerprint } from "../transport/relayAdmission.js";
import { HANDSHAKE_TIMEOUT_MS } from "../transport/routes.js";
import type { SecureListenerEnrollment, SecurePairingListenerOptions } from "./types.js";

export interface ListenerLimits {
  readonly handshakeTimeoutMs: number;
  readonly invitationTtlMs: number;
  readonly maxAttempts: number;
}

const MAX_HANDSHAKE_TIMEOUT_MS = 60_000;

/** The limits that hold. Throws when the options name another desktop than one that may invite. */
export function readLimits({
  localDeviceId,
  roomCode,
  relayUrl,
  handshakeTimeoutMs = HANDSHAKE_TIMEOUT_MS,
  invitationTtlMs = PAIRING_INVITATION_TTL_MS,
  maxAttempts = MAX_PAIRING_ATTEMPTS,
}: SecurePairingListenerOptions): ListenerLimits {
  if (!isRouteId(localDeviceId) || !isSixDigits(roomCode))
    throw secureError("invalid_secure_listener_identity");
  // Text that doesn't parse as a URL throws the constructor's own TypeError here, not a secure
  // error code.
  const url = new URL(relayUrl);
  // Without `wss:`, only a loopback host passes.
  const isPrivate = url.protocol === "wss:" || isLoopbackHost(url);
  if (!isPrivate || !isSecureSocketEndpoint(relayUrl)) throw secureError("invalid_secure_listener_endpoint");
  // Zero needs its own test because `isWholeNumber` accepts it, as chunk index 0 in the record
  // frames shows.
  const isLimit = (value: number, max: number) => value !== 0 && isWholeNumber(value, max);
  // For lifetime and attempts the default is also the ceiling, so options can only lower them; the
  // handshake time may be raised up to 60000.
  if (
    !isLimit(handshakeTimeoutMs, MAX_HANDSHAKE_TIMEOUT_MS) ||
    !isLimit(invitationTtlMs, PAIRING_INVITATION_TTL_MS) ||
    !isLimit(maxAttempts, MAX_PAIRING_ATTEMPTS)
  )
    throw secureError("invalid_secure_listener_limits");
  return { handshakeTimeoutMs, invitationTtlMs, maxAttempts };
}

/** The computers that may come back, under their sessions. Throws for one that has never paired with this desktop. */
export function readEnrollments(
  { enrolledPeers = [], localDeviceId, relayUrl, roomCode }: SecurePairingListenerOptions,
  fingerprintBase64: string,
): Map<string, SecureListenerEnrollment> {
  const relayPeer = secureRelayPeerFromFingerprint(fingerprintBase64);
  const enrolled = new Map<string, SecureListenerEnrollment>();
  for (const enrollment of enrolledPeers) {
    const { version, profile, createdAt } = enrollment;
    // Comes first because the comparisons below read nested fields such as `relayAdmission.peer`.
    assertSecureReconnectProfile(profile);
    // One bad entry rejects the whole list. URLs are compared as plain text, so even a trailing
    // slash counts as a difference. A repeated session throws instead of replacing the earlier
    // entry.
    if (
      version !== 1 ||
      profile.localDeviceId !== localDeviceId ||
      profile.relayUrl !== relayUrl ||
      profile.roomCode !== roomCode ||
      profile.relayAdmission.peer !== relayPeer ||
      profile.remoteDeviceId === localDeviceId ||
      profile.remoteFingerprintBase64 === fingerprintBase64 ||
      enrolled.has(profile.sessionId) ||
      !isWholeNumber(createdAt)
    )
      throw secureError("invalid_secure_listener_enrollment");
    enrolled.set(profile.sessionId, enrollment);
  }
  return enrolled;
}
