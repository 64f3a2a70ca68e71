/*
 * Wraps a secure client socket and writes down what it does: the addresses it dials, the profiles
 * it saves and its events as short texts. Event handlers append to one log, and `happened` waits
 * on that log, so a test can state the exact order of events without timers.
 */
import {
  type RawSocket,
  SecureClientSocket,
  type SecureClientSocketOptions,
  type SecureReconnectProfile,
  type SecureSocketTarget,
} from "@vantorel/protocol/v2";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket } from "ws";
import { createMessageId } from "./device.js";

export const createRawSocket = (url: string, protocols: string[] = []): RawSocket =>
  new WebSocket(url, protocols, { perMessageDeflate: false });

/** A secure socket with a log of its events and of all that it did to get connected. */
export class Caller {
  readonly socket: SecureClientSocket;
  /** "open", "close 1000 reason", "error message", and messages as their text. */
  readonly events: string[] = [];
  readonly dialled: string[] = [];
  readonly saved: SecureReconnectProfile[] = [];
  /**
   * Holds the resolver of one waiter, so `happened` is meant to be awaited by one test step at a
   * time.
   */
  private wake: () => void = () => {};

  constructor(
    device: TestDevice,
    target: SecureSocketTarget,
    options: Partial<SecureClientSocketOptions> = {},
  ) {
    const log = (event: string) => {
      this.events.push(event);
      this.wake();
    };
    // The options come last, so a test's own `createRawSocket` or `saveProfile` replaces the one
    // that keeps the record.
    this.socket = new SecureClientSocket({
      native: device.native,
      target,
      createRawSocket: (url, protocols) => {
        // Noted before the socket exists, so attempts that fail are listed as well.
        this.dialled.push(url);
        return createRawSocket(url, protocols);
      },
      createMessageId,
      saveProfile: async (profile) => {
        this.saved.push(profile);
      },
      ...options,
    });
    this.socket.onopen = () => log(`open ${this.socket.transport}`);
    this.socket.onmessage = ({ data }) => log(data);
    this.socket.onclose = ({ code, reason }) => log(`close ${code} ${reason}`);
    this.socket.onerror = ({ error }) => {
      // An AggregateError's own message doesn't say what failed, so the inner messages are added,
      // joined by commas: "error all failed: a,b".
      const nested = error instanceof AggregateError ? `: ${error.errors.map(({ message }) => message)}` : "";
      log(`error ${error.message}${nested}`);
    };
  }

  /** Resolves to all events, once there are so many. */
  async happened(count: number): Promise<string[]> {
    // Loops because one wake-up stands for one event and more may be needed. The result is the
    // live log, which can be longer than `count` and keeps growing.
    while (this.events.length < count) await new Promise<void>((resolve) => (this.wake = resolve));
    return this.events;
  }
}
