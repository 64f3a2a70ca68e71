/*
 * Plays a device for the tests: it opens a WebSocket with a set of tokens, gathers what arrives,
 * and lets a test wait for a number of messages or for the close. Each message is added to the
 * list first and then wakes the waiter, which counts again.
 */
import { once } from "node:events";
import { WebSocket } from "ws";

export const token = (letter: string, length = 43): string => letter.repeat(length);

export interface Tokens {
  session: string;
  access: string;
  peer: string;
}
export const desktop: Tokens = { session: token("s"), access: token("a"), peer: token("d", 22) };
/**
 * Differs from the desktop in its peer token alone, so the two meet in one room.
 */
export const phone: Tokens = { ...desktop, peer: token("p", 22) };

export const protocolsOf = ({ session, access, peer }: Tokens) => [
  "vantorel.v2",
  `session.${session}`,
  `access.${access}`,
  `peer.${peer}`,
];
export const headersOf = ({ session, access, peer }: Tokens) => ({
  "x-vantorel-relay-session": session,
  "x-vantorel-relay-access": access,
  "x-vantorel-relay-peer": peer,
});

/** A device's socket, with all that arrives on it in the order in which it came. */
export class Device {
  readonly frames: string[] = [];
  readonly closed: Promise<{ code: number; reason: string }>;
  readonly socket: WebSocket;
  /**
   * Wakes the latest waiter only, so a device has one pending `received` at a time.
   */
  #arrived: () => void = () => {};

  constructor(url: string, tokens: Tokens) {
    this.socket = new WebSocket(url, protocolsOf(tokens), { perMessageDeflate: false });
    this.socket.on("message", (data: Buffer, isBinary: boolean) => {
      this.frames.push(isBinary ? data.toString() : `text: ${data}`);
      this.#arrived();
    });
    // An "error" event without a listener would throw and end the test run.
    this.socket.on("error", () => {});
    this.closed = new Promise((resolve) => {
      this.socket.on("close", (code, reason) => resolve({ code, reason: reason.toString() }));
    });
  }

  /** Opens a socket; rejects with the HTTP status when the service refuses it. */
  static async open(url: string, tokens: Tokens): Promise<Device> {
    const device = new Device(url, tokens);
    // With this listener ws leaves the refused request to us. The emitted error makes `once` below
    // reject.
    device.socket.on("unexpected-response", (_request, response) => {
      device.socket.emit("error", new Error(String(response.statusCode)));
      response.destroy();
    });
    await once(device.socket, "open");
    return device;
  }

  send(...frames: (string | Buffer)[]): void {
    for (const frame of frames) this.socket.send(Buffer.from(frame));
  }

  /** Resolves to everything that arrived, once it is `count` messages. */
  async received(count: number): Promise<string[]> {
    while (this.frames.length < count) await new Promise<void>((resolve) => (this.#arrived = resolve));
    // The live list, not a copy: it may hold more than `count` and keeps growing.
    return this.frames;
  }
}
