import { keepHandle } from "../../crypto/nativeHandles.js";
import { secureError } from "../../errors.js";
import type { NativeSecureChannel } from "../../records/secureChannel.js";
import { requireReconnectPayload } from "./frames.js";
import { ReconnectHandshakeEnd } from "./handshakeEnd.js";
import { encodeSecureReconnectTranscript } from "./transcript.js";
import type { SecureReconnectFrame } from "./types.js";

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
