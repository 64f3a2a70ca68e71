import type { Server } from "node:http";
import type { Socket } from "node:net";
import type { WebSocketServer } from "ws";

/** For answers that are being sent when the relay closes; the application quits meanwhile. */
const REQUEST_GRACE_MS = 2000;

/** Runs every step, also after one that failed, and then throws the first failure. */
export async function runAllSteps(steps: readonly (() => unknown)[]): Promise<void> {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}

export const closeWebSocketServer = (server: WebSocketServer): Promise<void> =>
  new Promise((resolve, reject) => server.close((error) => (error ? reject(error) : resolve())));

/**
 * Prepares a server for being closed: connections that wait for nothing are dropped at once, those with an
 * answer under way after a short grace. Without that, a browser's idle connection would hold up the quit.
 */
export function trackConnections(server: Server): () => Promise<void> {
  const open = new Set<Socket>();
  const busy = new Set<Socket>();
  server.on("connection", (socket: Socket) => {
    open.add(socket);
    socket.once("close", () => open.delete(socket));
  });
  server.on("request", ({ socket }, response) => {
    busy.add(socket);
    response.once("close", () => busy.delete(socket));
  });

  return async function closeServer() {
    if (!server.listening) return;
    const closed = new Promise<void>((resolve, reject) =>
      server.close((error) => (error ? reject(error) : resolve())),
    );
    for (const socket of open) if (!busy.has(socket)) socket.destroy();
    const grace = setTimeout(() => {
      for (const socket of open) socket.destroy();
    }, REQUEST_GRACE_MS);
    await closed.finally(() => clearTimeout(grace));
  };
}
