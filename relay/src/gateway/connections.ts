import { type SecureJsonSession, startDetachedTimer } from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import { SOCKET_OPEN } from "../model/applicationSocket.js";
import type { ApplicationRequest } from "../model/secureGateway.js";
import type { GatewayState } from "./state.js";
import { VirtualSecureWebSocket } from "./virtualSocket.js";

/** What the handshake has proved of the other end; nothing for the desktop's own windows. */
type ProvenDevice = Pick<
  VirtualSecureWebSocket,
  "secureDeviceId" | "securePairingHelloCode" | "securePairingDurableRoomCode"
>;

/** Hands an authenticated socket to the relay, which owns the connection from then on. */
export function promoteApplicationSocket(
  { promotedSockets, options }: GatewayState,
  raw: WebSocket,
  request: ApplicationRequest,
  routeId: string,
  session: SecureJsonSession,
  device: ProvenDevice = {},
): VirtualSecureWebSocket {
  promotedSockets.add(raw);
  const socket = Object.assign(new VirtualSecureWebSocket(raw, routeId, session), device);
  options.onApplicationConnection(socket, request);
  return socket;
}

/** Remembers a connection of a paired device, which must end with the pairing. */
export function trackPeerApplicationSocket(
  state: GatewayState,
  session: string,
  raw: WebSocket,
  refreshesListener = true,
): void {
  const { activePeerSockets } = state;
  const sockets = activePeerSockets.get(session) ?? new Set();
  activePeerSockets.set(session, sockets);
  sockets.add(raw);
  raw.once("close", () => {
    sockets.delete(raw);
    if (sockets.size > 0) return;
    activePeerSockets.delete(session);
    if (refreshesListener) refreshIdleCloudListener(state, session, raw);
  });
}

/**
 * The phone will be back, perhaps through the cloud relay: there it must find a listener that nobody has begun to
 * talk to.
 */
function refreshIdleCloudListener(
  { listeners, promotedSockets }: GatewayState,
  session: string,
  closed: WebSocket,
): void {
  const idle = listeners.socketOf(session);
  if (idle?.readyState === SOCKET_OPEN && idle !== closed && !promotedSockets.has(idle))
    listeners.replace(session);
}

/**
 * Ends all connections of a session that is no longer stored. A phone takes 4002 for the end of its pairing, so
 * nothing else may close it with that.
 */
export function retirePeerTransport(
  state: GatewayState,
  session: string,
  reason: "Device removed" | "Device re-enrolled",
  graceMs = 0,
): void {
  const { listeners, promotedSockets, activePeerSockets } = state;
  forgetPeerListener(state, session);
  listeners.remove(session, 4002, reason, (socket) => promotedSockets.has(socket));
  const closeAll = () => {
    for (const socket of activePeerSockets.get(session) ?? []) socket.close(4002, reason);
  };
  if (graceMs > 0) startDetachedTimer(closeAll, graceMs);
  else closeAll();
}

/** Drops what is known and planned of a session's registration at the cloud relay. */
export function forgetPeerListener(
  { registeredListenerRemovalSessions, registrationTimers }: GatewayState,
  session: string,
): void {
  registeredListenerRemovalSessions.delete(session);
  clearTimeout(registrationTimers.get(session));
  registrationTimers.delete(session);
}
