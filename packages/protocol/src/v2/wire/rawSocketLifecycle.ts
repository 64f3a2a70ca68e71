import { RAW_SOCKET_CLOSED, type RawCloseEvent, type RawSocket } from "./rawSocket.js";

const guarded = new WeakSet<RawSocket>();
const closeEvents = new WeakMap<RawSocket, RawCloseEvent>();

const ignore = () => {};

/** Keeps error events of a socket from going unhandled until it closes. Calling it again does nothing. */
export function guardRawSocketErrors(socket: RawSocket): void {
  if (socket.readyState === RAW_SOCKET_CLOSED || guarded.has(socket)) return;
  guarded.add(socket);
  const onClose = (event: RawCloseEvent) => {
    closeEvents.set(socket, event);
    socket.removeEventListener("error", ignore);
    socket.removeEventListener("close", onClose);
    guarded.delete(socket);
  };
  socket.addEventListener("error", ignore);
  socket.addEventListener("close", onClose);
}

/**
 * How a socket has closed, or null while it hasn't. A handshake listens only while it waits, so a close that
 * comes during a step of its own would be missed; guarded sockets remember theirs.
 */
export const closeEventOf = (socket: RawSocket): RawCloseEvent | null =>
  closeEvents.get(socket) ?? (socket.readyState === RAW_SOCKET_CLOSED ? {} : null);
