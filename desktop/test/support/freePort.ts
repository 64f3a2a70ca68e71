import { createServer, type Server } from "node:net";

const listen = (port: number) =>
  new Promise<Server | null>((resolve) => {
    const server = createServer().listen(port, "127.0.0.1", () => resolve(server));
    server.once("error", () => resolve(null));
  });

/** A port for an application; the one 10,000 above, on which its own cloud relay listens, is free as well. */
export async function freePort(): Promise<number> {
  for (;;) {
    // Below those that the system gives to whoever asks for any.
    const port = 10_000 + Math.floor(Math.random() * 10_000);
    const servers = [await listen(port), await listen(port + 10_000)];
    for (const server of servers) server?.close();
    if (servers.every(Boolean)) return port;
  }
}
