import { randomBytes } from "node:crypto";
import { drawPairingCode } from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import { createDigits, invitationTtlOf, removeInvitations, storeInvitation } from "./invitations.js";
import type { GatewayState, PendingInvitation } from "./state.js";

/** Whether the user is busy with another phone or computer: one six-digit pairing at a time. */
export function otherManualAttemptOwnsHost(
  { approval, invitations }: GatewayState,
  socket: WebSocket,
  attemptId?: string,
): boolean {
  const pending = approval.pending();
  if (pending && pending.attemptId !== attemptId) return true;
  return [...invitations.values()].some(({ approvalSocket }) => approvalSocket && approvalSocket !== socket);
}

/** After a refusal: new digits in place of those that a stranger may know. */
export async function rotateManualInvitation(
  state: GatewayState,
  previous: PendingInvitation,
  socket: WebSocket,
): Promise<void> {
  const { invitationId, budget, secret: previousCode } = previous;
  const isOver = () => state.closed || budget.isConsumed || budget.isCancelled;
  if (
    isOver() ||
    state.invitations.get(invitationId) !== previous ||
    otherManualAttemptOwnsHost(state, socket)
  )
    return;
  state.retiredManualCodes.add(previousCode);
  removeInvitations(state, (other) => other === previous, 1000, "Manual invitation replaced");

  const code = await drawPairingCode(state.options.native, state.retiredManualCodes, randomBytes);
  const expiresAt = Date.now() + invitationTtlOf(state);
  const next = await createDigits(state, { ...previous, expiresAt }, code);
  next.replacedCode = previous.replacedCode ?? previousCode;
  if (!isOver()) await storeInvitation(state, next);
}

/** The window shows new digits only once a phone can come by them. */
export function publishReadyManualCode({ invitations, options }: GatewayState, invitationId: string): void {
  const invitation = invitations.get(invitationId);
  if (!invitation?.replacedCode || invitation.expiresAt <= Date.now()) return;
  const { roomCode, replacedCode, secret } = invitation;
  invitation.replacedCode = undefined;
  try {
    options.onManualPairingCodeChanged(roomCode, replacedCode, secret);
  } catch {
    // The digits hold, whoever fails to show them.
  }
}
