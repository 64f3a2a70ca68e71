import { secureError } from "../errors.js";
import type { SecureProfileControl } from "../records/controls.js";
import {
  assertSecureReconnectProfile,
  createReconnectProfile,
  type SecureReconnectProfile,
} from "../transport/reconnectProfile.js";
import { createRelaySecret } from "../transport/relayAdmission.js";
import { RAW_SOCKET_OPEN } from "../wire/rawSocket.js";
import { openCloudRoute } from "./cloudRoutes.js";
import { isOver } from "./invitations.js";
import type { ListenerInvitation, ListenerRoute, ListenerState } from "./state.js";

/** This desktop's half of a new pairing, and what tells the computer its own. */
interface Pairing {
  readonly profile: SecureReconnectProfile;
  readonly greeting: SecureProfileControl;
}

/**
 * Enrols a computer that has proved itself, or changes nothing. One at a time, since a computer tries several routes at
 * once and needs one: the next gets its turn when the first fails.
 */
export function commitPairing(
  state: ListenerState,
  route: ListenerRoute,
  invitation: ListenerInvitation,
  deviceId: string,
  fingerprintBase64: string,
): Promise<Pairing> {
  // Storing has its own time.
  clearTimeout(route.timer);
  return state.commits.run(async () => {
    // The user's yes holds, however long they took.
    const hasExpired = !invitation.isManual && invitation.expiresAt <= Date.now();
    if (isOver(state) || hasExpired || !isConnected(route))
      throw secureError("secure_listener_invitation_consumed");
    const pairing = createPairing(state, deviceId, fingerprintBase64);
    await enroll(state, route, pairing.profile);
    state.budget.isConsumed = true;
    for (const { socket, entrance } of [...state.routes])
      if ("invitationId" in entrance && socket !== route.socket) socket.close();
    return pairing;
  });
}

const isConnected = ({ socket }: ListenerRoute): boolean => socket.readyState === RAW_SOCKET_OPEN;

function createPairing(state: ListenerState, deviceId: string, fingerprintBase64: string): Pairing {
  const { options, enrolled, fingerprintBase64: ownFingerprint } = state;
  const { roomCode, localDeviceId, relayUrl, randomBytes } = options;
  const session = createRelaySecret(randomBytes);
  const access = createRelaySecret(randomBytes);
  if (session === access || enrolled.has(session)) throw secureError("secure_listener_session_collision");
  const own = { deviceId: localDeviceId, fingerprintBase64: ownFingerprint };
  const other = { deviceId, fingerprintBase64 };
  const place = { roomCode, relayUrl, session, access };
  const profile = createReconnectProfile(own, other, place);
  assertSecureReconnectProfile(profile);
  const theirs = createReconnectProfile(other, own, place);
  return { profile, greeting: { type: "secure.profile", profile: theirs } };
}

/**
 * What may take long comes before the computer is stored: the socket by which it comes back through the cloud. In the
 * local network nobody waits for that.
 */
async function enroll(
  state: ListenerState,
  route: ListenerRoute,
  profile: SecureReconnectProfile,
): Promise<void> {
  const { options, enrolled, cloud } = state;
  const { sessionId, relayAdmission } = profile;
  const enrollment = Object.freeze({ version: 1, profile, createdAt: Date.now() } as const);
  enrolled.set(sessionId, enrollment);
  let isStored = false;
  try {
    const opening = openCloudRoute(state, sessionId, relayAdmission);
    if (route.transport === "cloud") await opening;
    else opening.catch(() => {});
    await options.persistPeer(enrollment);
    isStored = true;
    if (state.isClosed || !isConnected(route)) throw secureError("secure_listener_closed");
  } catch (error) {
    enrolled.delete(sessionId);
    cloud.remove(sessionId, 1000, "Secure listener stopped");
    if (isStored) await options.forgetPeer?.(sessionId).catch(() => {});
    throw error;
  }
}
