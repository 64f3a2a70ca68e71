import { createRoomCode, type RelayMessage, type RoomPeer } from "@vantorel/protocol";
import { parseSecurePairingInvitationUrl } from "@vantorel/protocol/v2";
import { repeat } from "../../clock.js";
import { type SessionContext, send } from "./context.js";

/** The relay's invitations live ten minutes at most. */
const OFFER_INTERVAL_MS = 60_000;
const FIRST_REDRAW_DELAY_MS = 250;
const MAX_REDRAW_DELAY_MS = 4000;

/**
 * Makes the digits that the window shows usable, as soon as the relay has everything that was written here: whoever
 * joins then finds it. What the pin board is just sending follows as to all others. Called whenever that may have changed.
 */
export function prepareInvitation(context: SessionContext): void {
  const { window, documents, history, pairing, view, isClosing } = context;
  const { invitation } = pairing;
  const { pairingInviteCode: code, sandboxPairingRequired } = view;
  if (window.isBoard || isClosing || !documents.isReady || sandboxPairingRequired) return;
  if (invitation.preparedCode === code) return;
  const { archives, deletes } = history.own;
  if (documents.outbox || archives.length + deletes.length > 0) return;

  invitation.preparedCode = code;
  offer(context);
}

function offer(context: SessionContext): void {
  const { pairing, environment, view } = context;
  const invite = () => send(context, { type: "pairing:invite", inviteCode: view.pairingInviteCode });
  pairing.invitation.stopOffering();
  pairing.invitation.stopOffering = repeat(environment.clock, OFFER_INTERVAL_MS, invite);
  context.show({ pairingInviteReady: false, pairingUrl: "" });
  invite();
}

/** Without a connection nobody can come. */
export function withdrawInvitation(context: SessionContext): void {
  const { invitation } = context.pairing;
  invitation.stopOffering();
  invitation.stopRedraw?.();
  Object.assign(invitation, { preparedCode: null, stopRedraw: null, refusals: 0, phones: new Set() });
  context.show({ pairingInviteReady: false, pairingInviteError: null, pairingUrl: "" });
}

export function receiveInvitation(
  context: SessionContext,
  { inviteCode, accepted, pairingUrl = "", reason }: Extract<RelayMessage, { type: "pairing:invite:ready" }>,
): void {
  const { pairing, view, environment } = context;
  const { invitation } = pairing;
  if (inviteCode !== view.pairingInviteCode) return;
  if (!accepted || !parseSecurePairingInvitationUrl(pairingUrl, environment.clock.now())) {
    context.show({ pairingInviteReady: false, pairingInviteError: reason ?? null, pairingUrl: "" });
    scheduleInviteRedraw(context);
    return;
  }
  invitation.stopRedraw?.();
  invitation.stopRedraw = null;
  invitation.refusals = 0;
  context.show({ pairingInviteReady: true, pairingInviteError: null, pairingUrl });
}

/** The digits are taken: others follow, each time a little later. */
function scheduleInviteRedraw(context: SessionContext): void {
  const { pairing, environment } = context;
  const { invitation } = pairing;
  if (invitation.stopRedraw) return;
  const delay = Math.min(FIRST_REDRAW_DELAY_MS * 2 ** invitation.refusals, MAX_REDRAW_DELAY_MS);
  invitation.refusals++;
  invitation.stopRedraw = environment.clock.after(delay, () => drawCode(context));
}

function drawCode(context: SessionContext): void {
  const { invitation } = context.pairing;
  invitation.stopRedraw?.();
  invitation.stopRedraw = null;
  invitation.stopOffering();
  context.show({ pairingInviteCode: createRoomCode(), pairingInviteReady: false, pairingUrl: "" });
  prepareInvitation(context);
}

/** The relay has drawn the digits itself. */
export function receiveCode(context: SessionContext, pairingCode: string): void {
  context.show({ pairingInviteCode: pairingCode });
  context.pairing.invitation.preparedCode = pairingCode;
  offer(context);
}

/** A phone that has gone may know the digits. */
export function watchPhones(context: SessionContext, peers: readonly RoomPeer[]): void {
  const { invitation } = context.pairing;
  const { phones } = invitation;
  invitation.phones = new Set(
    peers.filter(({ deviceKind }) => deviceKind === "mobile").map(({ clientId }) => clientId),
  );
  if (context.window.isBoard || [...phones].every((phone) => invitation.phones.has(phone))) return;
  invitation.refusals = 0;
  drawCode(context);
}
