import {
  assertSandboxRelayEndpointAllowed,
  type CloudListenerRules,
  createSandboxRelayFetch,
  limitRemovalFetch,
  type RemovalFetch,
  registerCloudListenerRemovalCapability,
  type SecurePeerRecord,
  secureError,
  startDetachedTimer,
} from "@vantorel/protocol/v2";
import { CloudListenerSocket } from "./cloudListenerSocket.js";
import { removePeers } from "./peerStore.js";
import { type GatewayState, requireOpenGateway } from "./state.js";

const CLOUD_RETRY_DELAY_MS = 1000;
/** The cloud relay closes with it when the other end has gone, who may be back in no time. */
const CLOUD_RELAY_ROOM_RESET_CODE = 4001;
const CLOUD_RELAY_HEARTBEAT_INTERVAL_MS = 3000;
const CLOUD_RELAY_HEARTBEAT_TIMEOUT_MS = 2000;

/** A computer may start long before its network. */
const FIRST_REGISTRATION_PAUSE_MS = 30_000;
const LONGEST_REGISTRATION_PAUSE_MS = 10 * 60_000;
const UNREACHABLE = "cloud_relay_unreachable";

/** How the gateway's listeners behave; `opened` gets each socket as soon as somebody may speak on it. */
export const createCloudListenerRules = (
  state: GatewayState,
  opened: (key: string, socket: CloudListenerSocket) => void,
): CloudListenerRules<CloudListenerSocket> => ({
  heartbeat: {
    intervalMs: state.options.cloudHeartbeatIntervalMs ?? CLOUD_RELAY_HEARTBEAT_INTERVAL_MS,
    timeoutMs: state.options.cloudHeartbeatTimeoutMs ?? CLOUD_RELAY_HEARTBEAT_TIMEOUT_MS,
  },
  dial(admission) {
    requireOpenGateway(state);
    const { cloudRelayUrl, environment } = state.options;
    assertSandboxRelayEndpointAllowed(environment, cloudRelayUrl);
    return new CloudListenerSocket(cloudRelayUrl, admission);
  },
  isWanted: (key) => shouldKeepCloudRoute(state, key),
  opened,
  closed(key, socket, { code, reason }) {
    const peer = state.peers.get(key);
    if (peer && (socket.refusedWith === 410 || (code === 4002 && reason === "Device removed"))) {
      void forgetDepartedPhone(state, peer);
      return "secure_listener_removal_committed";
    }
    if (socket.refusedWith !== undefined) return "secure_cloud_listener_rejected";
    return selectCloudReconnectDelay(state.promotedSockets.has(socket), code);
  },
});

/** Whether a phone may still come by this session or invitation. */
export function shouldKeepCloudRoute(
  { closed, peers, sessionsBeingPaired, invitations }: GatewayState,
  key: string,
): boolean {
  if (closed) return false;
  const invitation = invitations.get(key);
  if (!invitation) return peers.has(key) || sessionsBeingPaired.has(key);
  return invitation.budget.remaining > 0 && invitation.expiresAt > Date.now();
}

export const selectCloudReconnectDelay = (wasPromoted: boolean, closeCode?: number): number =>
  wasPromoted || closeCode === CLOUD_RELAY_ROOM_RESET_CODE ? 0 : CLOUD_RETRY_DELAY_MS;

/** The phone has ended its pairing at the cloud relay, for good and perhaps long ago. */
async function forgetDepartedPhone(
  state: GatewayState,
  { deviceId, session }: SecurePeerRecord,
): Promise<void> {
  const steps = [
    () => removePeers(state, (peer) => peer.session === session),
    () => state.options.onListenerRemovalCommitted(deviceId),
  ];
  // Each counts, whatever becomes of the other.
  await Promise.allSettled(steps.map(async (step) => step()));
}

/**
 * Opens the listener by which a paired phone comes back through the cloud. The phone may take it away: that is
 * registered first, since nothing else would tell this desktop of it.
 */
export async function connectDurableCloudPeer(state: GatewayState, record: SecurePeerRecord): Promise<void> {
  const { registeredListenerRemovalSessions: registered, options, listeners } = state;
  const { session, access, peer, listenerRemovalSecret: secret } = record;
  const { cloudRelayUrl: relayUrl, environment } = options;
  const admission = { session, access, peer };
  if (secret && relayUrl.startsWith("wss:") && !registered.has(session)) {
    const fetch = createSandboxRelayFetch(environment, limitRemovalFetch(fetchOrUnreachable));
    await registerCloudListenerRemovalCapability({ relayUrl, admission, secret, fetch });
    if (!shouldKeepCloudRoute(state, session)) throw secureError("secure_cloud_listener_superseded");
    registered.add(session);
  }
  await listeners.open(session, admission);
}

const fetchOrUnreachable: RemovalFetch = async (url, request) => {
  try {
    return await fetch(url, request);
  } catch (cause) {
    throw secureError(UNREACHABLE, { cause });
  }
};

/** The same in the background: as long as the cloud relay gives no answer at all, it is asked again, ever less often. */
export function keepPeerReachable(
  state: GatewayState,
  peer: SecurePeerRecord,
  pauseMs = FIRST_REGISTRATION_PAUSE_MS,
): void {
  clearTimeout(state.registrationTimers.get(peer.session));
  connectDurableCloudPeer(state, peer).catch((error: Error) => {
    if (error.message !== UNREACHABLE || !shouldKeepCloudRoute(state, peer.session)) return;
    const next = Math.min(pauseMs * 2, LONGEST_REGISTRATION_PAUSE_MS);
    state.registrationTimers.set(
      peer.session,
      startDetachedTimer(() => keepPeerReachable(state, peer, next), pauseMs),
    );
  });
}
