import type { LiveDocument, SharedDocuments } from "@vantorel/protocol";
import type { Backlog } from "./backlog.js";

/** The part of a network connection that the relay uses; one through the cloud has a substitute. */
export interface Transport {
  remoteAddress?: string;
  setKeepAlive(on: boolean, initialDelayMs?: number): unknown;
  /** Holds back what is written until `uncork`, so that it leaves in one go. */
  cork?(): void;
  uncork?(): void;
}

/**
 * A socket that carries plain JSON messages: a WebSocket of "/sync", or the virtual socket of a secure client.
 * Its interface is the part of `ws` that the relay uses.
 */
export interface ApplicationSocket {
  readonly readyState: number;
  /** Bytes accepted by `send` that have not left yet. */
  readonly bufferedAmount: number;
  /**
   * Sends one JSON text, given as UTF-8 so that a broadcast is encoded once for all its receivers. `onSent` is called
   * when it has left, or never will.
   */
  send(text: Buffer, options: { binary: false }, onSent?: () => void): void;
  /** Reads nothing more until `resume`; a few messages may be under way already. */
  pause(): void;
  resume(): void;
  ping(): void;
  terminate(): void;
  close(code?: number, reason?: string): void;
  /** What carries the socket. */
  transport?: Transport | undefined;
  /** How a secure socket reads JSON texts, unless `JSON.parse` will do: see `readMessage`. */
  readText?: (data: Buffer, parse: (text: Buffer) => unknown) => unknown;
  /** A secure socket has read the JSON text already and gives its value along. */
  on(event: "message", listener: (data: Buffer, isBinary: boolean, value?: unknown) => void): unknown;
  on(event: "close" | "pong", listener: () => void): unknown;
  on(event: "error", listener: (error: Error) => void): unknown;
  /** Set by the gateway: the device that the handshake authenticated; absent for the desktop's own windows. */
  secureDeviceId?: string;
  /** On a socket that has just paired: the code of its first hello, and the room that the pairing belongs to. */
  securePairingHelloCode?: string;
  securePairingDurableRoomCode?: string;
  /** Present when its client reads differences. The first message after that is to be a snapshot. */
  sharedDocuments?: SharedDocuments;
  /**
   * The document with which the client's newest change was confirmed. Its next one may begin from that however many others
   * have come since, so this outlives the versions that the room keeps.
   */
  lastAnswer?: LiveDocument | undefined;
  /** Present while the client is far behind. */
  backlog?: Backlog | undefined;
}

/** `readyState` of an open socket. */
export const SOCKET_OPEN = 1;

/** What a message takes in the memory beside its text; of short ones that is nearly everything. */
export const MESSAGE_OVERHEAD_BYTES = 1024;
