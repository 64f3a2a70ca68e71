/*
 * Keeps the pending invitations by which phones may start a pairing, each entry being either a
 * link or six digits. A link and its digits are separate entries in `state.invitations` that share
 * one budget object, and that object ties them together when attempts are counted or entries
 * withdrawn. Requests for a room wait in that room's queue, then reuse what is on offer or make a
 * new link. An entry is stored before its listener opens, and one timer, set for the nearest
 * expiry, does the pruning.
 */
import { randomBytes } from "node:crypto";
import { isSixDigits, SerialQueue } from "@vantorel/protocol";
import {
  beginPairingAttempt,
  buildSecurePairingInvitationUrl,
  createPairingAttemptBudget,
  createRelaySecret,
  deriveManualPairingRelayMaterial,
  derivePairingRelayAdmission,
  endPairingAttempt,
  isPairingExhausted,
  PAIRING_INVITATION_TTL_MS,
  type PairingAttemptBudget,
  type SecurePairingInvitation,
  SHORTEST_OFFER_MS,
  secureError,
  startDetachedTimer,
} from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { PublishedInvitation } from "../model/secureGateway.js";
import { type GatewayState, type PendingInvitation, requireOpenGateway } from "./state.js";

/**
 * Counts links alone, since digits share the budget of a link and go with it.
 */
const MAX_PENDING_INVITATIONS = 16;

export const invitationTtlOf = ({ options }: GatewayState): number =>
  options.invitationTtlMs ?? PAIRING_INVITATION_TTL_MS;

/** Makes a room's link and digits usable, or returns those that are; see `SecureGateway.createInvitation`. */
export function createInvitation(
  state: GatewayState,
  roomCode: string,
  manualCode?: string,
): Promise<PublishedInvitation> {
  // Without a queue for each room, two calls at once could both find no link, and the later one
  // would withdraw what the earlier had just returned.
  const queue = state.invitationRequests.get(roomCode) ?? new SerialQueue();
  state.invitationRequests.set(roomCode, queue);
  return queue.run(() => invite(state, roomCode, manualCode));
}

async function invite(
  state: GatewayState,
  roomCode: string,
  manualCode: string | undefined,
): Promise<PublishedInvitation> {
  // Checked inside the queue, since the gateway may close while the request waits its turn.
  requireOpenGateway(state);
  const findOfRoom = (matches: (invitation: PendingInvitation) => boolean) =>
    [...state.invitations.values()].find(
      (invitation) => invitation.roomCode === roomCode && matches(invitation),
    );
  // The user is looking at the phone that this link or its digits brought.
  const inApproval = findOfRoom(({ approvalSocket }) => approvalSocket !== undefined);
  // Comes before the code is looked at: while the user decides, even a different or retired code
  // gets the published invitation back.
  if (inApproval) return inApproval.published;
  if (manualCode !== undefined) {
    if (state.retiredManualCodes.has(manualCode)) throw secureError("manual_pairing_code_replaced");
    if (!isSixDigits(manualCode)) throw new TypeError("invalid_manual_pairing_code");
  }
  // The digits found below aren't tested for their expiry, so expired ones have to be gone by now.
  pruneInvitations(state);

  const digits = findOfRoom(({ isManual, secret }) => isManual && secret === manualCode);
  // A link keeps its `helloCode` when its digits are rotated. Say it was made with 111111 and the
  // digits are now 222222: a call with 222222 finds the digits by their secret, and the link by
  // the budget they share.
  const link = findOfRoom(
    ({ isManual, helloCode, budget }) =>
      !isManual && (helloCode === (manualCode ?? roomCode) || budget === digits?.budget),
  );
  // A link near its end still counts while a phone is pairing by it, because a new link would
  // withdraw it and cancel that attempt.
  const isOffered = link && (link.expiresAt - Date.now() > SHORTEST_OFFER_MS || link.budget.running.size > 0);
  if (!isOffered) return createLink(state, roomCode, manualCode);
  const opening = [openInvitationListener(state, link)];
  if (digits) opening.push(openInvitationListener(state, digits));
  else if (manualCode !== undefined)
    opening.push(storeInvitation(state, await createDigits(state, link, manualCode)));
  await Promise.all(opening);
  return link.published;
}

async function createLink(
  state: GatewayState,
  roomCode: string,
  manualCode: string | undefined,
): Promise<PublishedInvitation> {
  const { native, serverDeviceId, serverFingerprintBase64, lanUrls } = state.options;
  // The map yields the oldest links first. With 16 of them, 16 + 1 - 16 = 1 is withdrawn; with 15
  // the result is 0 and all stay.
  const links = [...state.invitations.values()].filter(({ isManual }) => !isManual);
  for (const { budget } of links.slice(0, Math.max(0, links.length + 1 - MAX_PENDING_INVITATIONS)))
    withdrawInvitations(state, (other) => other.budget === budget, 1000, "Invitation replaced");

  const qrSecret = await native.generateQrSecret();
  const commitment = await native.qrSecretCommitment(qrSecret);
  // Taken after the native calls, so that their duration doesn't shorten the offer.
  const expiresAt = Date.now() + invitationTtlOf(state);
  const invitation: SecurePairingInvitation = Object.freeze({
    version: 2,
    roomCode: manualCode ?? roomCode,
    invitationId: createRelaySecret(randomBytes),
    serverDeviceId,
    expiresAt,
    qrSecret,
    rendezvous: createRelaySecret(randomBytes),
    serverFingerprint: serverFingerprintBase64,
    lanUrls: Object.freeze([...lanUrls]),
  });
  // `roomCode` stays the room that was asked for, by which later requests find the entry, while
  // `helloCode` is what the link itself carries: the digits, if there are any.
  const link: PendingInvitation = {
    invitationId: invitation.invitationId,
    isManual: false,
    secret: qrSecret,
    commitment,
    roomCode,
    helloCode: invitation.roomCode,
    expiresAt,
    budget: createPairingAttemptBudget(),
    published: Object.freeze({ pairingUrl: buildSecurePairingInvitationUrl(invitation), invitation }),
    admission: derivePairingRelayAdmission({
      ...invitation,
      peerFingerprintBase64: serverFingerprintBase64,
    }),
  };
  const ways = [link];
  if (manualCode !== undefined) ways.push(await createDigits(state, link, manualCode));
  const { budget } = link;
  try {
    await Promise.all(ways.map((way) => storeInvitation(state, way)));
  } catch (error) {
    // Entries are stored before their listeners open, so a failure can leave both in the map.
    const isNew = (other: PendingInvitation) => other.budget === budget;
    withdrawInvitations(state, isNew, 1011, "Invitation listener unavailable");
    throw error;
  }
  // The room's older offers go only once the new one can be reached; a failure above never gets
  // here.
  const isOlder = (other: PendingInvitation) => other.roomCode === roomCode && other.budget !== budget;
  withdrawInvitations(state, isOlder, 1000, "Invitation replaced");
  return link.published;
}

/** Six digits that lead where the other invitation does, until it expires unless told otherwise. */
export async function createDigits(
  { options }: GatewayState,
  { roomCode, budget, published, expiresAt }: PendingInvitation,
  code: string,
): Promise<PendingInvitation> {
  // The budget is the same object, not a copy, so a try with the digits uses up an attempt of the
  // link too.
  return {
    ...deriveManualPairingRelayMaterial(code, options.serverFingerprintBase64),
    isManual: true,
    secret: code,
    commitment: await options.native.qrSecretCommitment(code),
    roomCode,
    helloCode: code,
    expiresAt,
    budget,
    published,
  };
}

/** Lets phones come by the invitation; resolves when they can from anywhere. */
export function storeInvitation(state: GatewayState, invitation: PendingInvitation): Promise<void> {
  // Callers have awaited other work before this, and the gateway may have closed meanwhile.
  requireOpenGateway(state);
  state.invitations.set(invitation.invitationId, invitation);
  scheduleExpiry(state);
  return openInvitationListener(state, invitation);
}

async function openInvitationListener(
  { listeners }: GatewayState,
  { invitationId, admission, budget }: PendingInvitation,
): Promise<void> {
  // An attempt that is still running may be given back, and then the listener opens.
  if (budget.remaining > 0) await listeners.open(invitationId, admission);
}

/**
 * Drops the invitations that match. Nobody new comes by them; a phone in the middle of its pairing goes on, since it
 * may still be let in.
 */
export function removeInvitations(
  { invitations, listeners }: GatewayState,
  matches: (invitation: PendingInvitation) => boolean,
  code: number,
  reason: string,
): void {
  for (const invitation of [...invitations.values()].filter(matches)) {
    const { invitationId, budget } = invitation;
    invitations.delete(invitationId);
    listeners.remove(invitationId, code, reason, (socket) => budget.running.has(socket));
  }
}

/** The same for invitations that are taken back: whoever is pairing by them comes too late. */
export function withdrawInvitations(
  state: GatewayState,
  matches: (invitation: PendingInvitation) => boolean,
  code: number,
  reason: string,
): void {
  // The flag has to be set while the entries are still in the map. `rotateManualInvitation` reads
  // it and then stores no new digits. The filter runs again below, so it must not depend on the
  // flag.
  for (const invitation of state.invitations.values())
    if (matches(invitation)) invitation.budget.isCancelled = true;
  removeInvitations(state, matches, code, reason);
}

/** Drops what has expired; digits don't while the user is asked about their phone. */
export function pruneInvitations(state: GatewayState): void {
  const now = Date.now();
  removeInvitations(
    state,
    ({ expiresAt, approvalSocket }) => expiresAt <= now && !approvalSocket,
    1000,
    "Invitation expired",
  );
  scheduleExpiry(state);
}

/** Counts an attempt; fails when none is left. After the last one nobody else needs to come. */
export function beginAttempt(state: GatewayState, { budget }: PendingInvitation, socket: WebSocket): void {
  beginPairingAttempt(budget, socket);
  // The entries stay in the map although their listeners go, because `endAttempt` may give the
  // attempt back and open them again.
  if (budget.remaining > 0) return;
  for (const { invitationId } of invitationsOf(state, budget))
    state.listeners.remove(invitationId, 1000, "Invitation consumed", (other) => budget.running.has(other));
}

/** The invitation ends with the last attempt that fails. */
export function endAttempt(
  state: GatewayState,
  { budget }: PendingInvitation,
  socket: WebSocket,
  isGivenBack: boolean,
): void {
  // Has to come first: the test for exhaustion and the reopening of listeners both read the budget
  // it updates.
  endPairingAttempt(budget, socket, isGivenBack);
  if (isPairingExhausted(budget))
    removeInvitations(state, (other) => other.budget === budget, 1000, "Invitation consumed");
  else if (isGivenBack)
    for (const invitation of invitationsOf(state, budget))
      openInvitationListener(state, invitation).catch(() => {});
}

const invitationsOf = ({ invitations }: GatewayState, budget: PairingAttemptBudget): PendingInvitation[] =>
  [...invitations.values()].filter((invitation) => invitation.budget === budget);

function scheduleExpiry(state: GatewayState): void {
  clearTimeout(state.expiryTimer);
  // Entries under approval set no timer. `handlePairing` prunes when the approval is over, and
  // that brings them back into the reckoning.
  const ends = [...state.invitations.values()]
    .filter(({ approvalSocket }) => !approvalSocket)
    .map(({ expiresAt }) => expiresAt);
  if (ends.length === 0) return;
  // Ends 40 and 90 seconds away give a delay of 40 seconds; one that passed 5 ms ago gives 1, not
  // -5.
  const delayMs = Math.max(1, Math.min(...ends) - Date.now());
  state.expiryTimer = startDetachedTimer(() => pruneInvitations(state), delayMs);
}
