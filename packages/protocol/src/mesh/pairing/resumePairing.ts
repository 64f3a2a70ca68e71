import { SECURE_SOCKET_OPEN } from "../../v2/transport/clientSocket.js";
import { localMemberOf, membersOf } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import { type MeshState, readClock } from "../mesh.js";
import { openSecureSocket } from "../openSecureSocket.js";
import type { PendingMerge } from "../records.js";
import { commitMerge, isUndecided } from "./commitMerge.js";
import { hostPairing } from "./hostPairing.js";
import { runOnSocket } from "./joinPairing.js";
import type { PairingMesh } from "./negotiation.js";
import { isCommittedIn, isHopeless, withoutAdmissions, withoutMerges } from "./pendingMerges.js";

const RETRY_MS = 15_000;

/** What an earlier run has left of pairings that came to nothing. To be called before anybody can come in. */
export const forgetFormerAdmissions = (mesh: MeshState): Promise<void> =>
  save(mesh, (journal) => withoutAdmissions(journal));

/**
 * Goes on with every merge that was interrupted. What is decided is completed here, what can't come about any more is
 * forgotten, and hosts are asked about the rest. Called often: each merge has a time before which it isn't tried again.
 */
export function resumePending(mesh: PairingMesh): void {
  const { journal, pairing, options } = mesh;
  if (mesh.isClosed || journal.pendingMerges.length === 0 || !localMemberOf(mesh, membersOf(mesh))) return;
  const now = readClock(mesh);
  const { shared: state } = options.node;
  const isOver = (merge: PendingMerge) =>
    !isRunning(mesh, merge) && isHopeless(state, merge, isUndecided(mesh, merge), now);
  if (journal.pendingMerges.some(isOver))
    save(mesh, (current) => withoutMerges(current, isOver)).catch((error) => report(mesh, error));

  for (const merge of journal.pendingMerges) {
    if (isOver(merge) || isRunning(mesh, merge) || (pairing.pendingRetryAt.get(merge.id) ?? 0) > now)
      continue;
    const isDecided = merge.phase === "prepared" && isCommittedIn(state.control, merge);
    if (!isDecided && merge.role === "host") continue;
    pairing.pendingRetryAt.set(merge.id, now + RETRY_MS);
    if (isDecided) commitMerge(mesh, merge).catch((error) => report(mesh, error));
    else void connectPending(mesh, merge);
  }
}

/** Whether somebody is at work on a merge already. */
const isRunning = ({ pairing }: MeshState, { id, role, profile }: PendingMerge): boolean =>
  pairing.runningCommits.has(id) ||
  pairing.pendingConnections.has(id) ||
  (role === "joiner"
    ? pairing.joining
    : [...pairing.listenerNegotiations.keys()].some(
        (connection) => connection.isOpen && connection.profile.sessionId === profile.sessionId,
      ));

/** Asks the host of a merge what has become of it. */
async function connectPending(mesh: PairingMesh, { id, profile }: PendingMerge): Promise<void> {
  const { pairing } = mesh;
  const socket = openSecureSocket(mesh, { target: { mode: "reconnect", profile } });
  pairing.pendingConnections.set(id, socket);
  try {
    await runOnSocket(
      mesh,
      socket,
      () => profile,
      "The pending group merge is waiting for its paired device.",
      {
        closed: "The pending group merge will retry when its paired device reconnects.",
        resumedMergeId: id,
      },
    );
  } catch {
    // The next try comes in a while.
  }
  if (pairing.pendingConnections.get(id) === socket) pairing.pendingConnections.delete(id);
  resumePending(mesh);
}

/** There may be a way to the hosts now that wasn't there before. */
export function retryPendingNow({ pairing }: MeshState): void {
  pairing.pendingRetryAt.clear();
  for (const socket of pairing.pendingConnections.values())
    if (socket.readyState !== SECURE_SOCKET_OPEN) socket.close();
}

/** Waits for joiners that may come back for their merge. Without a network that fails, and the next call tries again. */
export async function hostPendingMerges(mesh: PairingMesh): Promise<void> {
  const { journal, pairing } = mesh;
  const isWaitedFor = journal.pendingMerges.some(({ role }) => role === "host");
  if (mesh.isClosed || pairing.listener || !isWaitedFor || !localMemberOf(mesh, membersOf(mesh))) return;
  try {
    await hostPairing(mesh);
  } catch (error) {
    report(mesh, error as Error);
  }
}

function report(mesh: MeshState, error: Error): void {
  if (!mesh.isClosed) mesh.options.onError(error);
}
