import { requireFingerprint } from "../fingerprints.js";
import type { VantorelNativeCrypto } from "../nativeCryptoTypes.js";
import { dropHandles, keepHandle } from "../nativeHandles.js";
import { NativeSecureChannel } from "../secureChannel.js";
import { requireReconnectPayload } from "./frames.js";
import { encodeSecureReconnectTranscript } from "./transcript.js";
import type { SecureReconnectFrame, SecureReconnectTranscript } from "./types.js";

const INVALID_STATE = "invalid_reconnect_state";

/** The end that asks for a reconnect. The driver awaits each step and aborts after any failure. */
export class NativeReconnectInitiator {
  private handle: string | null = null;
  private finished = false;
  private readonly expectedPeerFingerprintBase64: string;

  constructor(
    private readonly native: VantorelNativeCrypto,
    private readonly transcript: SecureReconnectTranscript,
    expectedPeerFingerprintBase64: string,
  ) {
    this.expectedPeerFingerprintBase64 = requireFingerprint(expectedPeerFingerprintBase64);
  }

  /** Returns the request to send; fails with "native_crypto_unavailable" when the service has no identity. */
  async start(): Promise<SecureReconnectFrame> {
    if (this.finished || this.handle) throw new Error(INVALID_STATE);
    if (!(await this.native.status()).available) throw new Error("native_crypto_unavailable");
    const { handle, messageBase64 } = await this.native.reconnectInitiatorStart(
      encodeSecureReconnectTranscript(this.transcript),
    );
    this.handle = await keepHandle(this.native, handle, this.finished, INVALID_STATE);
    return this.frame("reconnect.noise.request", messageBase64);
  }

  /** Fails unless the response comes from the expected device; else returns the last frame and the channel. */
  async accept(
    response: SecureReconnectFrame,
  ): Promise<{ frame: SecureReconnectFrame; channel: NativeSecureChannel }> {
    if (this.finished) throw new Error("reconnect_failed");
    const payload = requireReconnectPayload(response, "reconnect.noise.response", this.transcript.session_id);
    const handshake = this.handle;
    if (!handshake) throw new Error(INVALID_STATE);
    this.handle = null;
    const { handle, messageBase64 } = await this.native.reconnectInitiatorFinish(
      handshake,
      payload,
      this.expectedPeerFingerprintBase64,
    );
    const channelHandle = await keepHandle(this.native, handle, this.finished, "reconnect_failed");
    this.finished = true;
    return {
      frame: this.frame("reconnect.noise.finalization", messageBase64),
      channel: new NativeSecureChannel(this.native, channelHandle),
    };
  }

  /** Gives the handshake up and releases what it holds. Does nothing once it has ended. */
  async abort(): Promise<void> {
    if (this.finished) return;
    this.finished = true;
    const held = this.handle;
    this.handle = null;
    await dropHandles(this.native, held);
  }

  private frame(type: SecureReconnectFrame["type"], payloadBase64: string): SecureReconnectFrame {
    return { type, sessionId: this.transcript.session_id, payloadBase64 };
  }
}
