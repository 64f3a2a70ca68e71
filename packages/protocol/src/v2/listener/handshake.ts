import { secureError } from "../errors.js";
import { startDetachedTimer } from "../hosting/cloudHeartbeat.js";
import type { PairingEnvelope, ReconnectEnvelope, SecureWireEnvelope } from "../wire/wireEnvelope.js";
import type { ListenerRoute, ListenerState } from "./state.js";

interface HandshakePayloads {
  pairing: PairingEnvelope["payload"];
  reconnect: ReconnectEnvelope["payload"];
}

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

/** The next frame, which must belong to this handshake: a wrong one is not skipped. */
export async function nextFrame<Kind extends keyof HandshakePayloads>(
  { limits }: ListenerState,
  { inbox }: ListenerRoute,
  kind: Kind,
  routeId: string,
): Promise<HandshakePayloads[Kind]> {
  return payloadOf(await inbox.next(limits.handshakeTimeoutMs), kind, routeId);
}

export function payloadOf<Kind extends keyof HandshakePayloads>(
  envelope: SecureWireEnvelope,
  kind: Kind,
  routeId: string,
): HandshakePayloads[Kind] {
  if (envelope.kind !== kind || envelope.routeId !== routeId)
    throw secureError("invalid_secure_listener_handshake");
  return envelope.payload as HandshakePayloads[Kind];
}
