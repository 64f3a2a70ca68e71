import { isRelayMessage, type RelayMessage, SharedDocuments, trustPins } from "@vantorel/protocol";
import type { Clock } from "../../clock.js";
import { type Heartbeat, startHeartbeat } from "./heartbeat.js";
import { RELAY_SOCKET_OPEN, type RelaySocket } from "./relaySocket.js";

/** Always the same: the relay runs on this machine and is back within a moment, or not at all. */
const RECONNECT_DELAY_MS = 1500;

/**
 * "removed": this device has left the room. "replaced": another connection of this window took over. "lost":
 * everything else.
 */
export type ConnectionEnd = "lost" | "removed" | "replaced";

function readConnectionEnd({ code, reason }: { code: number; reason: string }): ConnectionEnd {
  if (code === 4002 || reason === "Device removed") return "removed";
  return reason === "Connection replaced" ? "replaced" : "lost";
}

export interface ConnectionEvents {
  connecting(): void;
  /** There is no way to connect from here. */
  unavailable(): void;
  opened(socket: RelaySocket): void;
  received(message: Exclude<RelayMessage, { type: "pong" }>): void;
  failed(error: unknown): void;
  closed(end: ConnectionEnd): void;
}

export interface SyncConnection {
  /** Whether a message would be sent. */
  readonly isOpen: boolean;
  /** Whether the message was handed over. A connection that fails at it ends, and the next one begins anew. */
  send(message: object): boolean;
  /** Calls when the relay has answered everything sent so far; never if the connection ends before. */
  whenAnswered(call: () => void): void;
  /** Ends the connection; unless `isFinal`, another one follows after the usual pause. */
  drop(isFinal: boolean, code?: number, reason?: string): void;
  /** Connects again after a final end, also if that is only about to come. */
  resume(): void;
  /** Ends everything; no event comes after it. */
  stop(): void;
}

/** Keeps one connection to the relay, and a new one after each that is lost. */
export function runSyncConnection(
  open: () => RelaySocket | null,
  clock: Clock,
  events: ConnectionEvents,
): SyncConnection {
  /** Events of any other socket mean nothing any more. */
  let current: RelaySocket | null = null;
  /** With the relay at the other end of it. */
  let shared = new SharedDocuments();
  /** The relay wants to be told only what it lacks. */
  let isSharing = false;
  let heartbeat: Heartbeat | undefined;
  let isFinal = false;
  /** The way is free now, whatever becomes of the attempt under way. */
  let isResumed = false;
  let cancelReconnect: (() => void) | undefined;
  /** What to do at the answer to each ping: the relay answers in turn. */
  let pings: (() => void)[] = [];

  function connect(): void {
    cancelReconnect = undefined;
    isResumed = false;
    events.connecting();
    const socket = open();
    isFinal = socket === null;
    if (socket) listen(socket);
    else events.unavailable();
  }

  function listen(socket: RelaySocket): void {
    current = socket;
    shared = new SharedDocuments();
    isSharing = false;
    const whenCurrent =
      <Event>(handle: (event: Event) => void) =>
      (event: Event) => {
        if (socket === current) handle(event);
      };
    socket.addEventListener(
      "open",
      whenCurrent(() => greet(socket)),
    );
    socket.addEventListener("message", whenCurrent(receive));
    socket.addEventListener(
      "error",
      whenCurrent(({ error }: { error?: unknown }) => {
        const text = error instanceof Error ? error.message : "unknown";
        console.debug(`Vantorel local transport error ${text}`);
        events.failed(error);
      }),
    );
    socket.addEventListener("close", ({ code, reason }) => {
      console.debug(`Vantorel local close ${JSON.stringify({ code, reason })}`);
      if (socket === current) end(readConnectionEnd({ code, reason }));
    });
  }

  function greet(socket: RelaySocket): void {
    heartbeat = startHeartbeat(
      clock,
      () => ping(() => {}),
      () => socket.close(4000, "Sync heartbeat timed out"),
    );
    events.opened(socket);
  }

  function receive({ data, value }: { data: string; value?: unknown }): void {
    heartbeat?.hear();
    const message = read(data, value);
    if (!message) return;
    if (message.type === "snapshot") isSharing = message.sharesDocuments === true;
    if (message.type === "pong") pings.shift()?.();
    else events.received(message);
    if (isSharing && shared.needsAnswer) ping(() => {});
  }

  /** The whole message; null for what is none. */
  function read(data: string, value: unknown): RelayMessage | null {
    let message: unknown;
    try {
      message = value ?? JSON.parse(data);
    } catch {
      return null;
    }
    try {
      message = shared.read(message);
    } catch {
      // The next connection begins with whole documents.
      current?.close(4400, "Unknown document");
      return null;
    }
    if (!isRelayMessage(message, trustPins(shared.newest?.pins))) return null;
    shared.add(message);
    return message;
  }

  function ping(answered: () => void): void {
    if (send({ type: "ping" })) pings.push(answered);
  }

  function end(how: ConnectionEnd): void {
    current = null;
    pings = [];
    heartbeat?.stop();
    heartbeat = undefined;
    isFinal = how !== "lost" || (isFinal && !isResumed);
    if (!isFinal) cancelReconnect = clock.after(RECONNECT_DELAY_MS, connect);
    events.closed(how);
  }

  const isOpen = () => current?.readyState === RELAY_SOCKET_OPEN;

  function send(message: object): boolean {
    if (!isOpen()) return false;
    const told = isSharing ? shared.write(message) : message;
    try {
      current!.send(JSON.stringify(told), told);
      return true;
    } catch {
      current?.close();
      return false;
    }
  }

  connect();
  return {
    get isOpen() {
      return isOpen();
    },
    send,
    whenAnswered: ping,
    drop(isLast, code, reason) {
      isFinal ||= isLast;
      current?.close(code, reason);
    },
    resume() {
      isResumed = true;
      if (isFinal && !current) connect();
    },
    stop() {
      const socket = current;
      current = null;
      cancelReconnect?.();
      heartbeat?.stop();
      socket?.close();
    },
  };
}
