import { secureError } from "../errors.js";
import type { CloudListenerRules } from "../hosting/cloudListeners.js";
import { relayAdmissionProtocols, type SecureRelayAdmission } from "../transport/relayAdmission.js";
import { isOffered } from "./invitations.js";
import { RouteSocket } from "./routeSocket.js";
import { type ListenerInvitation, type ListenerState, report } from "./state.js";
import type { SecureListenerEnrollment } from "./types.js";

/** A computer that is on the line may be busy with a large merge, so the relay's answer has more time than it needs. */
const HEARTBEAT = { intervalMs: 3000, timeoutMs: 10_000 };

/** A socket carries one visit; the next visitor finds a new one. */
const NEXT_SOCKET_MS = 250;
/** Without a network there is no hurry, and the cloud relay turns away who knocks too often. */
const LONGEST_PAUSE_MS = 8000;

/** Who may come by a key: somebody new, or the computer of that session. */
export function findEntrance(
  state: ListenerState,
  key: string,
): ListenerInvitation | SecureListenerEnrollment | undefined {
  if (state.isClosed || state.isRetired) return undefined;
  const { link, digits, enrolled } = state;
  const invitation = [link, digits].find((one) => one?.invitationId === key);
  return invitation && isOffered(state, invitation) ? invitation : enrolled.get(key);
}

/** How the sockets at the cloud relay behave; `opened` gets each as soon as somebody may speak on it. */
export function createCloudRules(
  state: ListenerState,
  opened: (key: string, socket: RouteSocket) => void,
): CloudListenerRules<RouteSocket> {
  const { createRawSocket, relayUrl } = state.options;
  const pauses = new Map<string, number>();
  return {
    heartbeat: HEARTBEAT,
    openTimeoutMs: state.limits.handshakeTimeoutMs,
    dial(admission) {
      try {
        return new RouteSocket(createRawSocket(relayUrl, relayAdmissionProtocols(admission)));
      } catch (error) {
        report(state, "secure_listener_open_failed", error);
        throw error;
      }
    },
    isWanted: (key) => findEntrance(state, key) !== undefined,
    opened,
    closed(key, { hasHeard }) {
      const longer = Math.min((pauses.get(key) ?? NEXT_SOCKET_MS / 2) * 2, LONGEST_PAUSE_MS);
      const pause = hasHeard ? NEXT_SOCKET_MS : longer;
      pauses.set(key, pause);
      return pause;
    },
  };
}

/** Waits at the cloud relay from now on; fails with "secure_listener_open_failed" while that can't be reached. */
export async function openCloudRoute(
  { cloud }: ListenerState,
  key: string,
  admission: SecureRelayAdmission,
): Promise<void> {
  try {
    await cloud.open(key, admission);
  } catch (cause) {
    // What the socket's maker throws is for the caller to understand.
    if (!(cause instanceof Error) || !cause.message.startsWith("secure_cloud_listener_")) throw cause;
    throw secureError("secure_listener_open_failed", { cause });
  }
}
