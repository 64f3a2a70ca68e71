import {
  VANTOREL_CLOUD_RELAY_HEARTBEAT_REQUEST,
  VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE,
} from "../protocolNames.js";
import { RAW_SOCKET_OPEN, type RawSocket } from "../wire/rawSocket.js";
import { startDetachedTimer } from "./detachedTimer.js";

/** The socket on which a desktop waits at the cloud relay. */
export interface CloudSocket extends Omit<RawSocket, "send"> {
  /** Everything given to `send` so far. */
  readonly sentBytes: number;
  send(data: Uint8Array<ArrayBuffer> | string): void;
  /** Ends the connection without a word to the other end. */
  terminate(): void;
}

export interface HeartbeatTimes {
  readonly intervalMs: number;
  /** For the answer of a relay that has nothing else to wait for. */
  readonly timeoutMs: number;
}

/** 16 KiB a second: an uplink this slow still counts as a connection. */
const SLOWEST_UPLINK_BYTES_PER_MS = 16;
/** However much is on its way, a line that says nothing for so long is dead. */
const LONGEST_SILENCE_MS = 30_000;

/**
 * How long the answer to a heartbeat may take. It waits behind what this end has sent: the operating system holds
 * megabytes of that, which nothing can overtake.
 */
export const heartbeatTimeout = (timeoutMs: number, bytesAhead: number): number =>
  Math.min(timeoutMs + bytesAhead / SLOWEST_UPLINK_BYTES_PER_MS, Math.max(timeoutMs, LONGEST_SILENCE_MS));

/** A timer that is so late was held up by the process itself, which hasn't looked for the answer either. */
const BUSY_MS = 100;

/** Asks the cloud relay for signs of life until the socket closes. Whatever arrives is one. */
export function watchCloudSocket(
  socket: CloudSocket,
  { intervalMs, timeoutMs }: HeartbeatTimes,
  onDead: () => void,
): void {
  /** What had been sent before each heartbeat that hasn't come back, and before the last one that has. */
  const unanswered: number[] = [];
  let arrivedBytes = socket.sentBytes;
  let isAsking = false;
  let timer = startDetachedTimer(ask, intervalMs);

  function ask(): void {
    if (socket.readyState !== RAW_SOCKET_OPEN) return;
    const { sentBytes } = socket;
    unanswered.push(sentBytes);
    isAsking = true;
    waitForAnswer(heartbeatTimeout(timeoutMs, sentBytes - arrivedBytes));
    socket.send(VANTOREL_CLOUD_RELAY_HEARTBEAT_REQUEST);
  }

  function waitForAnswer(patienceMs: number): void {
    const latest = performance.now() + patienceMs;
    timer = startDetachedTimer(() => {
      if (performance.now() - latest > BUSY_MS) waitForAnswer(timeoutMs);
      else onDead();
    }, patienceMs);
  }

  socket.addEventListener("message", ({ data }) => {
    if (data === VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE) arrivedBytes = unanswered.shift() ?? arrivedBytes;
    if (!isAsking) return;
    isAsking = false;
    clearTimeout(timer);
    timer = startDetachedTimer(ask, intervalMs);
  });
  socket.addEventListener("close", () => clearTimeout(timer));
}
