import { startDetachedTimer } from "../hosting/detachedTimer.js";
import { type HandshakePayloads, requireHandshakeFrame } from "../hosting/handshakeFrame.js";
import type { SecureWireEnvelope } from "../wire/wireEnvelope.js";
import type { ListenerRoute, ListenerState } from "./state.js";

/** Waits for whoever comes; from then on the handshake has its time. */
export async function nextCaller(state: ListenerState, route: ListenerRoute): Promise<SecureWireEnvelope> {
  const first = await route.inbox.next();
  route.socket.isBusy = true;
  startHandshakeTimer(state, route);
  return first;
}

/** Hangs up when the handshake hasn't ended in time. */
export function startHandshakeTimer({ limits }: ListenerState, route: ListenerRoute): void {
  route.timer ??= startDetachedTimer(() => route.socket.close(), limits.handshakeTimeoutMs);
}

/** The next frame of the handshake that runs on the route. */
export async function nextFrame<Kind extends keyof HandshakePayloads>(
  { limits }: ListenerState,
  { inbox }: ListenerRoute,
  kind: Kind,
  routeId: string,
): Promise<HandshakePayloads[Kind]> {
  const envelope = await inbox.next(limits.handshakeTimeoutMs);
  return requireHandshakeFrame(envelope, kind, routeId, "invalid_secure_listener_handshake");
}
