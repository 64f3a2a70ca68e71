/*
 * Keeps one current listener through which other computers come in to pair, and replaces it when
 * its offer has run out or other digits are wanted. A connection that comes in is noted in
 * `listenerNegotiations` with the time it was last heard, then handed to `negotiateHost`; it
 * leaves that map when it finishes or closes. A replaced listener stays in `retiredListeners`
 * while links in use still depend on it. `listenerOwners` tells which listener brought a
 * connection, which both retiring and forgetting a peer rely on.
 */
import { SHORTEST_OFFER_MS } from "../../v2/invitation/pairingInvitation.js";
import { createSecurePairingListener } from "../../v2/listener/securePairingListener.js";
import type {
  ListenerPeerConnection,
  SecureListenerEnrollment,
  SecurePairingListener,
} from "../../v2/listener/types.js";
import { recordLan } from "../diagnostics/lanStages.js";
import { localMemberOf, membersOf, routeForConnection } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import { type MeshState, readClock } from "../mesh.js";
import { discardUnusedAdmission, NOT_A_MEMBER } from "./commitMerge.js";
import { negotiateHost } from "./negotiateHost.js";
import { NEGOTIATION_TIMEOUT_MS, type PairingMesh } from "./negotiation.js";
import { withEnrollment } from "./pendingMerges.js";

export const MESH_CLOSED = "Group synchronization is closed.";

/** Waits for other computers, by a link and six digits. Resolves to what waits: the current listener while it serves. */
export const hostPairing = (mesh: PairingMesh, code?: string): Promise<SecurePairingListener> =>
  mesh.pairing.hosting.run(() => hostSerially(mesh, code));

async function hostSerially(mesh: PairingMesh, requested?: string): Promise<SecurePairingListener> {
  if (mesh.isClosed) throw new Error(MESH_CLOSED);
  const { pairing } = mesh;
  const { listener } = pairing;
  const negotiations = [...pairing.listenerNegotiations.keys()].filter(({ isOpen }) => isOpen);
  // Nobody takes the digits away from under a computer that is coming in by them.
  if (listener && (listener.manualPairingPending || negotiations.some(({ manualPairing }) => manualPairing)))
    return listener;
  const remainingMs = listener ? listener.invitation.expiresAt - Date.now() : 0;
  const isValid = listener !== null && remainingMs > 0;
  let code = requested;
  // Digits that were already replaced are never offered again: the caller gets the valid listener
  // with its current digits or, when that has expired, a new one whose digits aren't requested.
  if (code !== undefined && pairing.retiredManualCodes.has(code)) {
    if (isValid) return listener;
    code = undefined;
  }
  if (!localMemberOf(mesh, membersOf(mesh))) throw new Error(NOT_A_MEMBER);
  if (isValid) {
    // Example: with no attempts left and one open connection that came by link, a call without
    // digits replaces the listener, while a call with its current digits keeps it. Other digits
    // lead to a new listener in either case.
    const isOffered = listener.remainingAttempts > 0 && remainingMs > SHORTEST_OFFER_MS;
    if (code === undefined && isOffered) return listener;
    if (code === listener.pairingCode && (isOffered || negotiations.length > 0)) {
      recordLan(mesh, negotiations.length > 0 ? "pairingRefreshDuringJoin" : "pairingRefreshReused");
      return listener;
    }
  }
  if (listener) {
    recordLan(mesh, "pairingListenerRotated");
    // Cleared before the awaits, so that if closing or creating fails, the next call doesn't find
    // a listener that was given up.
    pairing.listener = null;
    await retire(mesh, listener);
  }
  const next = await createListener(mesh, code);
  // The mesh may have closed during the await. The new listener isn't in `pairing` yet, so
  // `stopHosting` couldn't have found it and it has to be closed here.
  if (mesh.isClosed) {
    await next.close();
    throw new Error(MESH_CLOSED);
  }
  pairing.listener = next;
  return next;
}

/** Ends a listener, but not the links in use that it has brought. */
async function retire(mesh: MeshState, listener: SecurePairingListener): Promise<void> {
  const { pairing, links } = mesh;
  // Only open connections that this listener brought and that have a route are kept. One that is
  // still negotiating without a route doesn't hold the listener.
  const kept = [...links.connections.keys()].filter(
    (connection) =>
      connection.isOpen &&
      pairing.listenerOwners.get(connection) === listener &&
      routeForConnection(mesh, connection) !== undefined,
  );
  if (kept.length === 0) {
    await listener.close();
    return;
  }
  // The listener closes with its last kept link: of two, the first to close leaves one in the set
  // and returns, the second empties it. Until then `stopHosting` can reach the listener through
  // `retiredListeners`.
  const inUse = new Set(kept);
  pairing.retiredListeners.add(listener);
  for (const connection of kept)
    connection.onClose(() => {
      inUse.delete(connection);
      if (inUse.size > 0) return;
      pairing.retiredListeners.delete(listener);
      listener.close().catch(() => {});
    });
  listener.retire(kept);
}

async function createListener(mesh: PairingMesh, pairingCode?: string): Promise<SecurePairingListener> {
  const { options, pairing, journal } = mesh;
  const { localDeviceId, roomCode, relayUrl } = options;
  // A connection may arrive before the creation resolves, while `listener` is still null. It waits
  // here and gets its owner once the listener is known.
  const arrived: ListenerPeerConnection[] = [];
  let listener: SecurePairingListener | null = null;
  const own = (connection: ListenerPeerConnection) =>
    listener ? pairing.listenerOwners.set(connection, listener) : arrived.push(connection);

  listener = await createSecurePairingListener({
    native: options.native,
    localDeviceId,
    roomCode,
    relayUrl,
    lanUrls: options.lanUrls,
    createRawSocket: options.createRawSocket,
    randomBytes: options.randomBytes,
    createMessageId: options.createId,
    pairingCode,
    // The address of the cloud relay may have changed since; nobody comes back by the old one.
    enrolledPeers: journal.enrollments.filter(
      ({ profile }) =>
        profile.localDeviceId === localDeviceId &&
        profile.relayUrl === relayUrl &&
        profile.roomCode === roomCode,
    ),
    manualApproval: pairing.manualApproval,
    persistPeer: (enrollment) => persistPeer(mesh, enrollment),
    forgetPeer: (sessionId) => discardUnusedAdmission(mesh, sessionId),
    onDiagnostic(code) {
      if (code === "secure_listener_manual_commit_failed" && !mesh.isClosed)
        options.onError(new Error("Connection interrupted. Try connecting again."));
    },
    onManualPairingCodeChanged(code, previousCode) {
      // Remembered so that a later call that still asks for the old digits doesn't replace the
      // listener.
      pairing.retiredManualCodes.add(previousCode);
      options.onManualPairingCodeChanged?.(code);
    },
    onConnection(connection) {
      // The owner is noted first where it is known, because the close handler set up by `receive`
      // looks it up.
      own(connection);
      receive(mesh, connection);
    },
  });
  for (const connection of arrived) own(connection);
  return listener;
}

async function persistPeer(mesh: MeshState, enrollment: SecureListenerEnrollment): Promise<void> {
  const { pairing, links } = mesh;
  recordLan(mesh, "pairingAdmissionPersistStarted");
  // Looks at the maps when called, not when the save was requested, so a session that has come
  // into use meanwhile counts.
  const isInUse = (sessionId: string) =>
    [...pairing.listenerNegotiations.keys(), ...links.connections.keys()].some(
      ({ profile }) => profile.sessionId === sessionId,
    );
  await save(mesh, (journal) => withEnrollment(journal, enrollment, isInUse));
  recordLan(mesh, "pairingAdmissionPersisted");
}

/** Somebody has come in: new, or back for a merge. */
function receive(mesh: PairingMesh, connection: ListenerPeerConnection): void {
  const { options, pairing } = mesh;
  const { sessionId } = connection.profile;
  let attemptId: string | undefined;
  const { listenerNegotiations } = pairing;
  // May run twice, once from the negotiation and again on close. Clearing `attemptId` makes sure
  // that the end of an attempt is told once.
  const finished = () => {
    listenerNegotiations.delete(connection);
    if (attemptId !== undefined) callSafely(options.onPairingEnded, attemptId);
    attemptId = undefined;
  };
  listenerNegotiations.set(connection, readClock(mesh));
  connection.onMessage(() => {
    // A finished negotiation isn't put back into the map by a later message.
    if (listenerNegotiations.has(connection)) listenerNegotiations.set(connection, readClock(mesh));
  });
  connection.onClose(() => {
    finished();
    void forgetUnlessNeeded(mesh, connection, sessionId);
  });
  // Only a fresh pairing counts as an attempt; a device that comes back has no `attemptId`, so
  // neither its start nor its end is told. The start is told before `negotiateHost` can call
  // `finished`.
  if (connection.freshPairing && connection.isOpen && !mesh.isClosed) {
    attemptId = options.createId();
    callSafely(options.onPairingStarted, attemptId);
  }
  negotiateHost(mesh, connection, finished);
}

/** Whoever has come in and fallen silent, as without a network, keeps nobody else from pairing any longer. */
export function endStuckNegotiations(mesh: MeshState): void {
  const now = readClock(mesh);
  // Goes through a copy, as closing a connection removes its entry. Each message renews `heardAt`,
  // so only silence counts, and a silence of exactly the limit is still allowed.
  for (const [connection, heardAt] of [...mesh.pairing.listenerNegotiations])
    if (now - heardAt > NEGOTIATION_TIMEOUT_MS) connection.close();
}

/** A computer that leaves without a merge has no reason to come back, and takes nobody's place. */
async function forgetUnlessNeeded(
  mesh: MeshState,
  connection: ListenerPeerConnection,
  sessionId: string,
): Promise<void> {
  try {
    await discardUnusedAdmission(mesh, sessionId);
  } catch {
    // The next start forgets it.
  }
  // Read after the discard: an enrollment that is still in the journal, kept on purpose or because
  // the save failed, leaves the peer with its listener.
  const isNeeded = mesh.journal.enrollments.some(({ profile }) => profile.sessionId === sessionId);
  if (!isNeeded) mesh.pairing.listenerOwners.get(connection)?.removePeer(sessionId);
}

function callSafely(call: ((attemptId: string) => void) | undefined, attemptId: string): void {
  try {
    call?.(attemptId);
  } catch {
    // Who is told of a pairing can't stop it.
  }
}
