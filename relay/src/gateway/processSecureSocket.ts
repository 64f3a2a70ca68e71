import {
  createEnvelopeInbox,
  diagnosticCodeOf,
  type EnvelopeInboxRules,
  HANDSHAKE_TIMEOUT_MS,
  secureError,
  startDetachedTimer,
} from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { ApplicationRequest, SecureDiagnostic } from "../model/secureGateway.js";
import { refuseSocket } from "./handshake.js";
import { handlePairing } from "./pairing.js";
import { handleReconnect } from "./reconnect.js";
import type { GatewayState } from "./state.js";

const INBOX_RULES: EnvelopeInboxRules = {
  /** A phone is never more than two frames ahead. */
  maxWaiting: 8,
  codes: {
    closed: "secure_transport_closed",
    invalid: "invalid_secure_handshake",
    text: "binary_secure_frame_required",
    timeout: "secure_handshake_timeout",
    busy: "invalid_secure_handshake",
  },
};

/**
 * Lets whoever speaks on the socket pair or come back, and hands the socket to the relay then. A listener at the cloud
 * relay may wait for that without limit; who has called this desktop has to speak at once.
 */
export async function processSecureSocket(
  state: GatewayState,
  socket: WebSocket,
  request: ApplicationRequest,
  origin: "inbound" | "cloud",
): Promise<void> {
  const inbox = createEnvelopeInbox(socket, INBOX_RULES);
  let timer: NodeJS.Timeout | undefined;
  const startTimer = () => {
    timer ??= startDetachedTimer(() => socket.close(4408, "Secure handshake required"), HANDSHAKE_TIMEOUT_MS);
  };
  const handshake = { socket, request, inbox, stopTimer: () => clearTimeout(timer) };
  let flow: SecureDiagnostic["flow"] = "unknown";
  try {
    if (origin === "inbound") startTimer();
    const first = await inbox.next();
    startTimer();
    if (first.kind === "sealed") throw secureError("invalid_secure_handshake");
    flow = first.kind;
    if (first.kind === "pairing") await handlePairing(state, handshake, first);
    else await handleReconnect(state, handshake, first);
  } catch (error) {
    if (inbox.hasReceived) reportDiagnostic(state, flow, error);
    refuseSocket(socket);
  } finally {
    handshake.stopTimer();
    inbox.dispose();
  }
}

function reportDiagnostic({ options }: GatewayState, flow: SecureDiagnostic["flow"], failure: unknown): void {
  try {
    options.onDiagnostic?.(Object.freeze({ flow, code: diagnosticCodeOf(failure) }));
  } catch {
    // Who watches a handshake must not break it.
  }
}
