/*
 * Lets a device with an existing session back in without a new pairing. The route id selects who
 * is expected, the other end proves its key against that, and the socket is then promoted to an
 * application socket. For a paired device the promotion runs in the queue of peer changes, so that
 * it can't overlap with a removal. The sealed ready message goes out last.
 */
import {
  answerReconnect,
  createSecureReconnectTranscript,
  type ReconnectEnvelope,
  runHandshakeStage,
  SecureJsonSession,
  type SecurePeerRecord,
  type SecureReadyControl,
  type SecureReconnectFrame,
  secureError,
  sendReconnectFrame,
} from "@vantorel/protocol/v2";
import { SOCKET_OPEN } from "../model/applicationSocket.js";
import type { LocalBootstrap } from "../model/secureGateway.js";
import { promoteApplicationSocket, trackPeerApplicationSocket } from "./connections.js";
import { createMessageId, type GatewayHandshake, waitForGatewayEnvelope } from "./handshake.js";
import { mutatePeers } from "./peerStore.js";
import { type GatewayState, isDesktopIdentity } from "./state.js";
import { forgetStrangerLater } from "./strangers.js";
import { sendRecords } from "./virtualSocket.js";

/** Lets a paired phone, or one of the desktop's own windows, prove that it is the one of its session. */
export async function handleReconnect(
  state: GatewayState,
  handshake: GatewayHandshake,
  { routeId, payload: request }: ReconnectEnvelope,
): Promise<void> {
  const { socket } = handshake;
  const { native, cloudRelayUrl: relayUrl, lanUrls } = state.options;
  if (request.type !== "reconnect.noise.request" || request.sessionId !== routeId)
    throw secureError("reconnect_failed");
  // This very object is compared again before the promotion, so it must be kept and not looked up
  // anew.
  const peer = state.peers.get(routeId);
  const expected = findSession(state, routeId, peer);
  if (!expected) throw secureError("unknown_secure_session");

  const channel = await answerReconnect(
    native,
    createSecureReconnectTranscript(expected),
    expected.expectedPeerFingerprintBase64,
    request,
    {
      send: (frame: SecureReconnectFrame) => sendReconnectFrame(socket, routeId, frame),
      receive: () => waitForGatewayEnvelope(handshake, "reconnect", routeId),
    },
  );
  const session = new SecureJsonSession(channel, createMessageId);
  try {
    const control: SecureReadyControl = { type: "secure.ready", protocol: 2, relayUrl, lanUrls };
    // Sealed before the promotion, so that a failure here still finds the socket in the handshake.
    const ready = await runHandshakeStage("reconnect_ready_seal_failed", () => session.sealControl(control));
    const promote = (secureDeviceId?: string) => {
      // The handshake must stop reading before the application starts, or both would take the same
      // frames. `processSecureSocket` disposes of the inbox once more at its end.
      handshake.inbox.dispose();
      promoteApplicationSocket(state, socket, handshake.request, routeId, session, { secureDeviceId });
    };
    // With a session found but no peer, this is the local bootstrap session. It has no record that
    // could be removed, so it needs no queue, just a fresh look at the gateway and the socket
    // after the waits above.
    if (!peer) {
      if (state.closed || socket.readyState !== SOCKET_OPEN) throw secureError("reconnect_failed");
      promote();
    } else
      await mutatePeers(state, () => {
        // It may have been removed meanwhile, or have paired again.
        if (socket.readyState !== SOCKET_OPEN || state.peers.get(routeId) !== peer)
          throw secureError("unknown_secure_session");
        // Nothing is awaited between the check and this point, so the record can't change in
        // between. `replacePeers` keeps the objects of devices it doesn't touch, so changes to
        // others don't fail the check.
        promote(peer.deviceId);
        trackPeerApplicationSocket(state, routeId, socket);
        forgetStrangerLater(state, routeId, socket);
      });
    // Sent outside the queue, so a slow connection doesn't hold up changes to other devices.
    await sendRecords(socket, routeId, ready);
  } catch (error) {
    session.close().catch(() => {});
    throw error;
  }
}

/** Who must be at the other end of the session; undefined when nobody may use it. */
function findSession(
  { options }: GatewayState,
  sessionId: string,
  peer: SecurePeerRecord | undefined,
): LocalBootstrap | undefined {
  const { localBootstrap, serverDeviceId } = options;
  // Comes first, so the local session can't be taken over by a stored record with the same id.
  if (localBootstrap.sessionId === sessionId) return localBootstrap;
  if (!peer || isDesktopIdentity(options, peer.deviceId)) return undefined;
  return {
    sessionId,
    initiatorDeviceId: peer.deviceId,
    responderDeviceId: serverDeviceId,
    expectedPeerFingerprintBase64: peer.fingerprintBase64,
    groupEpoch: peer.groupEpoch,
  };
}
