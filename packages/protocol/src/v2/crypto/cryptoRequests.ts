/** What may be asked of the native crypto service, by windows and main process alike. Also bundled into the windows. */

/** The start operation "initializeIdentity" is not among them: only the host itself sends it. */
export const RENDERER_OPERATIONS = Object.freeze([
  "generatePairingCode",
  "generateQrSecret",
  "qrSecretCommitment",

  "createInvitation",
  "invitationBeginLogin",
  "invitationMarkConsumed",
  "invitationRemainingAttempts",

  "clientStart",
  "clientFinish",
  "serverFinish",

  "clientNoiseStart",
  "serverNoiseStart",
  "clientNoiseFinish",
  "serverNoiseFinish",

  "reconnectInitiatorStart",
  "reconnectResponderStart",
  "reconnectInitiatorFinish",
  "reconnectResponderFinish",

  "channelSeal",
  "channelOpen",
  "channelPeerFingerprint",
  "dropHandle",
]);

const MAX_ARGUMENTS = 4;
export const MAX_STRING_ARGUMENT_BYTES = 16 * 1024; // the largest transcript, encoded, with room to spare
export const MAX_BINARY_ARGUMENT_BYTES = 64 * 1024; // one wire frame

/** True for a text, byte array or whole number within its bound; nothing else is ever an argument. */
export function validateArgument(value: unknown): boolean {
  if (typeof value === "string")
    return (
      value.length <= MAX_STRING_ARGUMENT_BYTES &&
      new TextEncoder().encode(value).length <= MAX_STRING_ARGUMENT_BYTES
    );
  if (value instanceof Uint8Array) return value.length <= MAX_BINARY_ARGUMENT_BYTES;
  return Number.isSafeInteger(value);
}

/** True when the operation is allowed and its arguments are a short list of valid ones. */
export function isCryptoRequest(operation: unknown, args: unknown): args is unknown[] {
  return (
    RENDERER_OPERATIONS.includes(operation as string) &&
    Array.isArray(args) &&
    args.length <= MAX_ARGUMENTS &&
    Array.from(args).every(validateArgument) // the copy makes holes count as absent values
  );
}
