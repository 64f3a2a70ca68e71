/*
 * Connects two group members that may both be dialling, without either having to know who began.
 * Comparing the ids gives each side its role, and both arrive at the same transcript. The
 * initiator runs the ordinary reconnect from the neighbouring module, while the responder waits
 * for the first frame and answers it. The same choice of role holds on each route tried, whether
 * LAN, relay or a socket already accepted.
 */
import { secureError } from "../../errors.js";
import { answerReconnect } from "../../handshakes/answer.js";
import type { SecureReconnectFrame } from "../../handshakes/reconnect/frames.js";
import {
  createSecureReconnectTranscript,
  type SecureReconnectTranscript,
} from "../../handshakes/reconnect/transcript.js";
import type { SecureReadyControl } from "../../records/controls.js";
import { SecureJsonSession } from "../../records/secureSession.js";
import { sendReconnectFrame } from "../../wire/wireEnvelope.js";
import { isGroupLanEndpoint } from "../addresses.js";
import { assertSecureReconnectProfile, type SecureReconnectProfile } from "../reconnectProfile.js";
import { secureRelayPeerFromFingerprint } from "../relayAdmission.js";
import { handshakeTimeoutOf, openEndpoint, raceAuthenticatedEndpoints, runHandshake } from "../routes.js";
import type { ConnectingSocket, EstablishedSecureConnection } from "../types.js";
import { waitForEnvelope } from "../waits.js";
import { connectReconnectEndpoint } from "./reconnect.js";

/** Two members of a group. Both may dial at once, so their ids decide who asks and who answers. */
export async function connectPeer(
  socket: ConnectingSocket,
  localFingerprintBase64: string,
): Promise<EstablishedSecureConnection> {
  const { target, peerLanOnly } = socket.options;
  if (target.mode !== "peer") throw secureError("invalid_secure_target");
  const { profile } = target;
  assertSecureReconnectProfile(profile);
  const { localDeviceId, remoteDeviceId, relayAdmission, relayUrl } = profile;
  // Equal ids would make both ends responders, each waiting for the other's first frame. The
  // admission must also carry the peer value of this device's own fingerprint, so a profile made
  // for another device is refused.
  if (
    localDeviceId === remoteDeviceId ||
    relayAdmission.peer !== secureRelayPeerFromFingerprint(localFingerprintBase64)
  )
    throw secureError("secure_peer_profile_mismatch");

  // With ids "a1" and "b2", the first device gets true and the second false, so both name "a1" as
  // initiator in the transcript. The comparison must stay the same on both ends.
  const isInitiator = localDeviceId < remoteDeviceId;
  const transcript = createSecureReconnectTranscript({
    sessionId: profile.sessionId,
    initiatorDeviceId: isInitiator ? localDeviceId : remoteDeviceId,
    responderDeviceId: isInitiator ? remoteDeviceId : localDeviceId,
    groupEpoch: profile.groupEpoch,
  });
  const connectPeerEndpoint = isInitiator ? connectReconnectEndpoint : answerReconnectEndpoint;
  const connect = (url: string, signal?: AbortSignal) =>
    connectPeerEndpoint(socket, profile, transcript, url, signal);

  // With an accepted socket, or with the relay as the sole choice, there is nothing to race. A
  // LAN-only peer without addresses goes on to the race, so that it isn't sent to the relay.
  if (socket.acceptedSocket || (!peerLanOnly && profile.lanUrls.length === 0)) return connect(relayUrl);
  // The filter runs after the test above, so it may leave an empty list; the race then has the
  // relay alone, or no endpoint if peerLanOnly is set.
  const lanUrls = profile.lanUrls.filter(isGroupLanEndpoint);
  return raceAuthenticatedEndpoints(socket, lanUrls, peerLanOnly ? null : relayUrl, connect);
}

/** The answering end of a reconnect on one route. */
async function answerReconnectEndpoint(
  socket: ConnectingSocket,
  { sessionId: routeId, remoteFingerprintBase64, relayAdmission }: SecureReconnectProfile,
  transcript: SecureReconnectTranscript,
  url: string,
  signal?: AbortSignal,
): Promise<EstablishedSecureConnection> {
  const { options } = socket;
  const route = await openEndpoint(socket, url, relayAdmission, signal);
  return runHandshake(route, "Reconnect failed", async (raw, onFailure) => {
    const timeoutMs = handshakeTimeoutOf(options);
    const receive = async () => (await waitForEnvelope(raw, "reconnect", routeId, timeoutMs)).payload;
    const caller = {
      send: (frame: SecureReconnectFrame) => sendReconnectFrame(raw, routeId, frame),
      receive,
    };
    const { native } = options;
    // The arguments are evaluated first, so the initiator's opening frame has arrived before
    // answerReconnect starts. It gets the same receive function for what follows.
    const channel = await answerReconnect(
      native,
      transcript,
      remoteFingerprintBase64,
      await receive(),
      caller,
    );
    // Until the answer succeeds there is no session to close, so the cleanup is registered only
    // now.
    const session = new SecureJsonSession(channel, options.createMessageId);
    onFailure(() => session.close());
    // This control names no addresses, so the initiator keeps the profile it has.
    const ready: SecureReadyControl = { type: "secure.ready", protocol: 2 };
    // The ready records are sealed here but not sent: they go back with the connection, and the
    // initiator's handshake isn't finished until it has them.
    return { raw, routeId, channel, session, readyRecords: await session.sealControl(ready) };
  });
}
