import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { DevToolsEvents } from "./protocol.js";

type Answer = { id: number; result?: unknown; error?: { message: string } };
type Event = { method: string; params: never; sessionId?: string };

export class BrowserEnded extends Error {
  constructor() {
    super("The browser has ended.");
  }
}

/**
 * The control connection to the browser: JSON messages over a pipe, each ended by a zero byte. A session is one
 * page; without one a message is about the browser as a whole.
 */
export class DevTools {
  readonly #waiting = new Map<number, { done: (result: never) => void; fail: (error: Error) => void }>();
  readonly #events = new EventEmitter().setMaxListeners(0);
  readonly #output: Writable;
  #last = 0;
  #pieces: Buffer[] = [];
  #closed = false;
  /** Resolves when the browser has gone. */
  readonly closed: Promise<void>;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    output.on("error", () => {}); // the input closes too
    input.on("error", () => {});
    input.on("data", (data: Buffer) => this.#receive(data));
    this.closed = new Promise((done) =>
      input.once("close", () => {
        this.#closed = true;
        for (const { fail } of this.#waiting.values()) fail(new BrowserEnded());
        this.#waiting.clear();
        done();
      }),
    );
  }

  /** Fails with the browser's own text, also when the page or the browser goes meanwhile. */
  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    return this.#call((id) => {
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Answers a paused request. Its body, in base64, goes as it is: to write a page's scripts as JSON would take 50 ms. */
  fulfil(params: object, body: Uint8Array): Promise<unknown> {
    return this.#call((id) => {
      this.#output.write(`{"id":${id},"method":"Fetch.fulfillRequest","params":{"body":"`);
      this.#output.write(body);
      this.#output.write(`",${JSON.stringify(params).slice(1)}}\0`);
    });
  }

  #call<Result>(write: (id: number) => void): Promise<Result> {
    if (this.#closed) return Promise.reject(new BrowserEnded());
    const id = ++this.#last;
    return new Promise<Result>((done, fail) => {
      this.#waiting.set(id, { done, fail });
      write(id);
    });
  }

  on<Name extends keyof DevToolsEvents>(
    name: Name,
    run: (params: DevToolsEvents[Name]) => void,
    sessionId = "",
  ): void {
    this.#events.on(`${sessionId} ${name}`, run);
  }

  /** Drops every listener of a page that has gone. */
  forget(sessionId: string): void {
    for (const name of this.#events.eventNames())
      if (String(name).startsWith(`${sessionId} `)) this.#events.removeAllListeners(name);
  }

  #receive(data: Buffer): void {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      this.#pieces.push(data.subarray(start, end));
      start = end + 1;
      const text = Buffer.concat(this.#pieces).toString();
      this.#pieces = [];
      this.#dispatch(JSON.parse(text) as Answer | Event);
    }
    if (start < data.length) this.#pieces.push(data.subarray(start));
  }

  #dispatch(message: Answer | Event): void {
    if ("method" in message) {
      this.#events.emit(`${message.sessionId ?? ""} ${message.method}`, message.params);
      return;
    }
    const call = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) call?.fail(new Error(message.error.message));
    else call?.done(message.result as never);
  }
}
