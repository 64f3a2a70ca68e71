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
  const waiting = new Map<number, { done: (value: unknown) => void; fail: (error: Error) => void }>();
  const socket = new WebSocket(`ws://127.0.0.1:${port}`, [`vantorel-shell.${token}`]);
  // Originals: page scripts may replace them later, and would get hold of the socket and its token.
  const send = socket.send.bind(socket);
  const getData = Object.getOwnPropertyDescriptor(MessageEvent.prototype, "data")!.get!;
  const dataOf = Function.prototype.call.bind(getData) as (event: MessageEvent) => ArrayBuffer;
  const Sync = XMLHttpRequest;
  let connecting = true;
  const connected = new Promise<void>((done) => {
    for (const event of ["open", "close"])
      socket.addEventListener(event, () => {
        connecting = false;
        done();
      });
  });
  let closed = false;
  let last = 0;
  socket.binaryType = "arraybuffer";
  socket.onmessage = (event) => {
    const [id, ok, value] = unpack(new Uint8Array(dataOf(event))) as [number, boolean, unknown];
    const call = waiting.get(id);
    waiting.delete(id);
    if (ok) call?.done(value);
    else call?.fail(new Error(String(value)));
  };
  socket.onclose = () => {
    closed = true;
    for (const { fail } of waiting.values()) fail(new Error("The application has ended."));
    waiting.clear();
  };
  return {
    /** Puts a frozen object on the page's global scope under this name. */
    publish(name: string, members: object): void {
      Object.defineProperty(globalThis, name, { value: Object.freeze(members), enumerable: true });
    },
    /**
     * Asks the handler of this channel. Arguments and answer are JSON values in which `Uint8Array` may stand
     * anywhere; `undefined` in a list arrives as null. Fails with the message of the handler's error.
     */
    async request(channel: string, ...args: unknown[]): Promise<unknown> {
      const id = ++last;
      const message = pack([id, channel, args]);
      if (message.length > MAX_MESSAGE_BYTES) throw new Error("The request is too large.");
      if (connecting) await connected;
      return new Promise((done, fail) => {
        if (closed) return fail(new Error("The application has ended."));
        waiting.set(id, { done, fail });
        send(message);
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
