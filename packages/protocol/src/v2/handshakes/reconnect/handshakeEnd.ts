import { requireFingerprint } from "../../crypto/fingerprints.js";
import type { VantorelNativeCrypto } from "../../crypto/nativeCryptoTypes.js";
import { dropHandles, keepHandle } from "../../crypto/nativeHandles.js";
import { secureError } from "../../errors.js";
import { NativeSecureChannel } from "../../records/secureChannel.js";
import { requireReconnectPayload } from "./frames.js";
import type { SecureReconnectFrame, SecureReconnectTranscript } from "./types.js";

export const INVALID_STATE = "invalid_reconnect_state";

/** What the two ends of a reconnect have in common: the running handshake, and how it ends. */
export abstract class ReconnectHandshakeEnd {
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
