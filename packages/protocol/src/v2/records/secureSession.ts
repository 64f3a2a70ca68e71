import { secureError } from "../errors.js";
import { assertJsonValue } from "../jsonValue.js";
import { type JsonReader, type RecordOpener, SecureRecordReader } from "./reader.js";
import { type RecordSealer, SecureRecordWriter } from "./writer.js";

/** What a session needs of its channel; `NativeSecureChannel` is one. */
export interface SecureSessionChannel extends RecordSealer, RecordOpener {
  close(): Promise<void>;
}

/** A whole message. `bytes` is what was sent: of a JSON message its text, for readers that pass it on. */
export type SecureSessionMessage = { readonly messageId: string; readonly bytes: Uint8Array } & (
  | { readonly kind: "application" | "control"; readonly value: unknown }
  | { readonly kind: "attachment" }
);

/** What one record brought to the session: nothing whole yet, or a message. */
export type SecureSessionResult =
  { readonly status: "incomplete" } | { readonly status: "complete"; readonly message: SecureSessionMessage };

/** Records that may be opening at once: those of one message of 16 MiB. */
export const MAX_SECURE_SESSION_QUEUE_RECORDS = 512;

/** 24 MiB: bytes of the records that may be opening at once. */
export const MAX_SECURE_SESSION_BUFFERED_BYTES = 25_165_824;

/**
 * JSON messages over a sealed channel, which the session owns. It knows nothing of sockets: its owner sends
 * the records of each message in order and hands over those that arrive one after another. The first fault
 * in what arrives closes the session.
 */
export class SecureJsonSession {
  private readonly writer: SecureRecordWriter;
  private readonly reader: SecureRecordReader;
  private closed = false;
  private openingRecords = 0;
  private openingBytes = 0;

  constructor(
    private readonly channel: SecureSessionChannel,
    createMessageId: () => string,
    now?: () => number,
  ) {
    this.writer = new SecureRecordWriter(channel, createMessageId);
    this.reader = new SecureRecordReader(channel, now);
  }

  /** The sealed records of one of the program's own messages, in order. A failure leaves the session open. */
  sealApplication(value: unknown): Promise<Uint8Array[]> {
    return this.sealJson(value, "application");
  }

  /**
   * The same for a message that is JSON text already. It goes out as it is: reading and writing it again
   * would take longer than sealing it. The other end closes its session when it isn't JSON.
   */
  async sealApplicationText(json: Uint8Array): Promise<Uint8Array[]> {
    this.requireOpen();
    return this.writer.sealBytes(json, "application");
  }

  /** The same for a message of the secure transport itself. */
  sealControl(value: unknown): Promise<Uint8Array[]> {
    return this.sealJson(value, "control");
  }

  async sealAttachment(bytes: Uint8Array): Promise<Uint8Array[]> {
    this.requireOpen();
    return this.writer.sealBytes(bytes, "attachment");
  }

  /**
   * Takes the payload of one sealed envelope; the record that completes a message returns it. Who knows parts of what the
   * other end says may bring a reader that makes use of it.
   */
  async open(record: Uint8Array, read?: JsonReader): Promise<SecureSessionResult> {
    this.requireOpen();
    if (!(record instanceof Uint8Array) || record.length === 0)
      throw new TypeError("Invalid secure session record.");
    this.openingRecords++;
    this.openingBytes += record.length;
    try {
      if (
        this.openingRecords > MAX_SECURE_SESSION_QUEUE_RECORDS ||
        this.openingBytes > MAX_SECURE_SESSION_BUFFERED_BYTES
      )
        throw secureError("secure_session_backpressure_limit");
      return await this.read(record, read);
    } catch (error) {
      await this.close();
      throw error;
    } finally {
      this.openingRecords--;
      this.openingBytes -= record.length;
    }
  }

  /** Forgets unfinished messages and closes the channel. Further calls do nothing. */
  async close(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    this.reader.clear();
    await this.channel.close();
  }

  private async sealJson(value: unknown, kind: "application" | "control"): Promise<Uint8Array[]> {
    this.requireOpen();
    assertJsonValue(value);
    return this.writer.sealJson(value, kind);
  }

  private async read(record: Uint8Array, read?: JsonReader): Promise<SecureSessionResult> {
    const result = await this.reader.open(record);
    if (result.status === "incomplete") return { status: "incomplete" };
    const { kind, messageId, payload: bytes } = result;
    const message =
      kind === "attachment"
        ? { kind, messageId, bytes }
        : { kind, messageId, bytes, value: this.reader.decodeJson(result, read) };
    return { status: "complete", message };
  }

  private requireOpen(): void {
    if (this.closed) throw secureError("secure_session_closed");
  }
}
