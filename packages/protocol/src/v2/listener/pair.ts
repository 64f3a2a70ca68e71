/*
 * Takes one new computer through a pairing attempt and then serves its connection. The route waits
 * for a first frame, the attempt is booked against the shared budget, and the exchange, any
 * approval by the user and the enrolment follow. A progress record, filled in along the way, tells
 * the cleanup how far an attempt got when it ended by an exception. The cleanup settles the
 * budget, replaces digits that may have been guessed at, and reviews what is still offered, all
 * before the connection starts.
 */
import { secureError } from "../errors.js";
import { answerPairing } from "../handshakes/answer.js";
import type { PairingOpaqueRequestFrame, SecurePairingFrame } from "../handshakes/pairing/frames.js";
import { createSecurePairingTranscript } from "../handshakes/pairing/transcript.js";
import { askForApproval } from "../hosting/askForApproval.js";
import { beginPairingAttempt, endPairingAttempt } from "../hosting/attempts.js";
import { requireHandshakeFrame } from "../hosting/handshakeFrame.js";
import { MANUAL_PAIRING_UPDATE_REQUIRED } from "../invitation/manualControls.js";
import { SecureJsonSession } from "../records/secureSession.js";
import { type SecureWireEnvelope, sendPairingFrame } from "../wire/wireEnvelope.js";
import { commitPairing } from "./commitPairing.js";
import { type ProvenPeer, runConnection } from "./connection.js";
import { nextCaller, nextFrame } from "./handshake.js";
import { isOffered, reviewInvitations } from "./invitations.js";
import { replaceDigits } from "./replaceDigits.js";
import type { RouteSocket } from "./routeSocket.js";
import { type ListenerInvitation, type ListenerRoute, type ListenerState, report } from "./state.js";

/**
 * Written by admit and read by pair after success or failure, since an exception couldn't return
 * it.
 */
interface Progress {
  /** The secret has been used: somebody who doesn't know it has learned that a guess was wrong. */
  isProving: boolean;
  isAsked: boolean;
  isApproved: boolean;
}

/** Lets a new computer prove that it has seen the invitation, enrols it, and carries its connection. */
export async function pair(
  state: ListenerState,
  route: ListenerRoute,
  invitation: ListenerInvitation,
): Promise<void> {
  const { budget } = state;
  const { socket } = route;
  const first = await waitForAttempt(state, route, invitation);
  countAttempt(state, socket);
  const progress: Progress = { isProving: false, isAsked: false, isApproved: false };
  let peer: ProvenPeer;
  try {
    peer = await admit(state, route, invitation, first, progress);
  } catch (error) {
    // After the user's yes, a failure can only come from enrolment, and the user expects a result.
    // Closing or retiring the listener explains the failure by itself.
    if (progress.isApproved && !state.isClosed && !state.isRetired)
      report(state, "secure_listener_manual_commit_failed", error);
    throw error;
  } finally {
    const { isProving, isAsked, isApproved } = progress;
    // Another route may hold the approval by now, and its entry has to stay.
    if (state.approvalRoute === route) state.approvalRoute = undefined;
    endPairingAttempt(budget, socket, isAsked && !isApproved);
    // A malformed request leaves the digits as they are, because the secret wasn't used. For a
    // link isApproved stays false even on success, but replaceDigits then does nothing, since the
    // link isn't the current digits.
    if (isProving && !isApproved) replaceDigits(state, invitation);
    reviewInvitations(state);
  }
  // Outside the try block, so that a connection that ends hours later neither settles the attempt
  // again nor counts as a failed enrolment.
  await runConnection(state, route, peer);
}

/** After the last one nobody else needs to come. */
function countAttempt(state: ListenerState, socket: RouteSocket): void {
  // Must be set before the review, which may close idle sockets of the link once the attempts are
  // used up. After nonsense nextCaller has failed before setting it.
  socket.isBusy = true;
  beginPairingAttempt(state.budget, socket);
  reviewInvitations(state);
}

/** The first frame of a computer that may try. Nonsense costs an attempt as well. */
async function waitForAttempt(
  state: ListenerState,
  route: ListenerRoute,
  invitation: ListenerInvitation,
): Promise<SecureWireEnvelope> {
  const { budget, approval } = state;
  const { socket, inbox } = route;
  const first = await nextCaller(state, route).catch((error) => {
    // Tells a caller who sent something unusable from a socket that closed in silence: only the
    // first costs an attempt.
    if (inbox.hasReceived && isOffered(state, invitation)) {
      countAttempt(state, socket);
      endPairingAttempt(budget, socket, false);
    }
    throw error;
  });
  // Waiting has no time limit, so the invitation may meanwhile have expired, been replaced or run
  // out of attempts.
  if (!isOffered(state, invitation)) throw secureError("secure_listener_invitation_unavailable");
  // Somebody else's request is on the screen: this one has tried nothing yet, and may come again.
  if (invitation.isManual && approval.pending()) throw secureError("manual_pairing_busy");
  return first;
}

/**
 * The order matters: the request is checked before the secret is used, the identity before the
 * user is asked, and nothing is stored until all of that has succeeded.
 */
async function admit(
  state: ListenerState,
  route: ListenerRoute,
  invitation: ListenerInvitation,
  first: SecureWireEnvelope,
  progress: Progress,
): Promise<ProvenPeer> {
  const { options, limits, approval } = state;
  const { socket, inbox } = route;
  const { native, localDeviceId, createMessageId } = options;
  const { invitationId: routeId, isManual, secret, commitment } = invitation;
  const frame = requireHandshakeFrame(first, "pairing", routeId, "invalid_secure_listener_handshake");
  const request = await readRequest(state, route, invitation, frame);
  const { clientDeviceId: deviceId } = request;
  // Set before the exchange, because even one that breaks off may have tested a guess.
  progress.isProving = true;
  const { channel, fingerprintBase64 } = await answerPairing(
    native,
    secret,
    createSecurePairingTranscript(routeId, deviceId, localDeviceId, commitment),
    request,
    {
      send: (frame: SecurePairingFrame) => sendPairingFrame(socket, routeId, frame),
      receive: () => nextFrame(state, route, "pairing", routeId),
    },
  );
  const session = new SecureJsonSession(channel, createMessageId);
  route.session = session;
  // Done before the approval, so that the user isn't asked about a computer that would be refused
  // anyway.
  requireFreeIdentity(state, deviceId, fingerprintBase64);
  if (isManual) {
    await askForApproval({
      approval,
      attemptId: createMessageId(),
      socket,
      inbox,
      routeId,
      session,
      timeoutMs: limits.handshakeTimeoutMs,
      // The route's timer has been running since the first frame and would hang up while the user
      // still decides. Recording the route also makes the listener show the request as pending.
      onAsked() {
        progress.isAsked = true;
        state.approvalRoute = route;
        clearTimeout(route.timer);
      },
    });
    // Has to precede the enrolment: if that fails, the failure is reported and the digits stay,
    // since the computer did know them.
    progress.isApproved = true;
  }
  const { profile, greeting } = await commitPairing(state, route, invitation, deviceId, fingerprintBase64);
  // The connection keeps the invitation's id as its route, although the new profile has a session
  // id of its own. That id serves when the computer comes back.
  return { routeId, session, profile, greeting, freshPairing: true, manualPairing: isManual };
}

/** The request that begins the exchange. Who comes by the digits is told first whom they have reached. */
async function readRequest(
  state: ListenerState,
  route: ListenerRoute,
  { invitationId: routeId, isManual, expiresAt }: ListenerInvitation,
  first: SecurePairingFrame,
): Promise<PairingOpaqueRequestFrame> {
  const { localDeviceId: serverDeviceId } = state.options;
  let request = first;
  if (isManual) {
    // This fails before the secret is used, so an outdated computer doesn't make the digits
    // change.
    if (first.type !== "pairing.manual.approval.request") throw new Error(MANUAL_PAIRING_UPDATE_REQUIRED);
    sendPairingFrame(route.socket, routeId, {
      type: "pairing.manual.approval.offer",
      invitationId: routeId,
      serverDeviceId,
      serverFingerprint: state.fingerprintBase64,
      expiresAt,
    });
    request = await nextFrame(state, route, "pairing", routeId);
  }
  // By a link the first frame is the request itself, so the last comparison holds trivially. By
  // digits it keeps a computer from changing its device id between the two frames.
  if (
    request.type !== "pairing.opaque.request" ||
    request.clientDeviceId === serverDeviceId ||
    ("clientDeviceId" in first && first.clientDeviceId !== request.clientDeviceId)
  )
    throw secureError("invalid_secure_listener_handshake");
  return request;
}

/** One key for each computer: another one can't take its place. */
function requireFreeIdentity(
  { enrolled, fingerprintBase64: ownFingerprint }: ListenerState,
  deviceId: string,
  fingerprint: string,
): void {
  // If device A is enrolled with key K1, A with K1 may pair again, while A with K2 is refused. The
  // second check refuses a computer that shows this desktop's own key.
  const isTaken = [...enrolled.values()].some(
    ({ profile }) => profile.remoteDeviceId === deviceId && profile.remoteFingerprintBase64 !== fingerprint,
  );
  if (isTaken || fingerprint === ownFingerprint) throw secureError("secure_listener_identity_collision");
}
