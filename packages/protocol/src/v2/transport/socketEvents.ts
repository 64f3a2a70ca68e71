/** What a secure socket tells its owner. */
export interface SecureSocketEvents {
  /** Once, when the connection is authenticated and ready. */
  open: object;
  /** The JSON text of one message, and its value, which is there without reading the text again. */
  message: { readonly data: string; readonly value: unknown };
  /** Exactly once, when the socket ends. */
  close: { readonly code: number; readonly reason: string; readonly wasClean: boolean };
  error: { readonly error: Error };
}

export type SecureSocketListener<Type extends keyof SecureSocketEvents> = (
  event: SecureSocketEvents[Type],
) => void;

type Listeners = { [Type in keyof SecureSocketEvents]: Set<SecureSocketListener<Type>> };

/** The listening side of a WebSocket: one handler for each event, and any number of listeners after it. */
export class SecureSocketEventTarget {
  onopen: SecureSocketListener<"open"> | null = null;
  onmessage: SecureSocketListener<"message"> | null = null;
  onclose: SecureSocketListener<"close"> | null = null;
  onerror: SecureSocketListener<"error"> | null = null;
  private readonly listeners: Listeners = {
    open: new Set(),
    message: new Set(),
    close: new Set(),
    error: new Set(),
  };

  addEventListener<Type extends keyof SecureSocketEvents>(
    type: Type,
    listener: SecureSocketListener<Type>,
  ): void {
    this.listeners[type].add(listener);
  }

  removeEventListener<Type extends keyof SecureSocketEvents>(
    type: Type,
    listener: SecureSocketListener<Type>,
  ): void {
    this.listeners[type].delete(listener);
  }

  /** An exception of a listener goes to the caller. */
  protected emit<Type extends keyof SecureSocketEvents>(type: Type, event: SecureSocketEvents[Type]): void {
    (this[`on${type}`] as SecureSocketListener<Type> | null)?.(event);
    for (const listener of [...this.listeners[type]]) listener(event);
  }

  /** For events that report an end: that must go on, whatever a listener does. */
  protected emitSafely<Type extends "close" | "error">(type: Type, event: SecureSocketEvents[Type]): void {
    const handler = this[`on${type}`] as SecureSocketListener<Type> | null;
    for (const listener of [handler, ...this.listeners[type]])
      try {
        listener?.(event);
      } catch {
        // The others still have to be told.
      }
  }
}
