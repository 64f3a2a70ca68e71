import { sha256HexOfText } from "../../values/incrementalSha256.js";
import { isSixDigits } from "../../values/primitives.js";
import { encodeBase64Url } from "../base64.js";
import { decodeFingerprint } from "../crypto/fingerprints.js";
import { isPeerToken, isRouteId, isSecretToken } from "../identifiers.js";

/** The tokens that admit a socket to the cloud relay; both ends of a conversation share the first two. */
export interface SecureRelayAdmission {
  readonly session: string;
  readonly access: string;
  /** Names the device that opens the socket. */
  readonly peer: string;
}

/** Where two devices meet that share nothing but a six-digit code. */
export interface ManualPairingRelayMaterial {
  /** The route id of every envelope of the pairing. */
  readonly invitationId: string;
  readonly admission: SecureRelayAdmission;
}

export const VANTOREL_V2_RELAY_PROTOCOL = "vantorel.v2";
const SECRET_BYTES = 32;

/** Keep apart what is derived from the same secret. Both ends must have the same texts. */
const PAIRING_SESSION = "vantorel.pairing.relay.session.v2";
const PAIRING_ACCESS = "vantorel.pairing.relay.access.v2";
const MANUAL_INVITATION = "vantorel.manual-pairing.invitation.v2";
const MANUAL_SESSION = "vantorel.manual-pairing.relay.session.v2";
const MANUAL_ACCESS = "vantorel.manual-pairing.relay.access.v2";

export function isSecureRelayAdmission(value: unknown): value is SecureRelayAdmission {
  const admission = (value ?? {}) as Partial<SecureRelayAdmission>;
  return isSecretToken(admission.session) && isSecretToken(admission.access) && isPeerToken(admission.peer);
}

/** Throws "Invalid secure relay admission." unless all three tokens are well formed. */
export function assertSecureRelayAdmission(value: unknown): asserts value is SecureRelayAdmission {
  if (!isSecureRelayAdmission(value)) throw new TypeError("Invalid secure relay admission.");
}

/** The subprotocols with which a socket asks the cloud relay for admission. Throws for malformed tokens. */
export function relayAdmissionProtocols(admission: SecureRelayAdmission): string[] {
  assertSecureRelayAdmission(admission);
  const { session, access, peer } = admission;
  return [VANTOREL_V2_RELAY_PROTOCOL, `session.${session}`, `access.${access}`, `peer.${peer}`];
}

/** The headers with which a request to the cloud relay shows the same. */
export const relayAdmissionHeaders = ({ session, access, peer }: SecureRelayAdmission) => ({
  "x-vantorel-relay-session": session,
  "x-vantorel-relay-access": access,
  "x-vantorel-relay-peer": peer,
});

/** A new random token of 43 characters. Throws when the source gives anything but 32 bytes. */
export function createRelaySecret(randomBytes: (count: number) => Uint8Array): string {
  const bytes = randomBytes(SECRET_BYTES);
  if (!(bytes instanceof Uint8Array) || bytes.length !== SECRET_BYTES)
    throw new TypeError("Secure random source failed.");
  return encodeBase64Url(bytes);
}

/** SHA-256 of the text as a token of 43 characters. */
export const digestToken = (text: string): string =>
  encodeBase64Url(Uint8Array.from(sha256HexOfText(text).match(/../g)!, (pair) => Number.parseInt(pair, 16)));

const peerToken = (fingerprintBase64: string, refusal: string): string =>
  encodeBase64Url(decodeFingerprint(fingerprintBase64, refusal));

/** The token under which the cloud relay knows the device with this fingerprint. */
export const secureRelayPeerFromFingerprint = (fingerprintBase64: string): string =>
  peerToken(fingerprintBase64, "Invalid device fingerprint.");

/** The admission that both ends of a QR invitation compute, each with its own fingerprint. */
export function derivePairingRelayAdmission({
  invitationId,
  qrSecret,
  rendezvous,
  peerFingerprintBase64,
}: {
  readonly invitationId: string;
  readonly qrSecret: string;
  readonly rendezvous: string;
  readonly peerFingerprintBase64: string;
}): SecureRelayAdmission {
  if (!isRouteId(invitationId) || !isSecretToken(qrSecret) || !isSecretToken(rendezvous))
    throw new TypeError("Invalid secure pairing relay material.");
  const peer = peerToken(peerFingerprintBase64, "Invalid secure relay peer fingerprint.");
  const material = `${invitationId}\0${qrSecret}\0${rendezvous}`;
  return Object.freeze({
    session: digestToken(`${PAIRING_SESSION}\0${material}`),
    access: digestToken(`${PAIRING_ACCESS}\0${material}`),
    peer,
  });
}

/** The meeting place that a six-digit code names, for the device with this fingerprint. */
export function deriveManualPairingRelayMaterial(
  pairingCode: string,
  peerFingerprintBase64: string,
): ManualPairingRelayMaterial {
  if (!isSixDigits(pairingCode)) throw new TypeError("Invalid manual pairing code.");
  const peer = peerToken(peerFingerprintBase64, "Invalid secure relay peer fingerprint.");
  return Object.freeze({
    invitationId: digestToken(`${MANUAL_INVITATION}\0${pairingCode}`),
    admission: Object.freeze({
      session: digestToken(`${MANUAL_SESSION}\0${pairingCode}`),
      access: digestToken(`${MANUAL_ACCESS}\0${pairingCode}`),
      peer,
    }),
  });
}
