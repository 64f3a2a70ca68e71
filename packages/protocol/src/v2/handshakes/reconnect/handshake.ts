import { requireFingerprint } from "../../crypto/fingerprints.js";
import type { VantorelNativeCrypto } from "../../crypto/nativeCryptoTypes.js";
import { dropHandles, keepHandle } from "../../crypto/nativeHandles.js";
import { secureError } from "../../errors.js";
import { NativeSecureChannel } from "../../records/secureChannel.js";
import { requireReconnectPayload, type SecureReconnectFrame } from "./frames.js";
import { encodeSecureReconnectTranscript, type SecureReconnectTranscript } from "./transcript.js";

const INVALID_STATE = "invalid_reconnect_state";

/** What the two ends of a reconnect have in common: the running handshake, and how it ends. */
abstract class ReconnectHandshakeEnd {
  protected handle: string | null = null;
  protected finished = false;
  protected readonly expectedPeerFingerprintBase64: string;

  constructor(
    protected readonly native: VantorelNativeCrypto,
    protected readonly transcript: SecureReconnectTranscript,
    expectedPeerFingerprintBase64: string,
  ) {
    this.expectedPeerFingerprintBase64 = requireFingerprint(expectedPeerFingerprintBase64);
  }

  /** Gives the handshake up and releases what it holds. Does nothing once it has ended. */
  async abort(): Promise<void> {
    if (this.finished) return;
    this.finished = true;
    const held = this.handle;
    this.handle = null;
    await dropHandles(this.native, held);
  }

  protected frame(type: SecureReconnectFrame["type"], payloadBase64: string): SecureReconnectFrame {
    return { type, sessionId: this.transcript.session_id, payloadBase64 };
  }

  /** The payload of the other end's last frame, and the handshake's handle, which the step uses up. */
  protected beginLastStep(frame: SecureReconnectFrame, type: SecureReconnectFrame["type"]) {
    if (this.finished) throw secureError("reconnect_failed");
    const payload = requireReconnectPayload(frame, type, this.transcript.session_id);
    const handshake = this.handle;
    if (!handshake) throw secureError(INVALID_STATE);
    this.handle = null;
    return { handshake, payload };
  }

  protected async openChannel(handle: string): Promise<NativeSecureChannel> {
    const channelHandle = await keepHandle(this.native, handle, this.finished, "reconnect_failed");
    this.finished = true;
    return new NativeSecureChannel(this.native, channelHandle);
  }
}

/** The end that asks for a reconnect. The driver awaits each step and aborts after any failure. */
export class NativeReconnectInitiator extends ReconnectHandshakeEnd {
  /** Returns the request to send; fails with "native_crypto_unavailable" when the service has no identity. */
  async start(): Promise<SecureReconnectFrame> {
    if (this.finished || this.handle) throw secureError(INVALID_STATE);
    if (!(await this.native.status()).available) throw secureError("native_crypto_unavailable");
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
    const { handshake, payload } = this.beginLastStep(response, "reconnect.noise.response");
    const { handle, messageBase64 } = await this.native.reconnectInitiatorFinish(
      handshake,
      payload,
      this.expectedPeerFingerprintBase64,
    );
    const channel = await this.openChannel(handle);
    return { frame: this.frame("reconnect.noise.finalization", messageBase64), channel };
  }
}

/** The end that answers a reconnect. The driver awaits each step and aborts after any failure. */
export class NativeReconnectResponder extends ReconnectHandshakeEnd {
  /** Takes the initiator's request and returns the response to send. */
  async acceptRequest(request: SecureReconnectFrame): Promise<SecureReconnectFrame> {
    if (this.finished || this.handle) throw secureError("reconnect_failed");
    const payload = requireReconnectPayload(request, "reconnect.noise.request", this.transcript.session_id);
    const { handle, messageBase64 } = await this.native.reconnectResponderStart(
      encodeSecureReconnectTranscript(this.transcript),
      payload,
    );
    this.handle = await keepHandle(this.native, handle, this.finished, "reconnect_failed");
    return this.frame("reconnect.noise.response", messageBase64);
  }

  /** Fails unless the finalization comes from the expected device; else returns the open channel. */
  async acceptFinalization(finalization: SecureReconnectFrame): Promise<NativeSecureChannel> {
    const { handshake, payload } = this.beginLastStep(finalization, "reconnect.noise.finalization");
    return this.openChannel(
      await this.native.reconnectResponderFinish(handshake, payload, this.expectedPeerFingerprintBase64),
    );
  }
}
