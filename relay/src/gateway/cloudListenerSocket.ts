import {
  type CloudSocket,
  MAX_SECURE_WIRE_FRAME_BYTES,
  relayAdmissionProtocols,
  type SecureRelayAdmission,
} from "@vantorel/protocol/v2";
import { WebSocket } from "ws";

const SETTINGS = {
  perMessageDeflate: false,
  maxPayload: MAX_SECURE_WIRE_FRAME_BYTES,
  /** For the answer to a close; a relay that has vanished gives none. */
  closeTimeout: 5000,
};

/** A socket to the cloud relay that knows how much it has sent, and with which HTTP status it was refused. */
export class CloudListenerSocket extends WebSocket implements CloudSocket {
  sentBytes = 0;
  refusedWith: number | undefined;

  constructor(url: string, admission: SecureRelayAdmission) {
    super(url, relayAdmissionProtocols(admission), SETTINGS);
    this.on("unexpected-response", (_request, response) => {
      this.refusedWith = response.statusCode;
      this.terminate();
    });
  }

  override send(data: string | Uint8Array, ...rest: never[]): void {
    this.sentBytes += data.length;
    super.send(data, ...rest);
  }
}
