import { type SecureErrorCode, secureError } from "../errors.js";
import type { SecureRelayAdmission } from "../transport/relayAdmission.js";
import {
  closeRawSocket,
  guardRawSocketErrors,
  RAW_SOCKET_OPEN,
  type RawCloseEvent,
} from "../wire/rawSocket.js";
import { type CloudSocket, type HeartbeatTimes, watchCloudSocket } from "./cloudHeartbeat.js";
import { startDetachedTimer } from "./detachedTimer.js";

const OPEN_TIMEOUT_MS = 8000;

/** What the owner of the listeners decides; a key names what a listener is for. */
export interface CloudListenerRules<Socket extends CloudSocket> {
  readonly heartbeat: HeartbeatTimes;
  /** For a socket to open; 8 seconds when absent. */
  readonly openTimeoutMs?: number;
  /** Opens a socket with these tokens. */
  dial(admission: SecureRelayAdmission): Socket;
  /** Whether anybody may still come by this way. */
  isWanted(key: string): boolean;
  /** Somebody may speak on the socket from now on. */
  opened(key: string, socket: Socket): void;
  /** Milliseconds until the next socket, or the code of a refusal that another one would get as well. */
  closed(key: string, socket: Socket, event: RawCloseEvent): number | SecureErrorCode;
}

/** Sockets that wait at the cloud relay for devices which can't reach this one, one for each key. */
export interface CloudListeners<Socket extends CloudSocket> {
  /** Keeps a listener open while it is wanted. Resolves when it is open; fails when the first try does. */
  open(key: string, admission: SecureRelayAdmission): Promise<void>;
  /** The key's socket, in whatever state. */
  socketOf(key: string): Socket | undefined;
  /** Drops the key's socket, with all that it carries, for a new one. */
  replace(key: string): void;
  /** Ends a listener. A spared socket goes on for whoever uses it. */
  remove(key: string, code: number, reason: string, spared?: (socket: Socket) => boolean): void;
  removeAll(code: number, reason: string): void;
}

interface Listener<Socket> {
  readonly key: string;
  admission: SecureRelayAdmission;
  socket?: Socket;
  opening?: Promise<void>;
  retryTimer?: ReturnType<typeof setTimeout>;
}

export function createCloudListeners<Socket extends CloudSocket>(
  rules: CloudListenerRules<Socket>,
): CloudListeners<Socket> {
  const listeners = new Map<string, Listener<Socket>>();

  function openSocket(listener: Listener<Socket>): Promise<void> {
    clearTimeout(listener.retryTimer);
    listener.retryTimer = undefined;
    if (listener.socket?.readyState === RAW_SOCKET_OPEN) return Promise.resolve();
    listener.opening ??= connect(listener).finally(() => {
      listener.opening = undefined;
    });
    return listener.opening;
  }

  async function connect(listener: Listener<Socket>): Promise<void> {
    const { key } = listener;
    listener.socket?.terminate();
    const socket = rules.dial(listener.admission);
    listener.socket = socket;
    guardRawSocketErrors(socket);
    const isCurrent = () => listener.socket === socket;

    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        reject(secureError("secure_cloud_listener_timeout"));
        socket.terminate();
      }, rules.openTimeoutMs ?? OPEN_TIMEOUT_MS);
      socket.addEventListener("open", () => {
        clearTimeout(timer);
        resolve();
        watchCloudSocket(socket, rules.heartbeat, () => (isCurrent() ? renew(listener) : socket.terminate()));
        rules.opened(key, socket);
      });
      socket.addEventListener("close", (event) => {
        clearTimeout(timer);
        const next = isCurrent() ? rules.closed(key, socket, event) : "secure_cloud_listener_superseded";
        const isRefused = typeof next === "string";
        reject(secureError(isRefused ? next : "secure_cloud_listener_closed"));
        if (!isCurrent()) return;
        listener.socket = undefined;
        if (!isRefused) retry(listener, next);
      });
    });
  }

  function retry(listener: Listener<Socket>, delayMs: number): void {
    const isWanted = () => listeners.get(listener.key) === listener && rules.isWanted(listener.key);
    if (listener.retryTimer !== undefined || !isWanted()) return;
    listener.retryTimer = startDetachedTimer(() => {
      listener.retryTimer = undefined;
      // Its close asks for the next try.
      if (isWanted()) openSocket(listener).catch(() => {});
    }, delayMs);
  }

  function renew(listener: Listener<Socket>): void {
    const { socket } = listener;
    listener.socket = undefined;
    socket?.terminate();
    clearTimeout(listener.retryTimer);
    listener.retryTimer = undefined;
    retry(listener, 0);
  }

  function remove(
    key: string,
    code: number,
    reason: string,
    spared: (socket: Socket) => boolean = () => false,
  ): void {
    const listener = listeners.get(key);
    if (!listener) return;
    const { socket } = listener;
    listeners.delete(key);
    clearTimeout(listener.retryTimer);
    listener.socket = undefined;
    if (socket && !spared(socket)) closeRawSocket(socket, code, reason);
  }

  return {
    open(key, admission) {
      const listener = listeners.get(key) ?? { key, admission };
      listener.admission = admission;
      listeners.set(key, listener);
      return openSocket(listener);
    },
    socketOf: (key) => listeners.get(key)?.socket,
    replace(key) {
      const listener = listeners.get(key);
      if (listener) renew(listener);
    },
    remove,
    removeAll(code, reason) {
      for (const key of [...listeners.keys()]) remove(key, code, reason);
    },
  };
}
