import { MAX_MESSAGE_BYTES, pack, unpack } from "../wire.js";

/** What the shell hands to the bridge script. It must never become reachable from the page. */
export interface ShellAccess {
  readonly port: number;
  readonly token: string;
  /** As `process.platform` names it. */
  readonly platform: string;
}

declare global {
  /** Only inside the bridge script: the shell runs its text in a function with this parameter. */
  const __shell: ShellAccess;
}

/**
 * The one door of a window to the main process, on which the bridge script builds.
 *
 * The bridge script is bundled to one self-contained text (no imports, no exports needed) and given to
 * `createChromiumShell` as `bridgeScript`. In every application window the shell runs it before any script of
 * the page, in the main frame only, once per page load:
 *
 *     import { openScope } from "@vantorel/shell/window/windowScope";
 *     const { publish, request, requestSync } = openScope(__shell);
 *     const deviceName = requestSync("example:device-name");   // blocks, so only for what must be there at once
 *     publish("exampleClipboard", { readText: () => request("example:read-text") });
 *
 * The script shares its global scope with the page, so everything it wants to keep to itself stays in local
 * variables. The content policy of the page must allow `connect-src ws://127.0.0.1:*`.
 */
export function openScope({ port, token }: ShellAccess) {
  const address = `ws://127.0.0.1:${port}`;
  const protocol = `vantorel-shell.${token}`;
  // Everything that touches the socket is held on to now: page scripts may replace it later, and would get hold of the
  // socket and its token. For the same reason the protocol goes as a text, not as a list, whose iterator isn't ours.
  const Socket = WebSocket;
  const Sync = XMLHttpRequest;
  const listen = own(EventTarget.prototype.addEventListener as Listen);
  const send = own(Socket.prototype.send);
  const setBinaryType = own(accessor(Socket.prototype, "binaryType").set!);
  const dataOf = own(accessor(MessageEvent.prototype, "data").get!);

  let socket: WebSocket | null = null;
  let connecting: Promise<void> | null = null;
  let waiting = noCalls();
  let last = 0;

  /** Tries again, since nothing has been sent yet: the part of the browser that connects may be starting anew. */
  async function connect(): Promise<void> {
    for (let triesLeft = CONNECTION_TRIES; !socket && triesLeft > 0; triesLeft--) await openSocket();
    connecting = null;
  }

  /** Settles when the socket has opened or failed, and never with it: a `then` that a page adds to all objects would get it. */
  function openSocket(): Promise<void> {
    const next = new Socket(address, protocol);
    setBinaryType(next, "arraybuffer");
    listen(next, "message", (event) => {
      const [id, ok, value] = unpack(new Uint8Array(dataOf(event))) as [number, boolean, unknown];
      const call = waiting[id];
      delete waiting[id];
      if (ok) call?.done(value);
      else call?.fail(new Error(String(value)));
    });
    return new Promise((done) => {
      listen(next, "open", () => {
        socket = next;
        done();
      });
      listen(next, "close", () => {
        const lost = waiting;
        socket = null;
        waiting = noCalls();
        for (const id in lost) lost[id]!.fail(new Error(DISCONNECTED));
        done();
      });
    });
  }
  connecting = connect();

  return {
    /** Puts a frozen object on the page's global scope under this name. */
    publish(name: string, members: object): void {
      Object.defineProperty(globalThis, name, { value: Object.freeze(members), enumerable: true });
    },
    /**
     * Asks the handler of this channel. Arguments and answer are JSON values in which `Uint8Array` may stand
     * anywhere; `undefined` in a list arrives as null. Fails with the message of the handler's error, and when the
     * connection breaks before the answer; the next request connects again.
     */
    async request(channel: string, ...args: unknown[]): Promise<unknown> {
      const id = ++last;
      const message = pack([id, channel, args]);
      if (message.length > MAX_MESSAGE_BYTES) throw new Error("The request is too large.");
      if (!socket) {
        connecting ??= connect();
        await connecting;
      }
      return new Promise((done, fail) => {
        if (!socket) return fail(new Error(DISCONNECTED));
        waiting[id] = { done, fail };
        send(socket, message);
      });
    },
    /** Asks a synchronous channel; the page stands still until the answer is there. */
    requestSync(channel: string): unknown {
      const request = new Sync();
      request.open("POST", `/.sync/${channel}`, false);
      request.send("");
      return JSON.parse(request.responseText);
    },
  };
}

const CONNECTION_TRIES = 3;
const DISCONNECTED = "The connection to the application has broken.";

type Listen = (this: WebSocket, type: string, listener: (event: MessageEvent) => void) => void;

/** The method as a function that looks nothing up when it is called. */
const own = <This, Args extends unknown[], Result>(method: (this: This, ...args: Args) => Result) =>
  Function.prototype.call.bind(method) as unknown as (self: This, ...args: Args) => Result;

const accessor = (prototype: object, name: string) => Object.getOwnPropertyDescriptor(prototype, name)!;

type Calls = Record<number, { done: (value: unknown) => void; fail: (error: Error) => void }>;

/** Without a prototype, on which a page could lie in wait. */
const noCalls = (): Calls => Object.create(null);
