import { drawPairingCode } from "../hosting/drawPairingCode.js";
import { createDigits, isOver, reviewInvitations, withdraw } from "./invitations.js";
import { type ListenerInvitation, type ListenerState, report } from "./state.js";

/** After a failed attempt by six digits: new ones in place of those that a stranger may know. */
export function replaceDigits(state: ListenerState, previous: ListenerInvitation): void {
  if (isOver(state) || state.digits !== previous) return;
  state.digits = null;
  withdraw(state, previous);
  drawDigits(state, previous).catch((error) => {
    report(state, "secure_listener_manual_rotation_failed", error);
    // Better than digits on the screen that lead nowhere: the user is asked in any case.
    state.digits = previous;
    reviewInvitations(state);
  });
}

async function drawDigits(state: ListenerState, previous: ListenerInvitation): Promise<void> {
  const { options, retiredCodes, limits, fingerprintBase64 } = state;
  retiredCodes.add(previous.secret);
  const code = await drawPairingCode(options.native, retiredCodes, options.randomBytes);
  state.digits = await createDigits(options, fingerprintBase64, code, Date.now() + limits.invitationTtlMs);
  reviewInvitations(state);
}
