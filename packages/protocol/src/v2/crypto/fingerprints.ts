import { decodeNativeBase64 } from "../base64.js";

const FINGERPRINT_BYTES = 16;

/** The 16 bytes of a fingerprint in padded base64. Throws for malformed base64, or the refusal for another length. */
export function decodeFingerprint(value: string, refusal: string): Uint8Array {
  const bytes = decodeNativeBase64(value);
  if (bytes.length !== FINGERPRINT_BYTES) throw new TypeError(refusal);
  return bytes;
}

/** Returns the fingerprint, or throws when it isn't padded base64 of 16 bytes. */
export function requireFingerprint(value: string): string {
  decodeFingerprint(value, "Invalid enrolled device fingerprint.");
  return value;
}

/** Whether the value is padded base64 of 16 bytes: the last digit before the padding carries two bits. */
export const isFingerprint = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9+/]{21}[AQgw]==$/.test(value);

/** Compares without an early exit, so that the time taken tells nothing. Throws for malformed base64. */
export function fingerprintsMatch(actual: Uint8Array, expectedBase64: string): boolean {
  const expected = decodeNativeBase64(expectedBase64);
  if (actual.length !== expected.length) return false;
  let difference = 0;
  for (let at = 0; at < actual.length; at++) difference |= actual[at]! ^ expected[at]!;
  return difference === 0;
}
