import { secureError } from "../errors.js";
import type { CloudSocket } from "../hosting/cloudHeartbeat.js";
import {
  closeRawSocket,
  RAW_SOCKET_OPEN,
  type RawCloseEvent,
  type RawSocket,
  type RawSocketEvents,
} from "../wire/rawSocket.js";

/** What everybody reads whom this desktop doesn't, or no longer, want. */
const STOPPED = [1000, "Secure listener stopped"] as const;

/** What may wait to be sent when more is added: a heartbeat has to pass the rest of a large message. */
const MAX_WAITING_BYTES = 131_072;
const LOOK_AGAIN_MS = 5;

type Listener<Type extends keyof RawSocketEvents> = (event: RawSocketEvents[Type]) => void;

/**
 * A socket on which one computer may come in. Whoever uses it sees it closed as soon as this end hangs up: over a
 * dead line the other end's good-bye would take half a minute.
 */
export class RouteSocket implements CloudSocket {
  sentBytes = 0;
  /** Anything has arrived, were it an answer to a heartbeat. */
  hasHeard = false;
  /** Somebody has begun to talk, and may still come in when nobody else can. */
  isBusy = false;
  /** This end has hung up. */
  isStopped = false;
  private hasEnded = false;
  private readonly closeListeners = new Set<Listener<"close">>();

  constructor(private readonly raw: RawSocket) {
    // For good: it may still fail after everybody here has left.
    raw.addEventListener("error", () => {});
    raw.binaryType = "arraybuffer";
    raw.addEventListener("close", (event) => this.end(event));
    raw.addEventListener("message", () => {
      this.hasHeard = true;
    });
  }

  get binaryType(): string {
    return this.raw.binaryType;
  }
  set binaryType(value: string) {
    this.raw.binaryType = value;
  }
  get readyState(): number {
    return this.raw.readyState;
  }

  /** Throws "secure_listener_closed" unless the socket is open. */
  send(data: Uint8Array<ArrayBuffer> | string): void {
    if (this.readyState !== RAW_SOCKET_OPEN) throw secureError("secure_listener_closed");
    this.sentBytes += data.length;
    // Every WebSocket takes texts; only heartbeats are any.
    this.raw.send(data as Uint8Array<ArrayBuffer>);
  }

  /** Resolves when there is room for more, or nobody to send it to. */
  async drain(): Promise<void> {
    while (this.readyState === RAW_SOCKET_OPEN && (this.raw.bufferedAmount ?? 0) > MAX_WAITING_BYTES)
      await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }

  close(code: number = STOPPED[0], reason: string = STOPPED[1]): void {
    if (this.hasEnded) return;
    this.isStopped = true;
    closeRawSocket(this.raw, code, reason);
    this.end({ code, reason });
  }

  terminate(): void {
    this.close();
  }

  pause(): void {
    this.raw.pause?.();
  }

  resume(): void {
    this.raw.resume?.();
  }

  addEventListener<Type extends keyof RawSocketEvents>(type: Type, listener: Listener<Type>): void {
    if (type === "close") this.closeListeners.add(listener as Listener<"close">);
    else this.raw.addEventListener(type, listener);
  }

  removeEventListener<Type extends keyof RawSocketEvents>(type: Type, listener: Listener<Type>): void {
    if (type === "close") this.closeListeners.delete(listener as Listener<"close">);
    else this.raw.removeEventListener(type, listener);
  }

  private end(event: RawCloseEvent): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    for (const listener of [...this.closeListeners]) listener(event);
    this.closeListeners.clear();
  }
}
