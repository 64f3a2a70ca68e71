import type { SecurePairingFrame } from "../handshakes/pairing/types.js";
import type { SecureReconnectFrame } from "../handshakes/reconnect/types.js";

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
