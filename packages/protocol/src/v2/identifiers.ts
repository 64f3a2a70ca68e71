import { getBase64ByteLength } from "../values/primitives.js";

/** Names a conversation on a socket, an invitation or a sealed message. */
export const isRouteId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{16,128}$/.test(value);

/** A device or session id as transcripts and profiles carry it. */
export const isSecureId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(value);

/** 32 bytes in unpadded base64url: a relay secret or the digest that stands for one. */
export const isSecretToken = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{43}$/.test(value);

/** The token under which the cloud relay knows one device. */
export const isPeerToken = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{22,43}$/.test(value);

/** A device's 16-byte key fingerprint in padded base64. */
export const isFingerprintText = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9+/]{22}==$/.test(value);

/** Standard base64 with its padding; the empty text counts. Spare bits of the last character aren't tested. */
export const isPaddedBase64 = (value: unknown): value is string =>
  typeof value === "string" && getBase64ByteLength(value) !== null;

/** Returns the device, session or invitation id, or throws when it is malformed. */
export function requireId(value: string): string {
  if (!isSecureId(value)) throw new TypeError("Invalid secure identifier.");
  return value;
}
