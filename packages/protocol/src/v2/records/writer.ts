import { timeStage } from "../../syncTiming.js";
import { OrderedPipeline } from "../../values/orderedPipeline.js";
import { isRouteId } from "../identifiers.js";
import { encodeUtf8 } from "../strictText.js";
import {
  chunkCountOf,
  DEFAULT_SECURE_RECORD_PAYLOAD_BYTES,
  encodeSecureRecordFrame,
  isRecordKind,
  MAX_SECURE_APPLICATION_MESSAGE_BYTES,
  type SecureRecordKind,
} from "./frame.js";

export interface RecordSealer {
  seal(plaintext: Uint8Array): Promise<Uint8Array>;
}

/** Records that may be sealing at once: the way to the other thread and back takes longer than sealing. */
const MAX_RECORDS_UNDER_WAY = 8;

/**
 * Cuts messages into chunks and seals each as a record. Messages may be given while earlier ones are still being sealed:
 * the channel, which numbers its records, gets all of one before those of the next.
 */
export class SecureRecordWriter {
  private readonly sealing = new OrderedPipeline(MAX_RECORDS_UNDER_WAY);

  constructor(
    private readonly channel: RecordSealer,
    private readonly createMessageId: () => string,
    private readonly payloadBytes = DEFAULT_SECURE_RECORD_PAYLOAD_BYTES,
  ) {
    if (payloadBytes !== DEFAULT_SECURE_RECORD_PAYLOAD_BYTES)
      throw new TypeError("Invalid secure record payload size.");
  }

  /** The sealed records of the value's JSON, in order. */
  async sealJson(value: unknown, kind: SecureRecordKind = "application"): Promise<Uint8Array[]> {
    const payload = encodeUtf8(JSON.stringify(value));
    if (payload.length > MAX_SECURE_APPLICATION_MESSAGE_BYTES) throw messageTooLarge();
    return this.sealBytes(payload, kind);
  }

  /** The sealed records of the bytes, in order. A failure discards those already sealed. */
  async sealBytes(payload: Uint8Array, kind: SecureRecordKind): Promise<Uint8Array[]> {
    if (!(payload instanceof Uint8Array)) throw new TypeError("Invalid secure record payload.");
    const totalBytes = payload.length;
    if (kind !== "attachment" && totalBytes > MAX_SECURE_APPLICATION_MESSAGE_BYTES) throw messageTooLarge();
    if (!isRecordKind(kind)) throw new TypeError("Invalid secure record kind.");
    const messageId = this.createMessageId();
    if (!isRouteId(messageId)) throw new TypeError("Invalid secure message identifier.");

    const chunkCount = chunkCountOf(totalBytes);
    const writeFrame = (chunkIndex: number): Uint8Array => {
      const start = chunkIndex * this.payloadBytes;
      const chunk = payload.subarray(start, start + this.payloadBytes);
      return encodeSecureRecordFrame({ kind, messageId, chunkIndex, chunkCount, totalBytes, payload: chunk });
    };
    const seal = (_: unknown, index: number) =>
      this.sealing.run(() => {
        const plaintext = writeFrame(index);
        return timeStage("native.sealRecord", () => this.channel.seal(plaintext));
      });
    return Promise.all(Array.from({ length: chunkCount }, seal));
  }
}

const messageTooLarge = () => new RangeError("Secure application message is too large.");
