import { isRecord } from "../../values/primitives.js";
import {
  encodeSecurePairingFrame,
  isSecurePairingFrame,
  type SecurePairingFrame,
} from "../handshakes/pairing/frames.js";
import {
  encodeSecureReconnectFrame,
  isSecureReconnectFrame,
  type SecureReconnectFrame,
} from "../handshakes/reconnect/frames.js";
import { isRouteId } from "../identifiers.js";
import { decodeUtf8, encodeUtf8, readCanonical } from "../strictText.js";
import type { RawSocket } from "./rawSocket.js";

/** 64 KiB: the largest socket message of the protocol, in either form of the envelope. */
export const MAX_SECURE_WIRE_FRAME_BYTES = 65_536;

export const SECURE_WIRE_VERSION = 2;

interface Envelope<Kind extends string, Payload> {
  readonly version: typeof SECURE_WIRE_VERSION;
  readonly kind: Kind;
  /** The conversation on the socket that the message belongs to. */
  readonly routeId: string;
  readonly payload: Payload;
}

export type SealedEnvelope = Envelope<"sealed", Uint8Array>;
export type PairingEnvelope = Envelope<"pairing", SecurePairingFrame>;
export type ReconnectEnvelope = Envelope<"reconnect", SecureReconnectFrame>;

/** One socket message: a sealed record, or a frame of one of the two handshakes. */
export type SecureWireEnvelope = SealedEnvelope | PairingEnvelope | ReconnectEnvelope;

/** Sealed form: version, this mark, the route id's length in two bytes, the route id, the record. */
const SEALED_MARK = 0x03;
const SEALED_HEADER_BYTES = 4;

type HandshakeEnvelope = PairingEnvelope | ReconnectEnvelope;

/** The bytes of one socket message. Throws for an invalid envelope or one of more than 64 KiB. */
export function encodeSecureWireEnvelope(envelope: SecureWireEnvelope): Uint8Array<ArrayBuffer> {
  if (!isRouteId(envelope.routeId)) throw new TypeError("Invalid secure wire route.");
  if (envelope.version !== SECURE_WIRE_VERSION) throw new TypeError("Unsupported secure wire version.");
  const bytes = envelope.kind === "sealed" ? encodeSealed(envelope) : encodeUtf8(handshakeText(envelope));
  if (bytes.length > MAX_SECURE_WIRE_FRAME_BYTES) throw new RangeError("Secure wire frame is too large.");
  return bytes;
}

function encodeSealed({ routeId, payload }: SealedEnvelope): Uint8Array<ArrayBuffer> {
  if (!(payload instanceof Uint8Array) || payload.length === 0)
    throw new TypeError("Invalid sealed wire payload.");
  const bytes = new Uint8Array(SEALED_HEADER_BYTES + routeId.length + payload.length);
  bytes.set([SECURE_WIRE_VERSION, SEALED_MARK, routeId.length >> 8, routeId.length & 0xff]);
  bytes.set(encodeUtf8(routeId), SEALED_HEADER_BYTES);
  bytes.set(payload, SEALED_HEADER_BYTES + routeId.length);
  return bytes;
}

function handshakeText({ kind, routeId, payload }: HandshakeEnvelope): string {
  const frame = kind === "pairing" ? encodeSecurePairingFrame(payload) : encodeSecureReconnectFrame(payload);
  // A route id needs no escapes, and the frame is canonical JSON already.
  return `{"version":${SECURE_WIRE_VERSION},"kind":"${kind}","routeId":"${routeId}","payload":${frame}}`;
}

/** The envelope that the bytes stand for, or null for anything that the encoder would not write. */
export function decodeSecureWireEnvelope(bytes: Uint8Array): SecureWireEnvelope | null {
  if (!(bytes instanceof Uint8Array) || bytes.length > MAX_SECURE_WIRE_FRAME_BYTES) return null;
  if (bytes[0] !== SECURE_WIRE_VERSION || bytes[1] !== SEALED_MARK) {
    const envelope = readCanonical(bytes, MAX_SECURE_WIRE_FRAME_BYTES, isHandshakeEnvelope, handshakeText);
    return envelope && Object.freeze(envelope);
  }
  try {
    return decodeSealed(bytes);
  } catch {
    return null; // the route id is no UTF-8
  }
}

function decodeSealed(bytes: Uint8Array): SecureWireEnvelope | null {
  const start = SEALED_HEADER_BYTES + ((bytes[2]! << 8) | bytes[3]!);
  if (start >= bytes.length) return null;
  const routeId = decodeUtf8(bytes.subarray(SEALED_HEADER_BYTES, start));
  if (!isRouteId(routeId)) return null;
  // Copied: the socket may use its buffer again.
  const payload = new Uint8Array(bytes.subarray(start));
  return Object.freeze({ version: SECURE_WIRE_VERSION, kind: "sealed", routeId, payload });
}

/** Leaves the version and further keys to the comparison with the one text that the envelope may have. */
const isHandshakeEnvelope = (value: unknown): value is HandshakeEnvelope =>
  isRecord(value) &&
  isRouteId(value.routeId) &&
  (value.kind === "pairing"
    ? isSecurePairingFrame(value.payload)
    : value.kind === "reconnect" && isSecureReconnectFrame(value.payload));

type Sender = Pick<RawSocket, "send">;

export const sendPairingFrame = (raw: Sender, routeId: string, payload: SecurePairingFrame): void =>
  raw.send(encodeSecureWireEnvelope({ version: 2, kind: "pairing", routeId, payload }));

export const sendReconnectFrame = (raw: Sender, routeId: string, payload: SecureReconnectFrame): void =>
  raw.send(encodeSecureWireEnvelope({ version: 2, kind: "reconnect", routeId, payload }));

/** Sends the records of one message, each in an envelope of its own. */
export function sendSealedRecords(raw: Sender, routeId: string, records: readonly Uint8Array[]): void {
  for (const payload of records)
    raw.send(encodeSecureWireEnvelope({ version: 2, kind: "sealed", routeId, payload }));
}
