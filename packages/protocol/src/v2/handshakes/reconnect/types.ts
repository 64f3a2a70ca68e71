/** One message of the handshake between two devices that have paired before. */
export interface SecureReconnectFrame {
  readonly type: "reconnect.noise.request" | "reconnect.noise.response" | "reconnect.noise.finalization";
  readonly sessionId: string;
  readonly payloadBase64: string;
}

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
