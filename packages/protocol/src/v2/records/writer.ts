import { timeStage } from "../../syncTiming.js";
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

/** Cuts messages into chunks and seals each as a record. */
export class SecureRecordWriter {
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
    const records: Uint8Array[] = [];
    let frame = writeFrame(0);
    while (records.length < chunkCount) {
      const plaintext = frame;
      const sealing = timeStage("native.sealRecord", () => this.channel.seal(plaintext));
      // Records are sealed one at a time, in another thread; meanwhile the next one is written.
      if (records.length + 1 < chunkCount) frame = writeFrame(records.length + 1);
      records.push(await sealing);
    }
    return records;
  }
}

const messageTooLarge = () => new RangeError("Secure application message is too large.");
