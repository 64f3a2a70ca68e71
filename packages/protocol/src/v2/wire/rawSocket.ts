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
  /** The page's own WebSocket takes no bytes of shared memory. */
  send(data: Uint8Array<ArrayBuffer>): void;
  close(code?: number, reason?: string): void;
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
