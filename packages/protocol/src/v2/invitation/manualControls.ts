import { isRecord } from "../../values/primitives.js";
import { secureError } from "../errors.js";
import type { SecureJsonSession } from "../records/secureSession.js";
import { createEnvelopeInbox, type EnvelopeInbox } from "../wire/envelopeInbox.js";
import { RAW_SOCKET_OPEN, type RawSocket } from "../wire/rawSocket.js";
import { type SecureWireEnvelope, sendSealedRecords } from "../wire/wireEnvelope.js";
import type { ManualPairingResult } from "./manualApproval.js";

/** What the user reads when the other device pairs by six digits in an older way, or in none. */
export const MANUAL_PAIRING_UPDATE_REQUIRED =
  "Update Vantorel on both devices to connect with a six-digit code.";

/** With it closes who shows somebody else's request at the moment. */
export const MANUAL_PAIRING_BUSY_CLOSE = 4429;

/** The sealed messages between the secret's exchange and the user's decision, in their order. */
export type ManualPairingControl =
  | { readonly type: "manual.approval.request"; readonly deviceName: string }
  | { readonly type: "manual.approval.pending"; readonly attemptId: string; readonly remainingMs: number }
  | {
      readonly type: "manual.approval.result";
      readonly attemptId: string;
      readonly result: ManualPairingResult;
    };

/** Seals and sends one control message; fails with "manual_pairing_closed" once the socket isn't open. */
export async function sendManualControl(
  socket: Pick<RawSocket, "readyState" | "send">,
  routeId: string,
  session: SecureJsonSession,
  control: ManualPairingControl,
): Promise<void> {
  const records = await session.sealControl(control);
  if (socket.readyState !== RAW_SOCKET_OPEN) throw secureError("manual_pairing_closed");
  sendSealedRecords(socket, routeId, records);
}

/** The next whole control message on the route, whatever its type; any other message is a failure. */
export async function readManualControl(
  next: (timeoutMs: number) => Promise<SecureWireEnvelope>,
  routeId: string,
  session: SecureJsonSession,
  timeoutMs: number,
): Promise<Record<string, unknown>> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    const timeLeft = deadline - performance.now();
    if (timeLeft <= 0) throw secureError("manual_pairing_timeout");
    const envelope = await next(timeLeft);
    if (envelope.kind !== "sealed" || envelope.routeId !== routeId) throw invalidControl();
    const result = await session.open(envelope.payload);
    if (result.status === "incomplete") continue;
    const { message } = result;
    if (message.kind !== "control" || !isRecord(message.value)) throw invalidControl();
    return message.value;
  }
}

const invalidControl = () => secureError("invalid_manual_pairing_control");

/** The envelopes that arrive on a socket while a six-digit pairing waits for its approval. */
export const manualControlInbox = (socket: RawSocket): EnvelopeInbox =>
  createEnvelopeInbox(socket, {
    maxWaiting: 256,
    codes: {
      closed: "manual_pairing_cancelled",
      invalid: "manual_pairing_cancelled",
      timeout: "manual_pairing_timeout",
      busy: "concurrent_manual_pairing_read",
    },
  });
