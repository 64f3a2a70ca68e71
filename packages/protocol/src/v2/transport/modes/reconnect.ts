/*
 * Restores the session with a peer that is already paired, using the stored profile instead of a
 * secret from the user. connectReconnect fixes the roles and races the known addresses. Each
 * attempt sends a first frame, accepts the response, sends the last frame and waits for the peer's
 * ready control. That control may bring new addresses, which then come back as a refreshed
 * profile. The single attempt is exported, as the initiating side of a group connection uses it
 * with a transcript of its own.
 */
import {
  errorTreeContainsCode,
  SECURE_HANDSHAKE_REJECTED,
  SECURE_RECONNECT_REJECTED,
  secureError,
} from "../../errors.js";
import { NativeReconnectInitiator } from "../../handshakes/reconnect/handshake.js";
import {
  createSecureReconnectTranscript,
  type SecureReconnectTranscript,
} from "../../handshakes/reconnect/transcript.js";
import type { SecureReadyControl } from "../../records/controls.js";
import { SecureJsonSession } from "../../records/secureSession.js";
import { sendReconnectFrame } from "../../wire/wireEnvelope.js";
import { assertSecureReconnectProfile, type SecureReconnectProfile } from "../reconnectProfile.js";
import { handshakeTimeoutOf, openEndpoint, raceAuthenticatedEndpoints, runHandshake } from "../routes.js";
import type { ConnectingSocket, EstablishedSecureConnection } from "../types.js";
import { waitForEnvelope, waitForSecureReady } from "../waits.js";

/** Back to a known peer: its addresses against its relay. */
export async function connectReconnect(socket: ConnectingSocket): Promise<EstablishedSecureConnection> {
  const { target } = socket.options;
  if (target.mode !== "reconnect") throw secureError("invalid_secure_target");
  const { profile } = target;
  assertSecureReconnectProfile(profile);
  // The local device is the initiator here whatever the ids are, unlike between group members,
  // where their order decides.
  const transcript = createSecureReconnectTranscript({
    sessionId: profile.sessionId,
    initiatorDeviceId: profile.localDeviceId,
    responderDeviceId: profile.remoteDeviceId,
    groupEpoch: profile.groupEpoch,
  });
  try {
    // The await is needed: without it a rejected race would leave the try block unnoticed and the
    // catch would never translate it.
    return await raceAuthenticatedEndpoints(socket, profile.lanUrls, profile.relayUrl, (url, signal) =>
      connectReconnectEndpoint(socket, profile, transcript, url, signal),
    );
  } catch (error) {
    // The search covers nested errors, so one route that was rejected is enough, even if the
    // others merely timed out. Callers can thus tell a refusal from a peer out of reach.
    if (errorTreeContainsCode(error, SECURE_HANDSHAKE_REJECTED)) throw secureError(SECURE_RECONNECT_REJECTED);
    throw error;
  }
}

/** The calling end of a reconnect on one route. */
export async function connectReconnectEndpoint(
  socket: ConnectingSocket,
  profile: SecureReconnectProfile,
  transcript: SecureReconnectTranscript,
  url: string,
  signal?: AbortSignal,
): Promise<EstablishedSecureConnection> {
  const { options } = socket;
  const { sessionId: routeId, remoteFingerprintBase64, relayAdmission } = profile;
  const route = await openEndpoint(socket, url, relayAdmission, signal);
  return runHandshake(route, "Reconnect failed", async (raw, onFailure) => {
    const timeoutMs = handshakeTimeoutOf(options);
    const initiator = new NativeReconnectInitiator(options.native, transcript, remoteFingerprintBase64);
    // In place before start(), so an exchange that breaks off at any later step can be aborted.
    onFailure(() => initiator.abort());
    sendReconnectFrame(raw, routeId, await initiator.start());
    const { payload: response } = await waitForEnvelope(raw, "reconnect", routeId, timeoutMs);
    const { frame, channel } = await initiator.accept(response);
    const session = new SecureJsonSession(channel, options.createMessageId);
    onFailure(() => session.close());
    // The session must exist first, because the peer's answer to this frame is read through it.
    // The connection counts as established once the ready control has arrived, not when this frame
    // is sent.
    sendReconnectFrame(raw, routeId, frame);
    const ready = await waitForSecureReady(raw, routeId, session, timeoutMs);
    // The spread adds a profile key only if the peer sent new addresses; otherwise the result has
    // none, and the stored profile still holds.
    return { raw, routeId, channel, session, ...refreshedProfile(profile, ready) };
  });
}

/** The peer may have told new addresses of its own. */
function refreshedProfile(
  profile: SecureReconnectProfile,
  { relayUrl, lanUrls }: SecureReadyControl,
): { profile?: SecureReconnectProfile } {
  // Both fields must be there; one alone is ignored. An empty LAN list does count as present and
  // replaces the old addresses with none.
  if (relayUrl === undefined || lanUrls === undefined) return {};
  const refreshed = { ...profile, relayUrl, lanUrls: [...lanUrls] };
  // The addresses are the peer's, so the merged profile is checked like a stored one. A bad
  // address throws inside the handshake and fails this attempt instead of being dropped quietly.
  assertSecureReconnectProfile(refreshed);
  return { profile: refreshed };
}
