/*
 * Stands in for a network socket: it keeps what is sent and how it was closed, and passes on
 * events only when a test emits them. Closing just starts the closing state; the test must emit
 * "close" to finish it.
 */
import type { RawSocket, RawSocketEvents } from "../../../src/v2/wire/rawSocket.js";

type Listeners = { [Type in keyof RawSocketEvents]: Set<(event: RawSocketEvents[Type]) => void> };

/** A raw socket whose events the test causes. */
export class FakeSocket implements RawSocket {
  binaryType = "blob";
  readyState = 1;
  readonly sent: Uint8Array[] = [];
  closedWith: [number?, string?] | null = null;
  readonly listeners: Listeners = {
    open: new Set(),
    message: new Set(),
    close: new Set(),
    error: new Set(),
  };

  send(data: Uint8Array): void {
    this.sent.push(data);
  }
  close(code?: number, reason?: string): void {
    // Keeps the first close only, so later calls can't hide the original code and reason.
    this.closedWith ??= [code, reason];
    this.readyState = 2;
  }
  addEventListener<Type extends keyof RawSocketEvents>(
    type: Type,
    listener: (event: RawSocketEvents[Type]) => void,
  ): void {
    this.listeners[type].add(listener);
  }
  removeEventListener<Type extends keyof RawSocketEvents>(
    type: Type,
    listener: (event: RawSocketEvents[Type]) => void,
  ): void {
    this.listeners[type].delete(listener);
  }
  emit<Type extends keyof RawSocketEvents>(type: Type, event: RawSocketEvents[Type]): void {
    if (type === "close") this.readyState = 3;
    // Goes through a copy, so listeners added or removed during the event don't change who
    // receives it.
    for (const listener of [...this.listeners[type]]) listener(event);
  }
  receive(...bytes: number[]): void {
    // Delivers an ArrayBuffer whatever `binaryType` says.
    this.emit("message", { data: Uint8Array.from(bytes).buffer });
  }
}
