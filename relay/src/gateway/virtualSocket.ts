import { EventEmitter } from "node:events";
import { SerialQueue } from "@vantorel/protocol";
import {
  decodeSecureWireEnvelope,
  encodeSecureWireEnvelope,
  readJson,
  type SecureJsonSession,
  secureError,
  startDetachedTimer,
  VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE,
  viewBytes,
} from "@vantorel/protocol/v2";
import type { RawData, WebSocket } from "ws";
import type { ApplicationSocket, Transport } from "../model/applicationSocket.js";

const SOCKET_CLOSING = 2;

/** What was sent before a close still goes out, but not to a device that has stopped reading. */
const CLOSE_TIMEOUT_MS = 10_000;

/** 4 MiB of the largest frames: above that the device has to wait until they were opened. */
const MAX_UNOPENED_FRAMES = 64;

/** What is handed to the system at a time. Whatever is more urgent, like a heartbeat, passes the rest. */
const BYTES_AT_A_TIME = 65_536;

/**
 * Sends records in order; resolves when the last has left. Small ones go together: a write to the network takes
 * longer than sealing them.
 */
export async function sendRecords(
  socket: WebSocket,
  routeId: string,
  records: readonly Uint8Array[],
  transport?: Transport,
): Promise<void> {
  for (let next = 0; next < records.length; ) {
    transport?.cork?.();
    const written = new Promise<void>((resolve, reject) => {
      let bytes = 0;
      for (let isLast = false; !isLast; ) {
        const payload = records[next++]!;
        bytes += payload.length;
        isLast = bytes + (records[next]?.length ?? BYTES_AT_A_TIME) > BYTES_AT_A_TIME;
        const envelope = encodeSecureWireEnvelope({ version: 2, kind: "sealed", routeId, payload });
        const report = (error?: Error) => (error ? reject(error) : resolve());
        socket.send(envelope, { binary: true }, isLast ? report : undefined);
      }
    });
    transport?.uncork?.();
    await written;
  }
}

const viewBuffer = ({ buffer, byteOffset, length }: Uint8Array): Buffer =>
  Buffer.from(buffer, byteOffset, length);

interface Outgoing {
  readonly text: Uint8Array;
  readonly onSent?: () => void;
}

/** An authenticated socket as the relay uses it: plain JSON messages, sealed on their way. */
export class VirtualSecureWebSocket extends EventEmitter implements ApplicationSocket {
  transport?: ApplicationSocket["transport"];
  readText?: ApplicationSocket["readText"];
  secureDeviceId?: string;
  securePairingHelloCode?: string;
  securePairingDurableRoomCode?: string;
  private readonly sending = new SerialQueue();
  private readonly receiving = new SerialQueue();
  private outbox: Outgoing[] = [];
  private unsentBytes = 0;
  private unopenedFrames = 0;
  private isPaused = false;
  /** Set once this end has hung up: what the device still says is for nobody, it says it again on its next connection. */
  private hasHungUp = false;

  constructor(
    readonly raw: WebSocket,
    readonly routeId: string,
    readonly session: SecureJsonSession,
  ) {
    super();
    raw.on("message", (data, isBinary) => {
      if (isBinary || data.toString() !== VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE)
        void this.take(isBinary ? data : null);
    });
    raw.on("error", (error) => this.emit("error", error));
    // In turn: a device may hang up right after the last letter.
    raw.on("close", (code, reason) => {
      void this.receiving.run(() => {
        this.closeSession();
        this.emit("close", code, reason);
      });
    });
  }

  get readyState(): number {
    return this.hasHungUp ? Math.max(this.raw.readyState, SOCKET_CLOSING) : this.raw.readyState;
  }

  get bufferedAmount(): number {
    return this.unsentBytes;
  }

  /** The text goes out as it is: reading and writing it again would take longer than sealing it. */
  send(text: Uint8Array, _options?: object, onSent?: () => void): void {
    this.unsentBytes += text.length;
    if (this.outbox.push({ text, onSent }) > 1) return;
    this.sending.run(() => this.sendWaiting()).catch(() => this.close(1011, "Secure send failed"));
  }

  close(code?: number, reason?: string): void {
    if (this.hasHungUp) return;
    this.hasHungUp = true;
    const timer = startDetachedTimer(() => this.raw.terminate(), CLOSE_TIMEOUT_MS);
    this.raw.once("close", () => clearTimeout(timer));
    this.sending
      .run(() => {
        this.closeSession();
        this.raw.close(code, reason);
      })
      .catch(() => this.raw.terminate());
  }

  terminate(): void {
    this.hasHungUp = true;
    this.closeSession();
    this.raw.terminate();
  }

  pause(): void {
    this.isPaused = true;
    this.raw.pause();
  }

  resume(): void {
    this.isPaused = false;
    if (this.unopenedFrames < MAX_UNOPENED_FRAMES) this.raw.resume();
  }

  /** The relay may ask as often as it likes: whether the line is alive is known here already. */
  ping(): void {
    queueMicrotask(() => this.emit("pong"));
  }

  private async sendWaiting(): Promise<void> {
    const messages = this.outbox;
    this.outbox = [];
    try {
      // All at once: else each would be sealed only after the first ones of all other receivers.
      const sealed = await Promise.all(messages.map(({ text }) => this.session.sealApplicationText(text)));
      await sendRecords(this.raw, this.routeId, sealed.flat(), this.transport);
    } finally {
      for (const { text, onSent } of messages) {
        this.unsentBytes -= text.length;
        onSent?.();
      }
    }
  }

  private closeSession(): void {
    this.session.close().catch(() => {});
  }

  /** Null stands for a text, which nobody may send here. Never fails. */
  private async take(data: RawData | null): Promise<void> {
    if (++this.unopenedFrames === MAX_UNOPENED_FRAMES) this.raw.pause();
    await this.receiving
      .run(() => this.open(viewBytes(data)))
      .catch(() => this.close(4400, "Invalid secure record"));
    if (--this.unopenedFrames === MAX_UNOPENED_FRAMES / 2 && !this.isPaused) this.raw.resume();
  }

  private async open(bytes: Uint8Array | null): Promise<void> {
    if (this.hasHungUp) return;
    const envelope = bytes && decodeSecureWireEnvelope(bytes);
    if (envelope?.kind !== "sealed" || envelope.routeId !== this.routeId)
      throw secureError("invalid_secure_record");
    const result = await this.session.open(envelope.payload, (text) =>
      this.readText ? this.readText(viewBuffer(text), readJson) : readJson(text),
    );
    if (result.status === "incomplete" || this.hasHungUp) return;
    const { message } = result;
    if (message.kind !== "application") throw secureError("unexpected_secure_record_kind");
    this.emit("message", viewBuffer(message.bytes), false, message.value);
  }
}
