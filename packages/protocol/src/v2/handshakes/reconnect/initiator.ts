import { keepHandle } from "../../crypto/nativeHandles.js";
import { secureError } from "../../errors.js";
import type { NativeSecureChannel } from "../../records/secureChannel.js";
import { INVALID_STATE, ReconnectHandshakeEnd } from "./handshakeEnd.js";
import { encodeSecureReconnectTranscript } from "./transcript.js";
import type { SecureReconnectFrame } from "./types.js";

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
