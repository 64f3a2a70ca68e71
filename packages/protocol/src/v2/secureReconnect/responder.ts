import { requireFingerprint } from "../fingerprints.js";
import type { VantorelNativeCrypto } from "../nativeCryptoTypes.js";
import { dropHandles, keepHandle } from "../nativeHandles.js";
import { NativeSecureChannel } from "../secureChannel.js";
import { requireReconnectPayload } from "./frames.js";
import { encodeSecureReconnectTranscript } from "./transcript.js";
import type { SecureReconnectFrame, SecureReconnectTranscript } from "./types.js";

/** The end that answers a reconnect. The driver awaits each step and aborts after any failure. */
export class NativeReconnectResponder {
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

  /** Takes the initiator's request and returns the response to send. */
  async acceptRequest(request: SecureReconnectFrame): Promise<SecureReconnectFrame> {
    if (this.finished || this.handle) throw new Error("reconnect_failed");
    const payload = requireReconnectPayload(request, "reconnect.noise.request", this.transcript.session_id);
    const { handle, messageBase64 } = await this.native.reconnectResponderStart(
      encodeSecureReconnectTranscript(this.transcript),
      payload,
    );
    this.handle = await keepHandle(this.native, handle, this.finished, "reconnect_failed");
    return {
      type: "reconnect.noise.response",
      sessionId: this.transcript.session_id,
      payloadBase64: messageBase64,
    };
  }

  /** Fails unless the finalization comes from the expected device; else returns the open channel. */
  async acceptFinalization(finalization: SecureReconnectFrame): Promise<NativeSecureChannel> {
    if (this.finished) throw new Error("reconnect_failed");
    const payload = requireReconnectPayload(
      finalization,
      "reconnect.noise.finalization",
      this.transcript.session_id,
    );
    const handshake = this.handle;
    if (!handshake) throw new Error("invalid_reconnect_state");
    this.handle = null;
    const channelHandle = await this.native.reconnectResponderFinish(
      handshake,
      payload,
      this.expectedPeerFingerprintBase64,
    );
    await keepHandle(this.native, channelHandle, this.finished, "reconnect_failed");
    this.finished = true;
    return new NativeSecureChannel(this.native, channelHandle);
  }

  /** Gives the handshake up and releases what it holds. Does nothing once it has ended. */
  async abort(): Promise<void> {
    if (this.finished) return;
    this.finished = true;
    const held = this.handle;
    this.handle = null;
    await dropHandles(this.native, held);
  }
}
