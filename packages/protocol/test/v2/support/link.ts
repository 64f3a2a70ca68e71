import type { WebSocket } from "ws";

/** A socket as the tests see it: whole messages, in order. */
export interface Link {
  send(message: Uint8Array): void;
  receive(): Promise<Uint8Array>;
}

/** Messages that wait for a reader, or a reader that waits for them. */
function createInbox() {
  const messages: Uint8Array[] = [];
  const readers: ((message: Uint8Array) => void)[] = [];
  return {
    put(message: Uint8Array) {
      const reader = readers.shift();
      if (reader) reader(message);
      else messages.push(message);
    },
    take(): Promise<Uint8Array> {
      const message = messages.shift();
      return message ? Promise.resolve(message) : new Promise((resolve) => readers.push(resolve));
    },
  };
}

/** Two connected ends; `change` sees each message on its way and may return another one. */
export function createLinkPair(change = (message: Uint8Array) => message): [Link, Link] {
  const inboxes = [createInbox(), createInbox()] as const;
  const end = (own: 0 | 1): Link => ({
    send: (message) => inboxes[own === 0 ? 1 : 0].put(change(message)),
    receive: () => inboxes[own].take(),
  });
  return [end(0), end(1)];
}

export function linkOver(socket: WebSocket): Link {
  const inbox = createInbox();
  socket.on("error", () => {});
  socket.on("message", (data: Buffer) => inbox.put(data));
  return { send: (message) => socket.send(message), receive: () => inbox.take() };
}
