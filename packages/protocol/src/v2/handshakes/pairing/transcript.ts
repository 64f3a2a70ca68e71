import { requireId } from "../../identifiers.js";
import {
  VANTOREL_NOISE_PATTERN,
  VANTOREL_SECURE_CAPABILITIES,
  VANTOREL_V2_PROTOCOL,
  VANTOREL_V2_VERSION,
} from "../../protocolNames.js";
import { writeInOrder } from "../../strictText.js";

/** What both ends of a pairing bind into the exchange; it fails unless theirs are the same. */
export interface SecurePairingTranscript {
  readonly protocol: string;
  readonly version: number;
  readonly invitation_id: string;
  readonly client_device_id: string;
  readonly server_device_id: string;
  readonly noise_pattern: string;
  readonly capabilities: readonly string[];
  readonly qr_commitment: string | null;
}

const KEYS: readonly (keyof SecurePairingTranscript)[] = [
  "protocol",
  "version",
  "invitation_id",
  "client_device_id",
  "server_device_id",
  "noise_pattern",
  "capabilities",
  "qr_commitment",
];

/** What both ends of a pairing bind into it. Throws for a malformed id. */
export const createSecurePairingTranscript = (
  invitationId: string,
  clientDeviceId: string,
  serverDeviceId: string,
  qrCommitment: string | null = null,
): SecurePairingTranscript => ({
  protocol: VANTOREL_V2_PROTOCOL,
  version: VANTOREL_V2_VERSION,
  invitation_id: requireId(invitationId),
  client_device_id: requireId(clientDeviceId),
  server_device_id: requireId(serverDeviceId),
  noise_pattern: VANTOREL_NOISE_PATTERN,
  capabilities: [...VANTOREL_SECURE_CAPABILITIES],
  qr_commitment: qrCommitment,
});

/** The transcript's one text, which both ends must produce alike. */
export const encodeSecurePairingTranscript = (transcript: SecurePairingTranscript): string =>
  writeInOrder(transcript, KEYS);
