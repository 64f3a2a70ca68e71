/*
 * Narrows replies of unknown type from the native crypto service to checked values. The readers
 * for a status and for a handle with its message take an object or its JSON text, and turn binary
 * fields into base64 whether they came as bytes or text. No state is kept between calls.
 */
import { isRecord } from "../../values/primitives.js";
import { encodeNativeBase64 } from "../base64.js";
import type { NativeHandleMessage, NativeStatus } from "./nativeCryptoTypes.js";

const UNAVAILABLE = "native-crypto-unavailable";

const invalidResponse = () => new TypeError("Invalid native cryptographic response.");

const parsed = (value: unknown): unknown => (typeof value === "string" ? JSON.parse(value) : value);

/**
 * Text passes through undecoded, so malformed base64 only shows where it is decoded later.
 */
const asBase64 = (value: unknown): string =>
  typeof value === "string" ? value : encodeNativeBase64(asBytes(value));

export function asString(value: unknown): string {
  if (typeof value !== "string") throw invalidResponse();
  return value;
}

export function asBoolean(value: unknown): boolean {
  if (typeof value !== "boolean") throw invalidResponse();
  return value;
}

export function asBytes(value: unknown): Uint8Array {
  // Bytes that came from another context are no instance of this one's class.
  if (!ArrayBuffer.isView(value)) throw invalidResponse();
  // The new view shares the reply's memory; without offset and length, a 4-byte view into a
  // 64-byte buffer would expose all 64.
  return value instanceof Uint8Array
    ? value
    : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
}

/** A whole number of 0 or more. */
export function asInteger(value: unknown): number {
  // 5n and "5" both become 5, while 2 ** 53 is refused because integers from there on are no
  // longer exact.
  const number = typeof value === "number" ? value : Number(value);
  if (!Number.isSafeInteger(number) || number < 0) throw invalidResponse();
  return number;
}

/** Anything but a record marked available means that there is no service; that is never a failure. */
export function asStatus(value: unknown): NativeStatus {
  const status = parsed(value);
  if (!isRecord(status)) return { available: false, reason: UNAVAILABLE };
  if (status.available !== true)
    return { available: false, reason: typeof status.reason === "string" ? status.reason : UNAVAILABLE };
  return {
    available: true,
    publicKeyBase64: asBase64(status.publicKeyBase64 ?? status.publicKey),
    fingerprintBase64: asBase64(status.fingerprintBase64 ?? status.fingerprint),
  };
}

export function asHandleMessage(value: unknown): NativeHandleMessage {
  const reply = parsed(value);
  if (!isRecord(reply)) throw invalidResponse();
  // The second name is read only when the first is null or undefined.
  return { handle: asString(reply.handle), messageBase64: asBase64(reply.messageBase64 ?? reply.message) };
}
