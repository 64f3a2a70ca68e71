import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { spareFileHandles } from "@vantorel/files";
import { WebSocketServer } from "ws";
import { MAX_MESSAGE_BYTES, pack, unpack } from "./wire.js";

const HOST = "127.0.0.1";
/** A page that is loaded again may connect a few milliseconds before its last connection has gone. */
const PREDECESSOR_MS = 1_000;

export interface RequestServer<Window> {
  readonly port: number;
  /** A new token with which the pages of this window are let in, one connection at a time. */
  admit(window: Window): string;
  dismiss(token: string): void;
  close(): void;
}

/**
 * Listens on a free loopback port for the requests of windows. A connection is let in only with the token of
 * a window and from the origin whose pages that window shows. A failure of `answer` reaches the page as text.
 */
export async function openRequestServer<Window extends { readonly pageOrigin: string }>(
  answer: (window: Window, channel: string, args: unknown[]) => Promise<unknown>,
): Promise<RequestServer<Window>> {
  const doors = new Map<string, { readonly window: Window; visitor: Socket | null }>(); // by subprotocol, that is by token

  async function mayEnter(
    origin: string | undefined,
    { headers, socket }: IncomingMessage,
  ): Promise<boolean> {
    const door = doors.get(headers["sec-websocket-protocol"] ?? "");
    if (!door || door.window.pageOrigin !== origin) return false;
    const { visitor } = door;
    if (visitor) {
      const gone = new Promise((done) => visitor.once("close", done)); // also when it breaks off with an error
      await Promise.race([gone, wait(PREDECESSOR_MS, undefined, { ref: false })]);
    }
    if (door.visitor || socket.destroyed) return false;
    door.visitor = socket;
    socket.once("close", () => {
      door.visitor = null;
    });
    return true;
  }

  const httpServer = createServer((_request, response) => response.writeHead(426).end());
  spareFileHandles(httpServer);
  const server = new WebSocketServer({
    server: httpServer,
    maxPayload: MAX_MESSAGE_BYTES,
    perMessageDeflate: false,
    verifyClient(
      { origin, req }: { origin: string | undefined; req: IncomingMessage },
      decide: (isWelcome: boolean) => void,
    ) {
      void mayEnter(origin, req).then(decide);
    },
  });
  server.on("connection", (socket) => {
    const window = doors.get(socket.protocol)?.window;
    socket.on("error", () => {}); // an oversized frame must not end the process
    socket.on("message", async (data: Buffer) => {
      let request: [id: number, channel: string, args: unknown[]];
      try {
        request = unpack(data) as typeof request;
        if (!window || !Array.isArray(request) || !Array.isArray(request[2])) throw new Error("No request.");
      } catch {
        socket.close(1008);
        return;
      }
      const [id, channel, args] = request;
      const reply = await answer(window, channel, args)
        .then((value) => pack(value === undefined ? [id, true] : [id, true, value]))
        .catch((error: unknown) => pack([id, false, error instanceof Error ? error.message : String(error)]));
      socket.send(reply, () => {}); // the window may have closed meanwhile
    });
  });
  await new Promise<void>((done, fail) => {
    // It stays: a later connection that can't be accepted must not end the process. The window tries again.
    server.on("error", fail);
    httpServer.listen(0, HOST, done);
  });
  return {
    port: (httpServer.address() as AddressInfo).port,
    admit(window) {
      const token = randomBytes(32).toString("base64url");
      doors.set(`vantorel-shell.${token}`, { window, visitor: null });
      return token;
    },
    dismiss(token) {
      doors.delete(`vantorel-shell.${token}`);
    },
    close() {
      for (const socket of server.clients) socket.terminate();
      httpServer.close();
    },
  };
}
