/*
 * Gives callers a typed method for each native crypto operation, built on two host functions: one
 * reads the status, the other runs an operation by name. A call puts its base64 messages into the
 * form that the host takes, awaits the reply and hands it to one of the `as…` functions below,
 * which returns a plain value or throws. No state is kept here: a handle from one reply has to be
 * passed in again by the caller for the next step.
 */
import { timeStage } from "../../syncTiming.js";
import { isRecord } from "../../values/primitives.js";
import { decodeNativeBase64, encodeNativeBase64 } from "../base64.js";
import type {
  BinaryArguments,
  NativeHandleMessage,
  NativeStatus,
  VantorelNativeCrypto,
} from "./nativeCryptoTypes.js";

/**
 * The operations of the native crypto service over two functions of the hosting process. Replies are
 * normalised; failures of both functions pass through unchanged.
 */
export function createVantorelNativeCrypto(
  readStatus: () => Promise<unknown>,
  invoke: (operation: string, args?: readonly unknown[]) => Promise<unknown>,
  binaryArguments: BinaryArguments,
): VantorelNativeCrypto {
  // Converts messages and fingerprints only; secrets, transcripts and handles go to the host as
  // they are. With "uint8array", malformed or empty base64 throws here, so `invoke` is never
  // reached.
  const message = (base64: string) =>
    binaryArguments === "uint8array" ? decodeNativeBase64(base64) : base64;

  // Both channel directions take this path, with raw bytes in and out. The reply must be bytes: a
  // base64 text is refused here, though handshake messages may come as one.
  async function passThroughChannel(
    operation: string,
    handle: string,
    bytes: Uint8Array,
  ): Promise<Uint8Array> {
    // With "uint8array" the caller's own array is handed on, not a copy.
    const argument = timeStage("native.bridgeEncode", () =>
      binaryArguments === "base64" ? encodeNativeBase64(bytes) : bytes,
    );
    const reply = await timeStage("native.bridgeInvoke", () => invoke(operation, [handle, argument]));
    return timeStage("native.bridgeDecode", () => asBytes(reply));
  }

  return {
    status: async () => asStatus(await readStatus()),
    generatePairingCode: async () => asString(await invoke("generatePairingCode")),
    generateQrSecret: async () => asString(await invoke("generateQrSecret")),
    qrSecretCommitment: async (secret) => asString(await invoke("qrSecretCommitment", [secret])),

    createInvitation: async (secret, invitationId, serverDeviceId) =>
      asString(await invoke("createInvitation", [secret, invitationId, serverDeviceId])),
    invitationBeginLogin: async (handle, request, transcript) =>
      asHandleMessage(await invoke("invitationBeginLogin", [handle, message(request), transcript])),
    invitationMarkConsumed: async (handle) => {
      // The reply is dropped, but the await still passes a failure on to the caller.
      await invoke("invitationMarkConsumed", [handle]);
    },
    invitationRemainingAttempts: async (handle) =>
      asInteger(await invoke("invitationRemainingAttempts", [handle])),

    clientStart: async (secret, transcript) =>
      asHandleMessage(await invoke("clientStart", [secret, transcript])),
    clientFinish: async (handle, response) =>
      asHandleMessage(await invoke("clientFinish", [handle, message(response)])),
    serverFinish: async (handle, finalization) =>
      asString(await invoke("serverFinish", [handle, message(finalization)])),

    clientNoiseStart: async (handle) => asHandleMessage(await invoke("clientNoiseStart", [handle])),
    serverNoiseStart: async (handle, message1) =>
      asHandleMessage(await invoke("serverNoiseStart", [handle, message(message1)])),
    clientNoiseFinish: async (handle, message2) =>
      asHandleMessage(await invoke("clientNoiseFinish", [handle, message(message2)])),
    serverNoiseFinish: async (handle, message3) =>
      asString(await invoke("serverNoiseFinish", [handle, message(message3)])),

    reconnectInitiatorStart: async (transcript) =>
      asHandleMessage(await invoke("reconnectInitiatorStart", [transcript])),
    reconnectResponderStart: async (transcript, message1) =>
      asHandleMessage(await invoke("reconnectResponderStart", [transcript, message(message1)])),
    // The fingerprint takes the same form as the message beside it, bytes or base64.
    reconnectInitiatorFinish: async (handle, message2, fingerprint) =>
      asHandleMessage(
        await invoke("reconnectInitiatorFinish", [handle, message(message2), message(fingerprint)]),
      ),
    reconnectResponderFinish: async (handle, message3, fingerprint) =>
      asString(await invoke("reconnectResponderFinish", [handle, message(message3), message(fingerprint)])),

    channelSeal: (handle, plaintext) => passThroughChannel("channelSeal", handle, plaintext),
    channelOpen: (handle, record) => passThroughChannel("channelOpen", handle, record),
    channelPeerFingerprint: async (handle) => asBytes(await invoke("channelPeerFingerprint", [handle])),
    dropHandle: async (handle) => asBoolean(await invoke("dropHandle", [handle])),
  };
}

const UNAVAILABLE = "native-crypto-unavailable";

/**
 * A function, so that each failure gets its own error and stack trace.
 */
const invalidResponse = () => new TypeError("Invalid native cryptographic response.");

/**
 * Structured replies may come as JSON text or as objects.
 */
const parsed = (value: unknown): unknown => (typeof value === "string" ? JSON.parse(value) : value);

/**
 * A text is taken to be base64 already and isn't checked; bytes become padded standard base64.
 */
const asBase64 = (value: unknown): string =>
  typeof value === "string" ? value : encodeNativeBase64(asBytes(value));

function asString(value: unknown): string {
  if (typeof value !== "string") throw invalidResponse();
  return value;
}

/**
 * Nothing is converted: 0 or "true" throws.
 */
function asBoolean(value: unknown): boolean {
  if (typeof value !== "boolean") throw invalidResponse();
  return value;
}

function asBytes(value: unknown): Uint8Array {
  // Bytes that came from another context are no instance of this one's class.
  if (!ArrayBuffer.isView(value)) throw invalidResponse();
  // The offset and length matter, as a view may cover only part of its buffer. A `Uint16Array` of
  // 4 elements becomes 8 bytes over the same memory.
  return value instanceof Uint8Array
    ? value
    : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
}

/** A whole number of 0 or more. */
function asInteger(value: unknown): number {
  // Accepts a count sent as text or bigint: "3" and 3n both give 3, while -1, 1.5 and "x" throw.
  const number = typeof value === "number" ? value : Number(value);
  if (!Number.isSafeInteger(number) || number < 0) throw invalidResponse();
  return number;
}

/** Anything but a record marked available means that there is no service; that is never a failure. */
function asStatus(value: unknown): NativeStatus {
  const status = parsed(value);
  if (!isRecord(status)) return { available: false, reason: UNAVAILABLE };
  // Only the boolean `true` counts, not 1 or "true". The host's own reason is kept if it is a
  // text.
  if (status.available !== true)
    return { available: false, reason: typeof status.reason === "string" ? status.reason : UNAVAILABLE };
  // Once marked available, both values are required: if one is absent under both of its names,
  // `asBytes` gets undefined and throws.
  return {
    available: true,
    publicKeyBase64: asBase64(status.publicKeyBase64 ?? status.publicKey),
    fingerprintBase64: asBase64(status.fingerprintBase64 ?? status.fingerprint),
  };
}

function asHandleMessage(value: unknown): NativeHandleMessage {
  const reply = parsed(value);
  if (!isRecord(reply)) throw invalidResponse();
  // The raw `message` is read only when `messageBase64` is null or absent; with neither, this
  // throws.
  return { handle: asString(reply.handle), messageBase64: asBase64(reply.messageBase64 ?? reply.message) };
}
