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
