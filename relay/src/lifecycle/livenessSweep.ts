import { SOCKET_OPEN } from "../model/applicationSocket.js";
import type { RelayState } from "../relayState.js";

/**
 * Drops the clients that have been silent for too long and asks the others for a sign of life. Secure sockets
 * answer by themselves: whether their client is there is the gateway's business.
 */
export function sweepSilentClients({ rooms, options }: RelayState): void {
  const cutoff = options.now() - options.peerTimeoutMs;
  for (const room of rooms.values())
    for (const { socket, lastSeenAt } of room.clients.values()) {
      if (socket.readyState !== SOCKET_OPEN) continue;
      if (lastSeenAt < cutoff) socket.terminate();
      else socket.ping();
    }
}
