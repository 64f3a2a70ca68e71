import type { Server } from "node:http";
import type { Duplex } from "node:stream";

/** More than may wait to be let in at once: nobody is the oldest before he could ask for something. */
const MAX_IDLE_CONNECTIONS = 1024;

/**
 * Each connection takes a file handle, and without any left nothing can be stored. So whoever may connect to the server,
 * there are never too many connections on which nobody asks for anything: the oldest ends.
 */
export function spareFileHandles(server: Server): void {
  const idle = new Set<Duplex>();
  const add = (socket: Duplex) => {
    if (socket.destroyed) return;
    idle.add(socket);
    if (idle.size <= MAX_IDLE_CONNECTIONS) return;
    const [oldest] = idle;
    idle.delete(oldest!); // its end is only told later
    oldest!.destroy();
  };
  server.on("connection", (socket: Duplex) => {
    socket.once("close", () => idle.delete(socket));
    add(socket);
  });
  server.on("request", ({ socket }, response) => {
    idle.delete(socket);
    response.once("close", () => add(socket));
  });
  server.on("upgrade", (_request, socket) => idle.delete(socket));
}
