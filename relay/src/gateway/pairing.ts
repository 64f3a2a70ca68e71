/*
 * Takes a new phone from its first pairing frame to being enrolled. The invitation is looked up
 * and the request checked before an attempt is counted, so a malformed or late request costs none.
 * Then the phone proves that it knows the secret, the user is asked if it came by digits, and the
 * pairing is committed. Whatever the outcome, the attempt is closed again, and digits that didn't
 * lead to an approval are replaced.
 */
import {
  answerPairing,
  askForApproval,
  createSecurePairingTranscript,
  HANDSHAKE_TIMEOUT_MS,
  isRouteId,
  MANUAL_PAIRING_UPDATE_REQUIRED,
  type PairingEnvelope,
  type PairingOpaqueRequestFrame,
  SecureJsonSession,
  type SecurePairingFrame,
  secureError,
  sendPairingFrame,
} from "@vantorel/protocol/v2";
import { commitPairing } from "./commitPairing.js";
import { createMessageId, type GatewayHandshake, refuseSocket, waitForGatewayEnvelope } from "./handshake.js";
import { beginAttempt, endAttempt, pruneInvitations } from "./invitations.js";
import { otherManualAttemptOwnsHost, rotateManualInvitation } from "./manualCodes.js";
import { type GatewayState, isDesktopIdentity, type PendingInvitation } from "./state.js";

/** Lets a new phone prove that it has seen an invitation, and enrols it. */
export async function handlePairing(
  state: GatewayState,
  handshake: GatewayHandshake,
  first: PairingEnvelope,
): Promise<void> {
  const { socket } = handshake;
  const { invitation, request } = await findInvitation(state, handshake, first);
  // Stands outside the `try`: if no attempt can be begun, there is none for `finally` to end.
  beginAttempt(state, invitation, socket);
  const progress: ApprovalProgress = { isAsked: false, isApproved: false };
  try {
    await pair(state, handshake, invitation, request, progress);
  } catch (error) {
    // At once: new digits take a while.
    refuseSocket(socket);
    throw error;
  } finally {
    // Must be cleared before the pruning below, which spares any invitation that still has an
    // approval socket.
    if (invitation.approvalSocket === socket) invitation.approvalSocket = undefined;
    // An attempt is given back if the user was asked and didn't approve. A phone that fails its
    // proof was never asked about, so its attempt stays spent, as does any failed attempt by link.
    endAttempt(state, invitation, socket, progress.isAsked && !progress.isApproved);
    // Comes after `endAttempt`, which may have removed the invitation for good; the rotation then
    // finds it gone and stops. It isn't awaited, so the socket's handling doesn't wait for new
    // digits.
    if (invitation.isManual && !progress.isApproved)
      rotateManualInvitation(state, invitation, socket).catch(() => {});
    pruneInvitations(state);
  }
}

/**
 * Filled in by `pair` and read by `handlePairing`, which thus knows how far things got even when
 * `pair` throws.
 */
interface ApprovalProgress {
  isAsked: boolean;
  isApproved: boolean;
}

/** The invitation that the phone has come by, and its request once that is worth an attempt. */
async function findInvitation(
  state: GatewayState,
  handshake: GatewayHandshake,
  { routeId, payload: first }: PairingEnvelope,
): Promise<{ invitation: PendingInvitation; request: PairingOpaqueRequestFrame }> {
  if (first.type === "pairing.manual.request") throw new Error(MANUAL_PAIRING_UPDATE_REQUIRED);
  const isManual = first.type === "pairing.manual.approval.request";
  const requireFreeHost = () => {
    if (isManual && otherManualAttemptOwnsHost(state, handshake.socket))
      throw secureError("manual_pairing_busy");
  };
  // Asked here and again after the wait for the next frame, during which another phone may have
  // reached the user.
  requireFreeHost();
  pruneInvitations(state);
  const invitation = state.invitations.get(routeId);
  // An unknown route gives undefined, which equals neither true nor false, so this one test
  // catches both a missing invitation and one of the other kind.
  if (invitation?.isManual !== isManual || first.invitationId !== routeId)
    throw secureError(isManual ? "manual_invitation_unavailable" : "qr_invitation_unavailable");

  // By link, the first frame is already the request. By digits, it only announces the phone, which
  // gets an offer and then sends the request.
  let request: SecurePairingFrame = first;
  if (isManual) {
    const { serverDeviceId, serverFingerprintBase64: serverFingerprint } = state.options;
    sendPairingFrame(handshake.socket, routeId, {
      type: "pairing.manual.approval.offer",
      invitationId: routeId,
      serverDeviceId,
      serverFingerprint,
      expiresAt: invitation.expiresAt,
    });
    request = await waitForGatewayEnvelope(handshake, "pairing", routeId);
    requireFreeHost();
  }
  // The wait above may have outlasted the invitation since it was pruned for.
  if (invitation.expiresAt <= Date.now()) throw secureError("pairing_invitation_expired");
  if (
    request.type !== "pairing.opaque.request" ||
    request.invitationId !== routeId ||
    (isManual && request.clientDeviceId !== first.clientDeviceId) ||
    // Before the user is asked: such a device could never be stored, or would pass for this desktop.
    !isRouteId(request.clientDeviceId) ||
    isDesktopIdentity(state.options, request.clientDeviceId)
  )
    throw secureError("pairing_request_invalid");
  return { invitation, request };
}

async function pair(
  state: GatewayState,
  handshake: GatewayHandshake,
  invitation: PendingInvitation,
  request: PairingOpaqueRequestFrame,
  progress: ApprovalProgress,
): Promise<void> {
  const { socket, inbox } = handshake;
  const { native, serverDeviceId } = state.options;
  const { invitationId: routeId, isManual, secret, commitment, roomCode } = invitation;
  const { clientDeviceId: deviceId } = request;
  const { channel, fingerprintBase64 } = await answerPairing(
    native,
    secret,
    createSecurePairingTranscript(routeId, deviceId, serverDeviceId, commitment),
    request,
    {
      send: (frame: SecurePairingFrame) => sendPairingFrame(socket, routeId, frame),
      receive: () => waitForGatewayEnvelope(handshake, "pairing", routeId),
    },
  );
  const session = new SecureJsonSession(channel, createMessageId);
  try {
    // The fingerprint is known only after the proof, and a collision should end the pairing before
    // the user is bothered.
    requireFreeIdentity(state, deviceId, fingerprintBase64);
    if (isManual) {
      state.approvalRoom = roomCode;
      await askForApproval({
        approval: state.approval,
        attemptId: createMessageId(),
        socket,
        inbox,
        routeId,
        session,
        timeoutMs: HANDSHAKE_TIMEOUT_MS,
        // From here the invitation is kept from expiring, other pairings by digits are turned away
        // as busy, and the handshake's time limit no longer cuts the user short.
        onAsked() {
          progress.isAsked = true;
          invitation.approvalSocket = socket;
          handshake.stopTimer();
        },
      });
      // Reached only if `askForApproval` returns normally, so a refusal has to arrive as an
      // exception.
      progress.isApproved = true;
    }
    await commitPairing(state, { handshake, invitation, session, deviceId, fingerprintBase64 });
  } catch (error) {
    session.close().catch(() => {});
    throw error;
  }
}

/** One key for each device, and one device for each key: the store of the paired devices takes nothing else. */
function requireFreeIdentity({ peers, options }: GatewayState, deviceId: string, fingerprint: string): void {
  // A known device that comes with its known key passes, so it can pair again.
  const isTaken = [...peers.values()].some(
    (peer) => peer.deviceId === deviceId && peer.fingerprintBase64 !== fingerprint,
  );
  if (isTaken || fingerprint === options.serverFingerprintBase64)
    throw secureError("pairing_identity_collision");
}
