/*
 * Pairs with the device whose invitation was scanned, trying its LAN addresses and the relay
 * against each other. What doesn't depend on the address, namely the admission and the transcript,
 * is made once; each attempt then has a socket, client and session of its own. An attempt proves
 * the secret, sends the last frame, and accepts the profile that comes back over the session. The
 * exchange and the profile check are exported because pairing by a typed code runs them too.
 */
import { secureError } from "../../errors.js";
import { NativePairingClient } from "../../handshakes/pairing/client.js";
import type { SecurePairingFrame } from "../../handshakes/pairing/frames.js";
import {
  createSecurePairingTranscript,
  type SecurePairingTranscript,
} from "../../handshakes/pairing/transcript.js";
import { requireId } from "../../identifiers.js";
import { assertSecurePairingInvitation } from "../../invitation/pairingInvitation.js";
import type { NativeSecureChannel } from "../../records/secureChannel.js";
import { SecureJsonSession } from "../../records/secureSession.js";
import type { RawSocket } from "../../wire/rawSocket.js";
import { sendPairingFrame } from "../../wire/wireEnvelope.js";
import type { SecureReconnectProfile } from "../reconnectProfile.js";
import { derivePairingRelayAdmission, type SecureRelayAdmission } from "../relayAdmission.js";
import { handshakeTimeoutOf, openEndpoint, raceAuthenticatedEndpoints, runHandshake } from "../routes.js";
import type { ConnectingSocket, EstablishedSecureConnection, SecureSocketTarget } from "../types.js";
import { waitForEnvelope, waitForSecureProfile } from "../waits.js";

type PairingTarget = Extract<SecureSocketTarget, { mode: "pairing" }>;

/** First contact by a scanned invitation: the inviter's addresses against the cloud relay. */
export async function connectPairing(
  socket: ConnectingSocket,
  localFingerprintBase64: string,
): Promise<EstablishedSecureConnection> {
  const { target, native } = socket.options;
  if (target.mode !== "pairing") throw secureError("invalid_secure_target");
  const { invitation, localDeviceId, relayUrl } = target;
  // This comes before the fields are taken out, since the admission, the transcript and the race
  // all build on them.
  assertSecurePairingInvitation(invitation);
  const { invitationId, serverDeviceId, qrSecret, rendezvous, lanUrls } = invitation;
  requireId(localDeviceId);
  const admission = derivePairingRelayAdmission({
    invitationId,
    qrSecret,
    rendezvous,
    peerFingerprintBase64: localFingerprintBase64,
  });
  // The transcript takes this commitment in place of the secret; the secret itself goes to the
  // client of each attempt.
  const commitment = await native.qrSecretCommitment(qrSecret);
  const transcript = createSecurePairingTranscript(invitationId, localDeviceId, serverDeviceId, commitment);
  return raceAuthenticatedEndpoints(socket, lanUrls, relayUrl, (url, signal) =>
    connectPairingEndpoint(socket, target, transcript, url, admission, signal),
  );
}

/**
 * Runs one attempt of the race. The client is created here and not shared, because it carries the
 * state of a single exchange from frame to frame.
 */
async function connectPairingEndpoint(
  socket: ConnectingSocket,
  { invitation, localDeviceId }: PairingTarget,
  transcript: SecurePairingTranscript,
  url: string,
  admission: SecureRelayAdmission,
  signal: AbortSignal,
): Promise<EstablishedSecureConnection> {
  const { options } = socket;
  const { invitationId: routeId, qrSecret, serverDeviceId, serverFingerprint } = invitation;
  const route = await openEndpoint(socket, url, admission, signal);
  return runHandshake(route, "Pairing failed", async (raw, onFailure) => {
    const timeoutMs = handshakeTimeoutOf(options);
    const client = new NativePairingClient(options.native, transcript, qrSecret, serverFingerprint);
    // Client and session each register their cleanup right after creation, so a later step that
    // throws leaves neither without one.
    onFailure(() => client.abort());
    const { frame, channel } = await proveSecret(raw, routeId, client, timeoutMs);
    const session = new SecureJsonSession(channel, options.createMessageId);
    onFailure(() => session.close());
    // The session exists before the peer can answer this frame. No await stands between sending
    // and the call that waits for the profile, so no reply can be handled in between. Keep it so,
    // or listen earlier, as manual pairing does with its inbox.
    sendPairingFrame(raw, routeId, frame);
    const profile = await waitForSecureProfile(raw, routeId, session, timeoutMs);
    requireProfileOf(profile, localDeviceId, serverDeviceId, serverFingerprint);
    return { raw, routeId, channel, session, profile };
  });
}

/** Runs the exchange of a pairing secret up to the last frame, which the caller sends when it is ready. */
export async function proveSecret(
  raw: RawSocket,
  routeId: string,
  client: NativePairingClient,
  timeoutMs: number,
): Promise<{ frame: SecurePairingFrame; channel: NativeSecureChannel }> {
  // Takes the next pairing message and insists on the expected type, so a frame out of turn ends
  // the pairing instead of being skipped. The limit holds for each wait: with 5000 ms, the two
  // replies may take almost 10 seconds together.
  const receive = async (type: SecurePairingFrame["type"]) => {
    const { payload } = await waitForEnvelope(raw, "pairing", routeId, timeoutMs);
    if (payload.type !== type) throw secureError("pairing_failed");
    return payload;
  };
  // The steps can't overlap, as each frame is built from the reply to the one before: start,
  // OPAQUE response, Noise response.
  sendPairingFrame(raw, routeId, await client.start());
  const response = await receive("pairing.opaque.response");
  sendPairingFrame(raw, routeId, await client.acceptOpaqueResponse(response));
  // The last frame is returned unsent together with the channel, which lets the caller set up its
  // session and listeners before the peer can react.
  return client.acceptNoiseResponse(await receive("pairing.noise.response"));
}

/** A profile for or of another device than those that have just paired is refused. */
export function requireProfileOf(
  profile: SecureReconnectProfile,
  localDeviceId: string,
  serverDeviceId: string,
  serverFingerprint: string,
): void {
  // The profile is the peer's own message, so it is held against what this pairing established.
  // All three must match; a right device id with another fingerprint is still refused.
  const isTheirs =
    profile.localDeviceId === localDeviceId &&
    profile.remoteDeviceId === serverDeviceId &&
    profile.remoteFingerprintBase64 === serverFingerprint;
  if (!isTheirs) throw secureError("pairing_profile_mismatch");
}
