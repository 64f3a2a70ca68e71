import { getBase64ByteLength, isRecord, isWholeNumber } from "../../values/primitives.js";
import { isRouteId } from "../identifiers.js";
import { encodeUtf8, hasExactKeys, readCanonical } from "../strictText.js";

/** The program's own JSON, raw bytes, or the JSON of the secure transport itself. */
export type SecureRecordKind = "application" | "attachment" | "control";

/** The plaintext of one sealed record: one chunk of a message. */
export interface SecureRecordFrame {
  readonly version: 2;
  readonly kind: SecureRecordKind;
  readonly messageId: string;
  readonly chunkIndex: number;
  readonly chunkCount: number;
  readonly totalBytes: number;
  readonly payloadBase64: string;
}

export const SECURE_RECORD_VERSION = 2;

/** Bytes of a message in each chunk but the last; as base64 they still fit a plaintext and a socket message. */
export const DEFAULT_SECURE_RECORD_PAYLOAD_BYTES = 32_768;

/** 48 KiB: what the channel seals at once. */
export const MAX_SECURE_RECORD_PLAINTEXT_BYTES = 49_152;

/** 16 MiB: the largest JSON message. Attachment messages have no limit of their own. */
export const MAX_SECURE_APPLICATION_MESSAGE_BYTES = 16_777_216;

const KEYS: readonly (keyof SecureRecordFrame)[] = [
  "version",
  "kind",
  "messageId",
  "chunkIndex",
  "chunkCount",
  "totalBytes",
  "payloadBase64",
];

const KINDS: readonly unknown[] = ["application", "attachment", "control"] satisfies SecureRecordKind[];

export const isRecordKind = (value: unknown): value is SecureRecordKind => KINDS.includes(value);

/** The only number of chunks in which a message of this size may come; an empty one has one empty chunk. */
export const chunkCountOf = (totalBytes: number): number =>
  Math.max(1, Math.ceil(totalBytes / DEFAULT_SECURE_RECORD_PAYLOAD_BYTES));

/**
 * Whether the value is a record frame. Its numbers must agree with one another and with the payload, so
 * that a peer can't make the reader hold more pieces or bytes than it declares.
 */
export function isSecureRecordFrame(value: unknown): value is SecureRecordFrame {
  if (!isRecord(value) || !hasExactKeys(value, KEYS)) return false;
  const { version, kind, messageId, chunkIndex, chunkCount, totalBytes, payloadBase64 } = value;
  if (version !== SECURE_RECORD_VERSION || !isRecordKind(kind) || !isRouteId(messageId)) return false;
  if (!isWholeNumber(totalBytes) || !isWholeNumber(chunkIndex) || chunkCount !== chunkCountOf(totalBytes))
    return false;
  if (kind !== "attachment" && totalBytes > MAX_SECURE_APPLICATION_MESSAGE_BYTES) return false;
  const chunkBytes = Math.min(
    DEFAULT_SECURE_RECORD_PAYLOAD_BYTES,
    totalBytes - chunkIndex * DEFAULT_SECURE_RECORD_PAYLOAD_BYTES,
  );
  return (
    chunkIndex < chunkCount &&
    typeof payloadBase64 === "string" &&
    getBase64ByteLength(payloadBase64) === chunkBytes
  );
}

// None of the texts in a valid frame needs an escape. The general JSON writer takes longer over the payload.
const frameText = (frame: SecureRecordFrame): string =>
  `{"version":${frame.version},"kind":"${frame.kind}","messageId":"${frame.messageId}",` +
  `"chunkIndex":${frame.chunkIndex},"chunkCount":${frame.chunkCount},"totalBytes":${frame.totalBytes},` +
  `"payloadBase64":"${frame.payloadBase64}"}`;

/** The frame's bytes. Throws for anything that is no frame. */
export function encodeSecureRecordFrame(frame: SecureRecordFrame): Uint8Array {
  if (!isSecureRecordFrame(frame)) throw new TypeError("Invalid secure record frame.");
  const bytes = encodeUtf8(frameText(frame));
  if (bytes.length > MAX_SECURE_RECORD_PLAINTEXT_BYTES)
    throw new RangeError("Secure record plaintext is too large.");
  return bytes;
}

/** The frame that the bytes stand for, or null for anything that the encoder would not write. */
export const decodeSecureRecordFrame = (bytes: Uint8Array): SecureRecordFrame | null =>
  bytes instanceof Uint8Array
    ? readCanonical(bytes, MAX_SECURE_RECORD_PLAINTEXT_BYTES, isSecureRecordFrame, frameText)
    : null;
