import { randomBytes } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { WebSocketServer } from "ws";
import { MAX_MESSAGE_BYTES, pack, unpack } from "./wire.js";

const HOST = "127.0.0.1";

export interface RequestServer<Window> {
  readonly port: number;
  /** A new token with which the pages of this window are let in. */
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
  const windows = new Map<string, Window>(); // by subprotocol, that is by token
  const server = new WebSocketServer({
    host: HOST,
    port: 0,
    maxPayload: MAX_MESSAGE_BYTES,
    perMessageDeflate: false,
    verifyClient({ origin, req }: { origin: string | undefined; req: IncomingMessage }) {
      const window = windows.get(req.headers["sec-websocket-protocol"] ?? "");
      return window !== undefined && window.pageOrigin === origin;
    },
  });
  server.on("connection", (socket) => {
    const window = windows.get(socket.protocol);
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
    server.once("listening", done);
    server.once("error", fail);
  });
  return {
    port: (server.address() as AddressInfo).port,
    admit(window) {
      const token = randomBytes(32).toString("base64url");
      windows.set(`vantorel-shell.${token}`, window);
      return token;
    },
    dismiss(token) {
      windows.delete(`vantorel-shell.${token}`);
    },
    close() {
      for (const socket of server.clients) socket.terminate();
      server.close();
    },
  };
}
