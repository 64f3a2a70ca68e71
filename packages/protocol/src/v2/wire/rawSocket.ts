export interface RawCloseEvent {
  readonly code?: number;
  readonly reason?: string;
  readonly wasClean?: boolean;
}

export interface RawSocketEvents {
  open: unknown;
  message: { readonly data: unknown };
  close: RawCloseEvent;
  error: unknown;
}

/** The face of a WebSocket client that the secure transport uses, in the windows and in the main process. */
export interface RawSocket {
  binaryType: string;
  readonly readyState: number;
  /** Bytes that the system hasn't taken yet. */
  readonly bufferedAmount?: number;
  /** The page's own WebSocket takes no bytes of shared memory. */
  send(data: Uint8Array<ArrayBuffer>): void;
  close(code?: number, reason?: string): void;
  /** Stops reading, so that the other end has to wait; the page's own WebSocket can't. */
  pause?(): void;
  resume?(): void;
  addEventListener<Type extends keyof RawSocketEvents>(
    type: Type,
    listener: (event: RawSocketEvents[Type]) => void,
  ): void;
  removeEventListener<Type extends keyof RawSocketEvents>(
    type: Type,
    listener: (event: RawSocketEvents[Type]) => void,
  ): void;
}

export const RAW_SOCKET_OPEN = 1;
export const RAW_SOCKET_CLOSED = 3;

/** The bytes of a socket message without a copy, or null for a text or anything else. */
export function viewBytes(data: unknown): Uint8Array | null {
  if (data instanceof Uint8Array) return data;
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  return ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : null;
}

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

/** Closes a socket in any state; never throws. */
export function closeRawSocket(raw: RawSocket, code: number, reason: string): void {
  guardRawSocketErrors(raw);
  try {
    raw.close(code, reason);
  } catch {
    // It is closed, or will never open.
  }
}

/** The bytes of a socket message. Fails for a text: every message of the protocol is binary. */
export async function toBytes(data: unknown): Promise<Uint8Array> {
  if (data instanceof Blob) return new Uint8Array(await data.arrayBuffer());
  const bytes = viewBytes(data);
  if (!bytes) throw new TypeError("Secure transport requires binary WebSocket frames.");
  // A view may lie in a buffer that the socket uses again; a buffer of its own is the message's alone.
  return data instanceof ArrayBuffer ? bytes : Uint8Array.from(bytes);
}
