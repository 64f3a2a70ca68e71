import { SECURE_SOCKET_OPEN, type SecureClientSocket } from "../../v2/transport/clientSocket.js";
import { addHandler, type GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import type { SecureReconnectProfile } from "../../v2/transport/reconnectProfile.js";

/** What is used of a `SecureClientSocket`. */
export type GroupSocket = Pick<
  SecureClientSocket,
  "readyState" | "transport" | "send" | "close" | "onmessage" | "onclose"
> &
  Partial<Pick<SecureClientSocket, "flush">>;

/**
 * An opened socket as a link of the group. It takes over the socket's handlers; a close handler that was there runs
 * after the link's own. `onError` hears of handlers that fail, once for each message.
 */
export function socketConnection(
  socket: GroupSocket,
  profile: SecureReconnectProfile,
  onError?: (error: Error) => void,
): GroupPeerConnection {
  const messageHandlers = new Set<(value: unknown) => void>();
  const closeHandlers = new Set<() => void>();
  const formerCloseHandler = socket.onclose;

  /** One handler that fails doesn't keep the message from the others. */
  function runAll(calls: readonly (() => unknown)[]): void {
    const failures: unknown[] = [];
    for (const call of calls) {
      try {
        call();
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length === 0) return;
    try {
      onError?.(failures[0] instanceof Error ? failures[0] : new Error("Group synchronization failed."));
    } catch {
      // There is nobody else to tell.
    }
  }

  socket.onmessage = (event) => {
    let { value } = event;
    try {
      if (value === undefined) value = JSON.parse(event.data);
    } catch {
      return;
    }
    runAll([...messageHandlers].map((handler) => () => handler(value)));
  };
  socket.onclose = (event) => {
    const handlers = [...closeHandlers];
    closeHandlers.clear();
    runAll([...handlers, () => formerCloseHandler?.call(socket as SecureClientSocket, event)]);
  };

  return {
    profile,
    transport: socket.transport,
    remoteDeviceId: profile.remoteDeviceId,
    remoteFingerprintBase64: profile.remoteFingerprintBase64,
    get isOpen() {
      return socket.readyState === SECURE_SOCKET_OPEN;
    },
    async send(value) {
      socket.send(JSON.stringify(value), value);
      await socket.flush?.();
    },
    async flush() {
      await socket.flush?.();
    },
    onMessage: (handler) => addHandler(messageHandlers, handler),
    onClose: (handler) => addHandler(closeHandlers, handler),
    close: () => socket.close(),
  };
}
