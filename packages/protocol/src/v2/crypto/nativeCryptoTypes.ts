/** How message and fingerprint arguments travel to the service: as bytes, or as the callers' base64 text. */
export type BinaryArguments = "uint8array" | "base64";

export type NativeStatus =
  | { readonly available: true; readonly publicKeyBase64: string; readonly fingerprintBase64: string }
  | { readonly available: false; readonly reason: string };

/** The handle for the next step of an exchange, and the message for the other end. */
export interface NativeHandleMessage {
  readonly handle: string;
  readonly messageBase64: string;
}

/**
 * The service that holds the private key, as every component reaches it. Messages and fingerprints are
 * padded base64. A handle is used up by its next step, whether that succeeds or fails; only those of
 * invitations and channels last until they are dropped.
 */
export interface VantorelNativeCrypto {
  status(): Promise<NativeStatus>;
  generatePairingCode(): Promise<string>;
  generateQrSecret(): Promise<string>;
  qrSecretCommitment(secret: string): Promise<string>;

  createInvitation(secret: string, invitationId: string, serverDeviceId: string): Promise<string>;
  invitationBeginLogin(
    invitationHandle: string,
    requestBase64: string,
    transcript: string,
  ): Promise<NativeHandleMessage>;
  invitationMarkConsumed(invitationHandle: string): Promise<void>;
  invitationRemainingAttempts(invitationHandle: string): Promise<number>;

  clientStart(secret: string, transcript: string): Promise<NativeHandleMessage>;
  clientFinish(handle: string, responseBase64: string): Promise<NativeHandleMessage>;
  serverFinish(handle: string, finalizationBase64: string): Promise<string>;

  clientNoiseStart(keyHandle: string): Promise<NativeHandleMessage>;
  serverNoiseStart(keyHandle: string, message1Base64: string): Promise<NativeHandleMessage>;
  clientNoiseFinish(handle: string, message2Base64: string): Promise<NativeHandleMessage>;
  serverNoiseFinish(handle: string, message3Base64: string): Promise<string>;

  reconnectInitiatorStart(transcript: string): Promise<NativeHandleMessage>;
  reconnectResponderStart(transcript: string, message1Base64: string): Promise<NativeHandleMessage>;
  reconnectInitiatorFinish(
    handle: string,
    message2Base64: string,
    expectedPeerFingerprintBase64: string,
  ): Promise<NativeHandleMessage>;
  reconnectResponderFinish(
    handle: string,
    message3Base64: string,
    expectedPeerFingerprintBase64: string,
  ): Promise<string>;

  channelSeal(channelHandle: string, plaintext: Uint8Array): Promise<Uint8Array>;
  channelOpen(channelHandle: string, record: Uint8Array): Promise<Uint8Array>;
  channelPeerFingerprint(channelHandle: string): Promise<Uint8Array>;
  dropHandle(handle: string): Promise<boolean>;
}
