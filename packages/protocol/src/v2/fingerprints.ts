import { decodeNativeBase64 } from "./base64.js";

const FINGERPRINT_BYTES = 16;

/** Returns the fingerprint, or throws when it isn't padded base64 of 16 bytes. */
export function requireFingerprint(value: string): string {
  if (decodeNativeBase64(value).length !== FINGERPRINT_BYTES)
    throw new TypeError("Invalid enrolled device fingerprint.");
  return value;
}

/** Compares without an early exit, so that the time taken tells nothing. Throws for malformed base64. */
export function fingerprintsMatch(actual: Uint8Array, expectedBase64: string): boolean {
  const expected = decodeNativeBase64(expectedBase64);
  if (actual.length !== expected.length) return false;
  let difference = 0;
  for (let at = 0; at < actual.length; at++) difference |= actual[at]! ^ expected[at]!;
  return difference === 0;
}
