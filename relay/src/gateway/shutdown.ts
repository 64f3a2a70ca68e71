import type { GatewayState } from "./state.js";

/** Ends everything but the sockets that the relay's own server has accepted and ends itself. For good. */
export function beginGatewayShutdown(state: GatewayState, code: number, reason: string): void {
  if (state.closed) return;
  state.closed = true;
  for (const { budget } of state.invitations.values()) budget.isCancelled = true;
  state.invitations.clear();
  clearTimeout(state.expiryTimer);
  for (const timer of state.registrationTimers.values()) clearTimeout(timer);
  state.registrationTimers.clear();
  state.listeners.removeAll(code, reason);
  for (const sockets of state.activePeerSockets.values())
    for (const socket of sockets) socket.close(code, reason);
}
