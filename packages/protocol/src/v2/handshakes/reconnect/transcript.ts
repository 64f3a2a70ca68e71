import { requireId } from "../../identifiers.js";
import {
  VANTOREL_RECONNECT_NOISE_PATTERN,
  VANTOREL_SECURE_CAPABILITIES,
  VANTOREL_V2_PROTOCOL,
  VANTOREL_V2_VERSION,
} from "../../protocolNames.js";
import { writeInOrder } from "../../strictText.js";

/** What both ends of a reconnect bind into the handshake; it fails unless theirs are the same. */
export interface SecureReconnectTranscript {
  readonly protocol: string;
  readonly version: number;
  readonly session_id: string;
  readonly initiator_device_id: string;
  readonly responder_device_id: string;
  readonly noise_pattern: string;
  readonly capabilities: readonly string[];
  readonly group_epoch: number;
}

const KEYS: readonly (keyof SecureReconnectTranscript)[] = [
  "protocol",
  "version",
  "session_id",
  "initiator_device_id",
  "responder_device_id",
  "noise_pattern",
  "capabilities",
  "group_epoch",
];

/** What both ends of a reconnect bind into it. Throws for a malformed id or epoch. */
export function createSecureReconnectTranscript({
  sessionId,
  initiatorDeviceId,
  responderDeviceId,
  groupEpoch,
}: {
  readonly sessionId: string;
  readonly initiatorDeviceId: string;
  readonly responderDeviceId: string;
  readonly groupEpoch: number;
}): SecureReconnectTranscript {
  if (!Number.isSafeInteger(groupEpoch) || groupEpoch < 0) throw new TypeError("Invalid group epoch.");
  return {
    protocol: VANTOREL_V2_PROTOCOL,
    version: VANTOREL_V2_VERSION,
    session_id: requireId(sessionId),
    initiator_device_id: requireId(initiatorDeviceId),
    responder_device_id: requireId(responderDeviceId),
    noise_pattern: VANTOREL_RECONNECT_NOISE_PATTERN,
    capabilities: [...VANTOREL_SECURE_CAPABILITIES],
    group_epoch: groupEpoch,
  };
}

/** The transcript's one text, which both ends must produce alike. */
export const encodeSecureReconnectTranscript = (transcript: SecureReconnectTranscript): string =>
  writeInOrder(transcript, KEYS);
