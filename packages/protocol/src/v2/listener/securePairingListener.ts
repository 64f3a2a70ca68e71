/*
 * Builds the listener that admits a new computer and serves the enrolled ones. It gathers link,
 * digits, budget, enrolments and routes in one mutable state object, opens the cloud sockets, and
 * returns a frozen handle whose getters and methods work on that state. Sockets arrive from the
 * cloud or are passed in from the local network, and both kinds end up in serveRoute. Retiring
 * stops newcomers but can spare chosen connections for a while; closing hangs up on everybody.
 */
import { isSixDigits } from "../../values/primitives.js";
import { SerialQueue } from "../../values/serialQueue.js";
import { secureError } from "../errors.js";
import { createPairingAttemptBudget } from "../hosting/attempts.js";
import { createCloudListeners } from "../hosting/cloudListeners.js";
import { startDetachedTimer } from "../hosting/detachedTimer.js";
import { ManualPairingApproval } from "../invitation/manualApproval.js";
import type { GroupPeerConnection } from "../transport/peerConnection.js";
import { RAW_SOCKET_OPEN, type RawSocket } from "../wire/rawSocket.js";
import { createCloudRules, findEntrance, openCloudRoute } from "./cloudRoutes.js";
import {
  createDigits,
  createLink,
  createLinkEntrance,
  isOffered,
  publishDigits,
  reviewInvitations,
} from "./invitations.js";
import { RouteSocket } from "./routeSocket.js";
import { serveRoute } from "./serveRoute.js";
import { readEnrollments, readLimits } from "./settings.js";
import type { ListenerRoute, ListenerState } from "./state.js";
import type { SecurePairingListener, SecurePairingListenerOptions } from "./types.js";

/** With addresses in the local network the link works without the cloud relay, which may be away. */
const PATIENCE_WITH_CLOUD_MS = 2000;

/**
 * Lets one new computer in, by the link or by the six digits, and takes those back that know this one. Resolves when
 * they can come; fails when the options are wrong or nobody could.
 */
export async function createSecurePairingListener(
  options: SecurePairingListenerOptions,
): Promise<SecurePairingListener> {
  const limits = readLimits(options);
  const { native } = options;
  const status = await native.status();
  if (!status.available || !status.fingerprintBase64) throw secureError("native_crypto_unavailable");
  const { fingerprintBase64 } = status;
  const code = options.pairingCode ?? (await native.generatePairingCode());
  // Checks a code from the options and a generated one alike.
  if (!isSixDigits(code)) throw secureError("invalid_secure_listener_code");
  // Link and first digits share this moment; digits drawn later get a full term of their own.
  const expiresAt = Date.now() + limits.invitationTtlMs;
  const { invitation, pairingUrl } = await createLink(options, fingerprintBase64, expiresAt);

  // The cloud listeners need rules that refer to the state, so the state has to exist first. It is
  // the same object under another type, and nothing may use its cloud field before the assignment
  // below.
  const partial: Omit<ListenerState, "cloud"> = {
    options,
    limits,
    fingerprintBase64,
    approval:
      options.manualApproval ??
      new ManualPairingApproval((request) => options.onManualPairingRequest?.(request)),
    link: await createLinkEntrance(options, invitation),
    digits: await createDigits(options, fingerprintBase64, code, expiresAt),
    publishedCode: code,
    retiredCodes: new Set(),
    budget: createPairingAttemptBudget(limits.maxAttempts),
    commits: new SerialQueue(),
    enrolled: readEnrollments(options, fingerprintBase64),
    routes: new Set(),
    isRetired: false,
    isClosed: false,
  };
  const state = partial as ListenerState;
  const opened = (key: string, socket: RouteSocket) => {
    const entrance = findEntrance(state, key);
    // The key may have lost its invitation or enrolment while the socket was opening.
    if (!entrance) {
      socket.close();
      return;
    }
    void serveRoute(state, socket, "cloud", entrance);
    // New digits are announced only here, when a socket for them is open. A link is ignored by
    // publishDigits.
    if ("invitationId" in entrance) publishDigits(state, entrance);
  };
  Object.assign(state, { cloud: createCloudListeners(createCloudRules(state, opened)) });
  try {
    await open(state, invitation.lanUrls.length > 0);
  } catch (error) {
    // Some sockets and the expiry timer may already be running, and the caller gets no handle to
    // stop them.
    close(state);
    throw error;
  }

  return Object.freeze<SecurePairingListener>({
    invitation,
    pairingUrl,
    // Read from the state on each access. During a change it still gives the old digits, until the
    // new ones can be reached.
    get pairingCode() {
      return state.publishedCode;
    },
    get remainingAttempts() {
      return state.isClosed || state.budget.isConsumed ? 0 : state.budget.remaining;
    },
    get manualPairingPending() {
      return state.approvalRoute !== undefined && !state.budget.isConsumed;
    },
    decideManualPairing: (attemptId, approve) => state.approval.decide(attemptId, approve),
    // Without published addresses every such socket is refused, even with the right id.
    acceptLanSocket: (invitationId, socket) =>
      invitation.lanUrls.length > 0 && acceptLanSocket(state, invitationId, socket),
    retire: (kept) => retire(state, kept),
    // Resolves at once, without waiting for the other ends.
    close: async () => close(state),
    removePeer: (sessionId) => removePeer(state, sessionId),
  });
}

/** Opens every socket at the cloud relay. */
async function open(state: ListenerState, isInLan: boolean): Promise<void> {
  const { link, digits, enrolled } = state;
  // All are started together, and the first failure rejects the whole.
  const opening = Promise.all([
    openCloudRoute(state, link.invitationId, link.admission),
    digits && openCloudRoute(state, digits.invitationId, digits.admission),
    ...[...enrolled].map(([key, { profile }]) => openCloudRoute(state, key, profile.relayAdmission)),
  ]);
  // Runs before the wait, so that the expiry is watched even while the relay is slow to answer.
  reviewInvitations(state);
  if (!isInLan) {
    await opening;
    return;
  }
  // If the relay needs 5000 ms, the listener is ready after 2000 and the opening goes on behind
  // it. A later failure is still handled, because the race has subscribed to it.
  const patience = new Promise<void>((resolve) => startDetachedTimer(resolve, PATIENCE_WITH_CLOUD_MS));
  await Promise.race([opening, patience]).catch((error: Error) => {
    // A relay that can't be reached is tolerable with local addresses; any other error still fails
    // the start.
    if (error.message !== "secure_listener_open_failed") throw error;
  });
}

function acceptLanSocket(state: ListenerState, invitationId: string, raw: RawSocket): boolean {
  const { link, routes, budget } = state;
  // Local callers may not outnumber the attempts left: with three left and three local routes
  // present, a fourth is refused.
  const callers = [...routes].filter(({ transport }) => transport === "lan").length;
  if (
    invitationId !== link.invitationId ||
    !isOffered(state, link) ||
    raw.readyState !== RAW_SOCKET_OPEN ||
    callers >= budget.remaining
  )
    return false;
  // From here the listener owns the socket. On a refusal above it is left untouched and stays with
  // the caller.
  void serveRoute(state, new RouteSocket(raw), "lan", link);
  return true;
}

/** Hangs up on everybody but those who are spared. */
function stop(state: ListenerState, spared: readonly ListenerRoute[]): void {
  const { cloud, link, digits, enrolled, routes } = state;
  const isSpared = (socket: RouteSocket) => spared.some((route) => route.socket === socket);
  // The digits are null while new ones are being drawn, hence the check for a key.
  for (const key of [link.invitationId, digits?.invitationId, ...enrolled.keys()])
    if (key) cloud.remove(key, 1000, "Secure listener stopped", isSpared);
  // Goes over a copy, because closing calls the close listeners at once and they may change the
  // set.
  for (const { socket } of [...routes]) if (!isSpared(socket)) socket.close();
}

function retire(state: ListenerState, connections: readonly GroupPeerConnection[]): void {
  if (state.isClosed || state.isRetired) return;
  // Set before anything is closed: handshakes that fail as a result then find the listener over
  // and neither draw digits nor reopen a socket.
  state.isRetired = true;
  // Matches the very objects handed to onConnection. A route still in its handshake has none and
  // is dropped.
  const kept = [...state.routes].filter(({ connection }) => connection && connections.includes(connection));
  stop(state, kept);
  if (kept.length === 0) {
    close(state);
    return;
  }
  // With a handshake limit of 30000 ms and a link that ends in 12000, the spared connections get
  // 12000. If the link has already expired, the result is raised to 1.
  const timeLeft = Math.min(state.limits.handshakeTimeoutMs, state.link.expiresAt - Date.now());
  state.retirementTimer = startDetachedTimer(() => close(state), Math.max(1, timeLeft));
}

function close(state: ListenerState): void {
  // Comes first, so that a review set off by the closing sockets withdraws the invitations and
  // starts no new expiry timer.
  state.isClosed = true;
  clearTimeout(state.expiryTimer);
  clearTimeout(state.retirementTimer);
  stop(state, []);
}

function removePeer({ enrolled, cloud, routes }: ListenerState, sessionId: string): void {
  // Deleted first, so that a reconnect still in its handshake fails its last check against the
  // enrolments.
  enrolled.delete(sessionId);
  cloud.remove(sessionId, 1000, "Secure listener stopped");
  // The computer may still be here by the invitation that brought it.
  for (const { connection, socket } of [...routes])
    if (connection?.profile.sessionId === sessionId) socket.close();
}
