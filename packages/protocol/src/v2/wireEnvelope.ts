/*
 * Translates between envelopes and the bytes of one socket message. Sealed records get a short
 * binary header, followed by route id and record; handshake frames travel as JSON text. Encoding
 * throws on bad input, while decoding answers null. For JSON the decoder builds the text again
 * with the encoder's handshakeText and compares, so an envelope has just one accepted spelling.
 */
import { isRecord } from "../values/primitives.js";
import { isRouteId } from "./identifiers.js";
import { decodeSecurePairingFrame, encodeSecurePairingFrame } from "./securePairing/frames.js";
import type { SecurePairingFrame } from "./securePairing/types.js";
import { decodeSecureReconnectFrame, encodeSecureReconnectFrame } from "./secureReconnect/frames.js";
import type { SecureReconnectFrame } from "./secureReconnect/types.js";
import { decodeUtf8, encodeUtf8, hasExactKeys } from "./strictText.js";
import {
  MAX_SECURE_WIRE_FRAME_BYTES,
  SECURE_WIRE_VERSION,
  type SealedEnvelope,
  type SecureWireEnvelope,
} from "./wireEnvelopeTypes.js";

/** Sealed form: version, this mark, the route id's length in two bytes, the route id, the record. */
const SEALED_MARK = 0x03;
/**
 * One byte each for version and mark, two for the length.
 */
const SEALED_HEADER_BYTES = 4;

const HANDSHAKE_KEYS = ["version", "kind", "routeId", "payload"];

/** The bytes of one socket message. Throws for an invalid envelope or one of more than 64 KiB. */
export function encodeSecureWireEnvelope(envelope: SecureWireEnvelope): Uint8Array {
  if (!isRouteId(envelope.routeId)) throw new TypeError("Invalid secure wire route.");
  if (envelope.version !== SECURE_WIRE_VERSION) throw new TypeError("Unsupported secure wire version.");
  const bytes = envelope.kind === "sealed" ? encodeSealed(envelope) : encodeUtf8(handshakeText(envelope));
  // Measured after encoding, so header and route id count too: with a route id of 36 characters a
  // sealed record may have 65,536 − 4 − 36 = 65,496 bytes.
  if (bytes.length > MAX_SECURE_WIRE_FRAME_BYTES) throw new RangeError("Secure wire frame is too large.");
  return bytes;
}

function encodeSealed({ routeId, payload }: SealedEnvelope): Uint8Array {
  if (!(payload instanceof Uint8Array) || payload.length === 0)
    throw new TypeError("Invalid sealed wire payload.");
  const bytes = new Uint8Array(SEALED_HEADER_BYTES + routeId.length + payload.length);
  // High byte first: a length of 300 would be written as 1 and 44, and decodeSealed reads back 1 ×
  // 256 + 44. The length counts characters, so it relies on route ids that take one byte per
  // character in UTF-8.
  bytes.set([SECURE_WIRE_VERSION, SEALED_MARK, routeId.length >> 8, routeId.length & 0xff]);
  bytes.set(encodeUtf8(routeId), SEALED_HEADER_BYTES);
  bytes.set(payload, SEALED_HEADER_BYTES + routeId.length);
  return bytes;
}

function handshakeText({ kind, routeId, payload }: Exclude<SecureWireEnvelope, SealedEnvelope>): string {
  const frame =
    kind === "pairing"
      ? encodeSecurePairingFrame(payload as SecurePairingFrame)
      : encodeSecureReconnectFrame(payload as SecureReconnectFrame);
  // A route id needs no escapes, and the frame is canonical JSON already.
  return `{"version":${SECURE_WIRE_VERSION},"kind":"${kind}","routeId":"${routeId}","payload":${frame}}`;
}

/** The envelope that the bytes stand for, or null for anything that the encoder would not write. */
export function decodeSecureWireEnvelope(bytes: Uint8Array): SecureWireEnvelope | null {
  if (!(bytes instanceof Uint8Array) || bytes.length > MAX_SECURE_WIRE_FRAME_BYTES) return null;
  try {
    // Handshake text starts with "{", byte 0x7B, so it can't be mistaken for the sealed form.
    return bytes[0] === SECURE_WIRE_VERSION && bytes[1] === SEALED_MARK
      ? decodeSealed(bytes)
      : decodeHandshake(decodeUtf8(bytes));
  } catch {
    return null;
  }
}

function decodeSealed(bytes: Uint8Array): SecureWireEnvelope | null {
  const start = SEALED_HEADER_BYTES + ((bytes[2]! << 8) | bytes[3]!);
  // The record needs at least one byte, as in encodeSealed. Input shorter than the header ends
  // here as well: missing bytes count as 0, so start is at least 4.
  if (start >= bytes.length) return null;
  const routeId = decodeUtf8(bytes.subarray(SEALED_HEADER_BYTES, start));
  if (!isRouteId(routeId)) return null;
  // Copied: the socket may use its buffer again.
  const payload = new Uint8Array(bytes.subarray(start));
  return Object.freeze({ version: SECURE_WIRE_VERSION, kind: "sealed", routeId, payload });
}

function decodeHandshake(text: string): SecureWireEnvelope | null {
  const value: unknown = JSON.parse(text);
  if (!isRecord(value) || !hasExactKeys(value, HANDSHAKE_KEYS)) return null;
  const { version, kind, routeId } = value;
  if (version !== SECURE_WIRE_VERSION || !isRouteId(routeId)) return null;
  const payload = JSON.stringify(value.payload);
  const envelope = handshakeEnvelope(kind, routeId, payload);
  // JSON.parse accepts extra spaces and any key order, but the rebuilt text has neither, so a text
  // with a space after "version": is refused here.
  return envelope && handshakeText(envelope) === text ? Object.freeze(envelope) : null;
}

function handshakeEnvelope(kind: unknown, routeId: string, payloadText: string) {
  const version = SECURE_WIRE_VERSION;
  if (kind === "pairing") {
    const payload = decodeSecurePairingFrame(payloadText);
    return payload && ({ version, kind, routeId, payload } as const);
  }
  if (kind === "reconnect") {
    const payload = decodeSecureReconnectFrame(payloadText);
    return payload && ({ version, kind, routeId, payload } as const);
  }
  // A JSON text of kind "sealed" ends here too, since sealed records have only the binary form.
  return null;
}
