import { isWholeNumber } from "../../values/primitives.js";
import { decodeBase64Characters, encodeNativeBase64 } from "../base64.js";
import { isRouteId } from "../identifiers.js";
import { decodeUtf8, joinAscii } from "../strictText.js";

/** The program's own JSON, raw bytes, or the JSON of the secure transport itself. */
export type SecureRecordKind = "application" | "attachment" | "control";

/** What one sealed record holds: one chunk of a message. On its way it is JSON, with the payload in base64. */
export interface SecureRecordFrame {
  readonly kind: SecureRecordKind;
  readonly messageId: string;
  readonly chunkIndex: number;
  readonly chunkCount: number;
  readonly totalBytes: number;
  readonly payload: Uint8Array;
}

export const SECURE_RECORD_VERSION = 2;

/** Bytes of a message in each chunk but the last; as base64 they still fit a plaintext and a socket message. */
export const DEFAULT_SECURE_RECORD_PAYLOAD_BYTES = 32_768;

/** 48 KiB: what the channel seals at once. */
export const MAX_SECURE_RECORD_PLAINTEXT_BYTES = 49_152;

/** 16 MiB: the largest JSON message. Attachment messages have no limit of their own. */
export const MAX_SECURE_APPLICATION_MESSAGE_BYTES = 16_777_216;

/** What follows the payload. */
const END = '"}';

const KINDS: readonly unknown[] = ["application", "attachment", "control"] satisfies SecureRecordKind[];

export const isRecordKind = (value: unknown): value is SecureRecordKind => KINDS.includes(value);

/** The only number of chunks in which a message of this size may come; an empty one has one empty chunk. */
export const chunkCountOf = (totalBytes: number): number =>
  Math.max(1, Math.ceil(totalBytes / DEFAULT_SECURE_RECORD_PAYLOAD_BYTES));

/**
 * Whether the frame's numbers agree with one another and with the payload, so that a peer can't make the reader hold
 * more pieces or bytes than it declares.
 */
export function isSecureRecordFrame(frame: SecureRecordFrame): boolean {
  const { kind, messageId, chunkIndex, chunkCount, totalBytes, payload } = frame;
  return (
    isRecordKind(kind) &&
    isRouteId(messageId) &&
    isWholeNumber(totalBytes) &&
    isWholeNumber(chunkIndex) &&
    chunkCount === chunkCountOf(totalBytes) &&
    chunkIndex < chunkCount &&
    (kind === "attachment" || totalBytes <= MAX_SECURE_APPLICATION_MESSAGE_BYTES) &&
    payload.length ===
      Math.min(
        DEFAULT_SECURE_RECORD_PAYLOAD_BYTES,
        totalBytes - chunkIndex * DEFAULT_SECURE_RECORD_PAYLOAD_BYTES,
      )
  );
}

/** The frame's bytes. Throws for anything that is no frame. */
export function encodeSecureRecordFrame(frame: SecureRecordFrame): Uint8Array {
  if (!isSecureRecordFrame(frame)) throw new TypeError("Invalid secure record frame.");
  const { kind, messageId, chunkIndex, chunkCount, totalBytes, payload } = frame;
  // None of the texts needs an escape. The general JSON writer takes longer over the payload.
  return joinAscii([
    `{"version":${SECURE_RECORD_VERSION},"kind":"${kind}","messageId":"${messageId}",` +
      `"chunkIndex":${chunkIndex},"chunkCount":${chunkCount},"totalBytes":${totalBytes},"payloadBase64":"`,
    encodeNativeBase64(payload),
    END,
  ]);
}

/** All that comes before the payload, in its only form. Reading it as JSON would take longer over the payload. */
const HEADER =
  /^\{"version":2,"kind":"(\w+)","messageId":"([\w-]+)","chunkIndex":(0|[1-9]\d*),"chunkCount":([1-9]\d*),"totalBytes":(0|[1-9]\d*),"payloadBase64":"/;
/** Above the longest header. */
const MAX_HEADER_BYTES = 384;

/** The frame that the bytes stand for, or null for anything that the encoder would not write. */
export function decodeSecureRecordFrame(bytes: Uint8Array): SecureRecordFrame | null {
  if (!(bytes instanceof Uint8Array) || bytes.length > MAX_SECURE_RECORD_PLAINTEXT_BYTES) return null;
  try {
    const start = decodeUtf8(bytes.subarray(0, MAX_HEADER_BYTES));
    const [header, kind, messageId, ...numbers] = HEADER.exec(start) ?? [];
    const end = bytes.length - END.length;
    if (header === undefined || header.length > end || decodeUtf8(bytes.subarray(end)) !== END) return null;
    const [chunkIndex, chunkCount, totalBytes] = numbers.map(Number);
    const payload =
      header.length === end ? new Uint8Array(0) : decodeBase64Characters(bytes.subarray(header.length, end));
    const frame = { kind, messageId, chunkIndex, chunkCount, totalBytes, payload } as SecureRecordFrame;
    return isSecureRecordFrame(frame) ? frame : null;
  } catch {
    return null; // no UTF-8, or no base64
  }
}
