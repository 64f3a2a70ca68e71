import { randomBytes } from "node:crypto";
import {
  createReconnectProfile,
  createRelaySecret,
  runHandshakeStage,
  type SecureJsonSession,
  type SecurePeerRecord,
  type SecureReconnectProfile,
  secureError,
  secureRelayPeerFromFingerprint,
} from "@vantorel/protocol/v2";
import { SOCKET_OPEN } from "../model/applicationSocket.js";
import { connectDurableCloudPeer, keepPeerReachable } from "./cloudListeners.js";
import {
  forgetPeerListener,
  promoteApplicationSocket,
  retirePeerTransport,
  trackPeerApplicationSocket,
} from "./connections.js";
import type { GatewayHandshake } from "./handshake.js";
import { removeInvitations } from "./invitations.js";
import { mutatePeers, replacePeers } from "./peerStore.js";
import { beginGatewayShutdown } from "./shutdown.js";
import type { GatewayState, PendingInvitation } from "./state.js";
import { forgetStrangerLater } from "./strangers.js";
import { sendRecords } from "./virtualSocket.js";

/** A phone that may be enrolled: it knew the secret, and the user has said yes where they are asked. */
export interface ProvenPairing {
  readonly handshake: GatewayHandshake;
  readonly invitation: PendingInvitation;
  readonly session: SecureJsonSession;
  readonly deviceId: string;
  readonly fingerprintBase64: string;
}

/**
 * Enrols the phone and gives it its profile, or changes nothing. What may take long comes first: the phone's own
 * listener at the cloud relay. One pairing at a time, since a phone tries two routes at once and needs one.
 */
export function commitPairing(state: GatewayState, pairing: ProvenPairing): Promise<void> {
  const { invitation } = pairing;
  return state.pairingCommits.run(async () => {
    // The user's yes holds, however long they took.
    if (!invitation.isManual && invitation.expiresAt <= Date.now())
      throw secureError("pairing_invitation_consumed");
    requireWantedPairing(state, pairing);
    const { record, profile } = createEnrollment(state, pairing);
    const { session } = record;
    const profileRecords = await runHandshakeStage("pairing_profile_seal_failed", () =>
      pairing.session.sealControl({ type: "secure.profile", profile }),
    );
    state.sessionsBeingPaired.add(session);
    try {
      await runHandshakeStage("pairing_durable_listener_failed", () =>
        connectDurableCloudPeer(state, record),
      );
      await mutatePeers(state, () => enroll(state, pairing, record, profileRecords));
    } catch (error) {
      forgetPeerListener(state, session);
      state.listeners.remove(session, 1011, "Pairing commit rolled back");
      throw error;
    } finally {
      state.sessionsBeingPaired.delete(session);
    }
    invitation.budget.isConsumed = true;
    const { roomCode } = invitation;
    removeInvitations(state, (other) => other.roomCode === roomCode, 1000, "Invitation consumed");
  });
}

function requireWantedPairing({ closed }: GatewayState, { handshake, invitation }: ProvenPairing): void {
  const { isConsumed, isCancelled } = invitation.budget;
  if (closed || isConsumed || isCancelled || handshake.socket.readyState !== SOCKET_OPEN)
    throw secureError("pairing_invitation_consumed");
}

/** What either side keeps of the other. */
function createEnrollment(
  { options }: GatewayState,
  { invitation, deviceId, fingerprintBase64 }: ProvenPairing,
): { record: SecurePeerRecord; profile: SecureReconnectProfile } {
  const { serverDeviceId, serverFingerprintBase64, cloudRelayUrl, lanUrls } = options;
  const session = createRelaySecret(randomBytes);
  const access = createRelaySecret(randomBytes);
  const listenerRemovalSecret = createRelaySecret(randomBytes);
  return {
    record: Object.freeze({
      deviceId,
      fingerprintBase64,
      groupEpoch: 0,
      session,
      access,
      peer: secureRelayPeerFromFingerprint(serverFingerprintBase64),
      listenerRemovalSecret,
      lanUrls: Object.freeze([...lanUrls]),
      createdAt: Date.now(),
    }),
    profile: {
      ...createReconnectProfile(
        { deviceId, fingerprintBase64 },
        { deviceId: serverDeviceId, fingerprintBase64: serverFingerprintBase64 },
        { roomCode: invitation.roomCode, relayUrl: cloudRelayUrl, session, access },
        lanUrls,
      ),
      listenerRemovalSecret,
    },
  };
}

async function enroll(
  state: GatewayState,
  pairing: ProvenPairing,
  record: SecurePeerRecord,
  profileRecords: readonly Uint8Array[],
): Promise<void> {
  requireWantedPairing(state, pairing);
  // The phone has paired before.
  const superseded = [...state.peers.values()].filter(
    ({ fingerprintBase64 }) => fingerprintBase64 === record.fingerprintBase64,
  );
  await runHandshakeStage("pairing_peer_persist_failed", () => replacePeers(state, superseded, [record]));
  try {
    await deliverProfile(state, pairing, record, profileRecords);
  } catch (error) {
    await rollBack(state, record, superseded, error);
    throw error;
  }
  for (const { session } of superseded) retirePeerTransport(state, session, "Device re-enrolled");
}

/** The last record goes out when the relay listens: the phone answers it with its first message. */
async function deliverProfile(
  state: GatewayState,
  { handshake, invitation, session, deviceId }: ProvenPairing,
  record: SecurePeerRecord,
  profileRecords: readonly Uint8Array[],
): Promise<void> {
  const { socket, request, inbox } = handshake;
  const { invitationId: routeId, helloCode, roomCode } = invitation;
  await sendRecords(socket, routeId, profileRecords.slice(0, -1));
  if (state.closed || invitation.budget.isCancelled || socket.readyState !== SOCKET_OPEN)
    throw secureError("pairing_profile_delivery_failed");
  inbox.dispose();
  promoteApplicationSocket(state, socket, request, routeId, session, {
    secureDeviceId: deviceId,
    securePairingHelloCode: helloCode,
    securePairingDurableRoomCode: roomCode,
  });
  trackPeerApplicationSocket(state, record.session, socket, false);
  forgetStrangerLater(state, record.session, socket);
  await sendRecords(socket, routeId, profileRecords.slice(-1));
}

/** Takes the phone out again. What the file says then must also be what the gateway goes by. */
async function rollBack(
  state: GatewayState,
  record: SecurePeerRecord,
  superseded: readonly SecurePeerRecord[],
  failure: unknown,
): Promise<void> {
  try {
    await replacePeers(state, [record], superseded);
  } catch (error) {
    beginGatewayShutdown(state, 1011, "Secure peer store unavailable");
    throw new AggregateError([failure, error], "pairing_peer_rollback_failed");
  }
  // A listener that broke off meanwhile was nobody's, and has not come back by itself.
  for (const peer of superseded) keepPeerReachable(state, peer);
}
