import { secureError } from "../errors.js";
import {
  MANUAL_PAIRING_APPROVAL_MS,
  type ManualPairingApproval,
  manualPairingDeviceName,
} from "../invitation/manualApproval.js";
import { readManualControl, sendManualControl } from "../invitation/manualControls.js";
import type { SecureJsonSession } from "../records/secureSession.js";
import type { EnvelopeInbox } from "../wire/envelopeInbox.js";
import type { RawSocket } from "../wire/rawSocket.js";

export interface ApprovalQuestion {
  readonly approval: ManualPairingApproval;
  readonly attemptId: string;
  readonly socket: RawSocket;
  readonly inbox: EnvelopeInbox;
  readonly routeId: string;
  readonly session: SecureJsonSession;
  /** For the other end to say its name. */
  readonly timeoutMs: number;
  /** The user is being asked from now on, and has their own time for it. */
  readonly onAsked: () => void;
}

/**
 * Asks the user whether a device that knew the six digits may join, and tells it the answer. Fails with
 * "manual_pairing_" and the result unless that is a yes; the question ends when the device hangs up.
 */
export async function askForApproval(question: ApprovalQuestion): Promise<void> {
  const { approval, attemptId, socket, inbox, routeId, session, timeoutMs, onAsked } = question;
  const request = await readManualControl((ms) => inbox.next(ms), routeId, session, timeoutMs);
  if (request.type !== "manual.approval.request") throw secureError("invalid_manual_pairing_control");
  const { result } = approval.begin(attemptId, manualPairingDeviceName(request.deviceName));
  const cancel = () => approval.cancel(attemptId);
  socket.addEventListener("close", cancel);
  try {
    onAsked();
    const remainingMs = MANUAL_PAIRING_APPROVAL_MS;
    await sendManualControl(socket, routeId, session, {
      type: "manual.approval.pending",
      attemptId,
      remainingMs,
    });
    const decision = await result;
    await sendManualControl(socket, routeId, session, {
      type: "manual.approval.result",
      attemptId,
      result: decision,
    });
    if (decision !== "approved") throw secureError(`manual_pairing_${decision}`);
  } finally {
    cancel();
    socket.removeEventListener("close", cancel);
  }
}
