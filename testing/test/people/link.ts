/*
 * Connects a client socket and a server socket through two queues in memory. Sending only queues a
 * message for the other end; each call of deliver takes one out and hands it to the listeners
 * there, so the caller mixes the two directions at will while the order within each stays. An
 * abrupt end empties both queues and tells both ends at once.
 */
import { EventEmitter } from "node:events";
import type { ApplicationSocket } from "@vantorel/relay/model/applicationSocket";
import type { RelaySocket } from "@vantorel/renderer/sync/connection/relaySocket";

type Event = { type: string; data?: string; code?: number; reason?: string };

/** A connection in memory, whose messages arrive when the test says. Each end has the face that its owner knows. */
export class Link {
  readonly client: RelaySocket;
  readonly server: ApplicationSocket;
  readonly #toServer: Buffer[] = [];
  readonly #toClient: Event[] = [];
  readonly #clientListeners: { type: string; listener: (event: never) => void }[] = [];
  readonly #serverEvents = new EventEmitter();
  #clientState = 0;
  #serverState = 1;

  constructor(isRefused = false) {
    const link = this;
    this.client = {
      get readyState() {
        return link.#clientState;
      },
      send: (text) => {
        if (this.#clientState !== 1) throw new Error("The socket isn't open.");
        this.#toServer.push(Buffer.from(text));
      },
      close: (code = 1000, reason = "") => this.#end(code, reason),
      addEventListener: (type, listener) => void this.#clientListeners.push({ type, listener }),
    };
    this.server = {
      get readyState() {
        return link.#serverState;
      },
      bufferedAmount: 0,
      send: (text) => void this.#toClient.push({ type: "message", data: text.toString() }),
      ping: () => {},
      pause: () => {},
      resume: () => {},
      terminate: () => this.#end(1006, ""),
      // What was sent before still arrives.
      close: (code = 1000, reason = "") => {
        // Only the server's side ends here; the client stays in its state until the queued close
        // is delivered to it.
        this.#serverState = 3;
        this.#toClient.push({ type: "close", code, reason });
        this.#serverEvents.emit("close");
      },
      on: (event: string, listener: (...values: never[]) => void) =>
        this.#serverEvents.on(event, listener as () => void),
    };
    // Even the opening is queued, so the client stays at 0 and can't send until it is delivered. A
    // refused client goes from 0 straight to 3.
    this.#toClient.push(isRefused ? { type: "close", code: 1006, reason: "" } : { type: "open" });
  }

  get hasMessages(): boolean {
    return this.#toServer.length > 0 || this.#toClient.length > 0;
  }

  /** Lets the oldest message of one direction arrive; of the other one if there is none. */
  deliver(isToClient: boolean): void {
    // With isToClient true but nothing for the client, splice yields no event and the server's
    // oldest message is taken below.
    const [event] = isToClient || this.#toServer.length === 0 ? this.#toClient.splice(0, 1) : [];
    if (event) this.#tellClient(event);
    else if (this.#toServer.length > 0) this.#serverEvents.emit("message", this.#toServer.shift());
  }

  /** Breaks the connection; what was under way is lost. */
  cut(): void {
    this.#end(1006, "");
  }

  #end(code: number, reason: string): void {
    this.#toServer.length = 0;
    this.#toClient.length = 0;
    // If the server has closed already, its listeners have heard so and aren't told again.
    if (this.#serverState === 1) {
      this.#serverState = 3;
      this.#serverEvents.emit("close");
    }
    this.#tellClient({ type: "close", code, reason });
  }

  #tellClient(event: Event): void {
    if (this.#clientState === 3) return;
    // The state changes before the listeners run, so that one for "open" can send at once.
    if (event.type === "open") this.#clientState = 1;
    if (event.type === "close") this.#clientState = 3;
    for (const { type, listener } of [...this.#clientListeners])
      if (type === event.type) listener(event as never);
  }
}
