import { fingerprintsMatch, requireFingerprint } from "../../crypto/fingerprints.js";
import type { VantorelNativeCrypto } from "../../crypto/nativeCryptoTypes.js";
import { dropHandles, keepHandle } from "../../crypto/nativeHandles.js";
import { secureError } from "../../errors.js";
import { NativeSecureChannel } from "../../records/secureChannel.js";
import { requireFrame, type SecurePairingFrame } from "./frames.js";
import { encodeSecurePairingTranscript, type SecurePairingTranscript } from "./transcript.js";

const INVALID_STATE = "invalid_pairing_state";

/** The joining end of one pairing attempt. The driver awaits each step and aborts after any failure. */
export class NativePairingClient {
  private clientHandle: string | null = null;
  private initiatorHandle: string | null = null;
  private finished = false;
  private readonly expectedPeerFingerprintBase64: string | null;

  /** Without an expected fingerprint the secret alone proves the other end. */
  constructor(
    private readonly native: VantorelNativeCrypto,
    private readonly transcript: SecurePairingTranscript,
    private readonly secret: string,
    expectedPeerFingerprintBase64?: string | null,
  ) {
    this.expectedPeerFingerprintBase64 =
      expectedPeerFingerprintBase64 == null ? null : requireFingerprint(expectedPeerFingerprintBase64);
  }

  /** Returns the first frame; fails with "native_crypto_unavailable" when the service has no identity. */
  async start(): Promise<SecurePairingFrame> {
    if (this.finished || this.clientHandle) throw secureError(INVALID_STATE);
    if (!(await this.native.status()).available) throw secureError("native_crypto_unavailable");
    const { handle, messageBase64 } = await this.native.clientStart(
      this.secret,
      encodeSecurePairingTranscript(this.transcript),
    );
    this.clientHandle = await this.keep(handle);
    return {
      type: "pairing.opaque.request",
      invitationId: this.transcript.invitation_id,
      clientDeviceId: this.transcript.client_device_id,
      payloadBase64: messageBase64,
    };
  }

  /** Fails when the other end has another secret or transcript; else returns the proof to send. */
  async acceptOpaqueResponse(frame: SecurePairingFrame): Promise<SecurePairingFrame> {
    if (this.finished) throw secureError(INVALID_STATE);
    const { payloadBase64 } = this.expect(frame, "pairing.opaque.response");
    const login = this.clientHandle;
    if (!login) throw secureError(INVALID_STATE);
    this.clientHandle = null;
    const finalization = await this.native.clientFinish(login, payloadBase64);
    const noise = await this.native.clientNoiseStart(finalization.handle);
    this.initiatorHandle = await this.keep(noise.handle);
    return {
      type: "pairing.opaque.finalization",
      invitationId: this.transcript.invitation_id,
      finalizationBase64: finalization.messageBase64,
      noiseMessage1Base64: noise.messageBase64,
    };
  }

  /**
   * Returns the last frame with the open channel. Another device than the expected one gives
   * "pairing_failed" before anything is sent, so that the invitation stays unused.
   */
  async acceptNoiseResponse(
    frame: SecurePairingFrame,
  ): Promise<{ frame: SecurePairingFrame; channel: NativeSecureChannel }> {
    if (this.finished) throw secureError(INVALID_STATE);
    const { payloadBase64 } = this.expect(frame, "pairing.noise.response");
    const initiator = this.initiatorHandle;
    if (!initiator) throw secureError(INVALID_STATE);
    this.initiatorHandle = null;
    const { handle, messageBase64 } = await this.native.clientNoiseFinish(initiator, payloadBase64);
    const channel = new NativeSecureChannel(this.native, await this.keep(handle));
    try {
      const expected = this.expectedPeerFingerprintBase64;
      const isExpected = !expected || fingerprintsMatch(await channel.peerFingerprint(), expected);
      if (this.finished) throw secureError(INVALID_STATE);
      this.finished = true;
      if (!isExpected) throw secureError("pairing_failed");
    } catch (error) {
      await channel.close();
      throw error;
    }
    return {
      frame: {
        type: "pairing.noise.finalization",
        invitationId: this.transcript.invitation_id,
        payloadBase64: messageBase64,
      },
      channel,
    };
  }

  /** Gives the attempt up and releases what it holds. Does nothing once the attempt has ended. */
  async abort(): Promise<void> {
    if (this.finished) return;
    this.finished = true;
    const held = [this.clientHandle, this.initiatorHandle];
    this.clientHandle = null;
    this.initiatorHandle = null;
    await dropHandles(this.native, ...held);
  }

  private expect<Type extends SecurePairingFrame["type"]>(frame: SecurePairingFrame, type: Type) {
    return requireFrame(frame, type, this.transcript.invitation_id);
  }

  private keep(handle: string): Promise<string> {
    return keepHandle(this.native, handle, this.finished, INVALID_STATE);
  }
}
