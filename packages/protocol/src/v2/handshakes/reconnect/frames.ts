import { isRecord } from "../../../values/primitives.js";
import { decodeNativeBase64 } from "../../base64.js";
import { secureError } from "../../errors.js";
import { isPaddedBase64, isSecureId } from "../../identifiers.js";
import { encodeUtf8, hasExactKeys, readCanonical, writeInOrder } from "../../strictText.js";

/** One message of the handshake between two devices that have paired before. */
export interface SecureReconnectFrame {
  readonly type: "reconnect.noise.request" | "reconnect.noise.response" | "reconnect.noise.finalization";
  readonly sessionId: string;
  readonly payloadBase64: string;
}

/** Many times what a message of the handshake needs. */
export const MAX_RECONNECT_FRAME_BYTES = 12_288;

const KEYS: readonly (keyof SecureReconnectFrame)[] = ["type", "sessionId", "payloadBase64"];

const TYPES: readonly unknown[] = [
  "reconnect.noise.request",
  "reconnect.noise.response",
  "reconnect.noise.finalization",
] satisfies SecureReconnectFrame["type"][];

const isPayload = (value: unknown): value is string => isPaddedBase64(value) && value.length > 0;

/** Whether the value is a reconnect frame, whatever the order of its keys. */
export const isSecureReconnectFrame = (value: unknown): value is SecureReconnectFrame =>
  isRecord(value) &&
  hasExactKeys(value, KEYS) &&
  TYPES.includes(value.type) &&
  isSecureId(value.sessionId) &&
  isPayload(value.payloadBase64);

/** The frame's one text. Throws a `TypeError` for anything that is no frame or is too large. */
export function encodeSecureReconnectFrame(frame: SecureReconnectFrame): string {
  if (!isSecureReconnectFrame(frame)) throw new TypeError("Invalid reconnect frame.");
  const text = writeInOrder(frame, KEYS);
  if (encodeUtf8(text).length > MAX_RECONNECT_FRAME_BYTES)
    throw new TypeError("Reconnect frame is too large.");
  return text;
}

/** The frame that the text or bytes stand for, or null for anything that the encoder would not write. */
export const decodeSecureReconnectFrame = (input: string | Uint8Array): SecureReconnectFrame | null =>
  readCanonical(input, MAX_RECONNECT_FRAME_BYTES, isSecureReconnectFrame, encodeSecureReconnectFrame);

/**
 * The payload of the expected frame of this session; for any other frame the reconnect has failed. It can be
 * decoded: one that the bridge refused would cost the step a handle that nobody releases.
 */
export function requireReconnectPayload(
  frame: SecureReconnectFrame,
  type: SecureReconnectFrame["type"],
  sessionId: string,
): string {
  if (frame.type !== type || frame.sessionId !== sessionId) throw secureError("reconnect_failed");
  decodeNativeBase64(frame.payloadBase64);
  return frame.payloadBase64;
}
