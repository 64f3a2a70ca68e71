import { startDetachedTimer } from "../hosting/detachedTimer.js";
import {
  buildSecurePairingInvitationUrl,
  MAX_LAN_ENDPOINTS,
  MAX_PAIRING_URL_CHARACTERS,
  type SecurePairingInvitation,
} from "../invitation/pairingInvitation.js";
import { isGroupLanEndpoint } from "../transport/addresses.js";
import {
  createRelaySecret,
  deriveManualPairingRelayMaterial,
  derivePairingRelayAdmission,
} from "../transport/relayAdmission.js";
import type { ListenerInvitation, ListenerState } from "./state.js";
import type { SecurePairingListenerOptions } from "./types.js";

export interface PublishedLink {
  readonly invitation: SecurePairingInvitation;
  readonly pairingUrl: string;
}

/** A new link, with as many of the computer's addresses as its QR code has room for. */
export async function createLink(
  { native, localDeviceId, roomCode, randomBytes, lanUrls = [] }: SecurePairingListenerOptions,
  serverFingerprint: string,
  expiresAt: number,
): Promise<PublishedLink> {
  const content = {
    version: 2,
    roomCode,
    invitationId: `group_${createRelaySecret(randomBytes)}`,
    serverDeviceId: localDeviceId,
    expiresAt,
    qrSecret: await native.generateQrSecret(),
    rendezvous: createRelaySecret(randomBytes),
    serverFingerprint,
  } as const;
  const addresses = [...new Set(lanUrls)].filter(isGroupLanEndpoint).slice(0, MAX_LAN_ENDPOINTS);
  for (;;) {
    const invitation = Object.freeze({ ...content, lanUrls: Object.freeze([...addresses]) });
    const pairingUrl = buildSecurePairingInvitationUrl(invitation);
    if (pairingUrl.length <= MAX_PAIRING_URL_CHARACTERS || addresses.pop() === undefined)
      return { invitation, pairingUrl };
  }
}

export async function createLinkEntrance(
  { native }: SecurePairingListenerOptions,
  invitation: SecurePairingInvitation,
): Promise<ListenerInvitation> {
  const { invitationId, qrSecret: secret, expiresAt, serverFingerprint } = invitation;
  return {
    invitationId,
    isManual: false,
    secret,
    commitment: await native.qrSecretCommitment(secret),
    admission: derivePairingRelayAdmission({ ...invitation, peerFingerprintBase64: serverFingerprint }),
    expiresAt,
  };
}

export const createDigits = async (
  { native }: SecurePairingListenerOptions,
  fingerprintBase64: string,
  code: string,
  expiresAt: number,
): Promise<ListenerInvitation> => ({
  ...deriveManualPairingRelayMaterial(code, fingerprintBase64),
  isManual: true,
  secret: code,
  commitment: await native.qrSecretCommitment(code),
  expiresAt,
});

/** Whether this listener lets nobody new in any more. */
export const isOver = ({ isClosed, isRetired, budget }: ListenerState): boolean =>
  isClosed || isRetired || budget.isConsumed;

/** Whether somebody new may begin to come in by it. */
export const isOffered = (state: ListenerState, invitation: ListenerInvitation): boolean =>
  !isOver(state) &&
  (invitation === state.link || invitation === state.digits) &&
  state.budget.remaining > 0 &&
  invitation.expiresAt > Date.now();

/**
 * Brings the open sockets in line with what is offered, after every change of that and when it expires. Who has begun
 * to talk goes on: the last attempt may be the right one.
 */
export function reviewInvitations(state: ListenerState): void {
  const { cloud, link, digits, routes } = state;
  clearTimeout(state.expiryTimer);
  const ends: number[] = [];
  for (const invitation of digits ? [link, digits] : [link]) {
    const { invitationId, admission, expiresAt } = invitation;
    if (isOffered(state, invitation)) {
      ends.push(expiresAt);
      cloud.open(invitationId, admission).catch(() => {});
    } else withdraw(state, invitation);
  }
  if (!isOffered(state, link))
    for (const { socket, entrance } of routes) if (entrance === link && !socket.isBusy) socket.close();
  if (ends.length > 0)
    state.expiryTimer = startDetachedTimer(
      () => reviewInvitations(state),
      Math.max(1, Math.min(...ends) - Date.now()),
    );
}

/** Nobody else comes by it through the cloud. */
export const withdraw = ({ cloud }: ListenerState, { invitationId }: ListenerInvitation): void =>
  cloud.remove(invitationId, 1000, "Secure listener stopped", ({ isBusy }) => isBusy);

/** The window shows new digits only once somebody can come by them. */
export function publishDigits(state: ListenerState, invitation: ListenerInvitation): void {
  const { publishedCode, options } = state;
  if (!invitation.isManual || invitation.secret === publishedCode || !isOffered(state, invitation)) return;
  state.publishedCode = invitation.secret;
  try {
    options.onManualPairingCodeChanged?.(invitation.secret, publishedCode);
  } catch {
    // The digits hold, whoever fails to show them.
  }
}
