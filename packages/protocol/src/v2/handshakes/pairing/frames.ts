import { isRecord } from "../../../values/primitives.js";
import { decodeNativeBase64 } from "../../base64.js";
import { isFingerprint } from "../../crypto/fingerprints.js";
import { secureError } from "../../errors.js";
import { isPaddedBase64, isSecureId } from "../../identifiers.js";
import { encodeUtf8, hasExactKeys, readCanonical, writeInOrder } from "../../strictText.js";

/** The joining device asks for the six-digit pairing that its code names. */
export interface PairingApprovalRequestFrame {
  readonly type: "pairing.manual.approval.request" | "pairing.manual.request";
  readonly invitationId: string;
  readonly clientDeviceId: string;
}

/** The inviting device's answer: who it is, and until when its code holds (milliseconds since 1970). */
export interface PairingApprovalOfferFrame {
  readonly type: "pairing.manual.approval.offer" | "pairing.manual.offer";
  readonly invitationId: string;
  readonly serverDeviceId: string;
  readonly serverFingerprint: string;
  readonly expiresAt: number;
}

export interface PairingOpaqueRequestFrame {
  readonly type: "pairing.opaque.request";
  readonly invitationId: string;
  readonly clientDeviceId: string;
  readonly payloadBase64: string;
}

export interface PairingOpaqueFinalizationFrame {
  readonly type: "pairing.opaque.finalization";
  readonly invitationId: string;
  readonly finalizationBase64: string;
  readonly noiseMessage1Base64: string;
}

export interface PairingPayloadFrame {
  readonly type: "pairing.opaque.response" | "pairing.noise.response" | "pairing.noise.finalization";
  readonly invitationId: string;
  readonly payloadBase64: string;
}

/** Every message of the pairing handshake, told apart by `type`. */
export type SecurePairingFrame =
  | PairingApprovalRequestFrame
  | PairingApprovalOfferFrame
  | PairingOpaqueRequestFrame
  | PairingOpaqueFinalizationFrame
  | PairingPayloadFrame;

/** Several times what any message of the exchange needs. */
export const MAX_SECURE_PAIRING_PAYLOAD_BASE64 = 8192;

/** Room for the largest frame, which carries two payloads. */
export const MAX_SECURE_PAIRING_FRAME_BYTES = 24_576;

/** The keys of each frame in the order in which they are written. */
const KEYS: Readonly<Record<SecurePairingFrame["type"], readonly string[]>> = {
  "pairing.manual.approval.request": ["type", "invitationId", "clientDeviceId"],
  "pairing.manual.approval.offer": [
    "type",
    "invitationId",
    "serverDeviceId",
    "serverFingerprint",
    "expiresAt",
  ],
  "pairing.opaque.request": ["type", "invitationId", "clientDeviceId", "payloadBase64"],
  "pairing.opaque.response": ["type", "invitationId", "payloadBase64"],
  "pairing.opaque.finalization": ["type", "invitationId", "finalizationBase64", "noiseMessage1Base64"],
  "pairing.noise.response": ["type", "invitationId", "payloadBase64"],
  "pairing.noise.finalization": ["type", "invitationId", "payloadBase64"],
  "pairing.manual.request": ["type", "invitationId", "clientDeviceId"],
  "pairing.manual.offer": ["type", "invitationId", "serverDeviceId", "serverFingerprint", "expiresAt"],
};

const isPayload = (value: unknown): value is string =>
  isPaddedBase64(value) && value.length > 0 && value.length <= MAX_SECURE_PAIRING_PAYLOAD_BASE64;

const FIELD_RULES: Readonly<Record<string, (value: unknown) => boolean>> = {
  type: (value) => typeof value === "string",
  invitationId: isSecureId,
  clientDeviceId: isSecureId,
  serverDeviceId: isSecureId,
  serverFingerprint: isFingerprint,
  expiresAt: (value) => Number.isSafeInteger(value) && (value as number) > 0,
  payloadBase64: isPayload,
  finalizationBase64: isPayload,
  noiseMessage1Base64: isPayload,
};

const keysOf = (type: unknown): readonly string[] | null =>
  typeof type === "string" && Object.hasOwn(KEYS, type) ? KEYS[type as SecurePairingFrame["type"]] : null;

/** Whether the value is a pairing frame, whatever the order of its keys. */
export function isSecurePairingFrame(value: unknown): value is SecurePairingFrame {
  if (!isRecord(value)) return false;
  const keys = keysOf(value.type);
  return keys !== null && hasExactKeys(value, keys) && keys.every((key) => FIELD_RULES[key]!(value[key]));
}

/** The frame's one text. Throws a `TypeError` for anything that is no frame or is too large. */
export function encodeSecurePairingFrame(frame: SecurePairingFrame): string {
  if (!isSecurePairingFrame(frame)) throw new TypeError("Invalid secure pairing frame.");
  const text = writeInOrder(frame, KEYS[frame.type]);
  if (encodeUtf8(text).length > MAX_SECURE_PAIRING_FRAME_BYTES)
    throw new TypeError("Secure pairing frame is too large.");
  return text;
}

/** The frame that the text or bytes stand for, or null for anything that the encoder would not write. */
export const decodeSecurePairingFrame = (input: string | Uint8Array): SecurePairingFrame | null =>
  readCanonical(input, MAX_SECURE_PAIRING_FRAME_BYTES, isSecurePairingFrame, encodeSecurePairingFrame);

/** Returns the payload, or throws when it isn't padded base64 of at most 8192 characters. */
export function requirePayload(value: string): string {
  if (!isPayload(value)) throw new TypeError("Invalid secure pairing payload.");
  return value;
}

type FrameOf<Type extends SecurePairingFrame["type"]> = Extract<SecurePairingFrame, { type: Type }> & {
  readonly type: Type;
};

const payloadsOf = (frame: SecurePairingFrame): string[] =>
  "payloadBase64" in frame
    ? [frame.payloadBase64]
    : "finalizationBase64" in frame
      ? [frame.finalizationBase64, frame.noiseMessage1Base64]
      : [];

/**
 * Returns the frame when it is the expected one of this invitation; otherwise the pairing has failed. Its
 * payloads can be decoded: one that the bridge refused would cost the step a handle that nobody releases.
 */
export function requireFrame<Type extends SecurePairingFrame["type"]>(
  frame: SecurePairingFrame,
  type: Type,
  invitationId: string,
): FrameOf<Type> {
  if (frame.type !== type || frame.invitationId !== invitationId) throw secureError("pairing_failed");
  for (const payload of payloadsOf(frame)) decodeNativeBase64(requirePayload(payload));
  return frame as FrameOf<Type>;
}
