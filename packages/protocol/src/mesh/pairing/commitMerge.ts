import { sameRef } from "../../group/control/replica.js";
import { mergeGroupSyncStates } from "../../group/syncState.js";
import { runOnce } from "../../values/runOnce.js";
import { recordLan } from "../diagnostics/lanStages.js";
import { withDeliveries } from "../journal/lists.js";
import { isRemoteOf, localMemberOf, membersOf } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import { type Mesh, type MeshState, readClock } from "../mesh.js";
import type { GroupMeshJournal, PendingMerge } from "../records.js";
import {
  isCommittedIn,
  isSameProposal,
  withoutAdmissions,
  withoutMerges,
  withPreparedMerge,
} from "./pendingMerges.js";

/** The host knows nothing of the merge: it can't have decided for it. */
export const MERGE_UNKNOWN = "Connection expired. Scan the code again.";
/** The other computer was removed from the group meanwhile. */
export const MERGE_REMOVED = "This pending group enrollment was removed. Scan a fresh pairing code.";
export const NOT_A_MEMBER = "This device is no longer a member of the group.";

/** Whether a merge is only agreed on so far, and this computer has not begun to carry it out. */
export const isUndecided = ({ pairing, options }: MeshState, merge: PendingMerge): boolean =>
  merge.phase === "prepared" &&
  !pairing.commitStartedMerges.has(merge.id) &&
  !isCommittedIn(options.node.shared.control, merge);

export const storePending = (mesh: MeshState, merge: PendingMerge): Promise<void> => {
  const preparedAt = readClock(mesh);
  // Two computers may join each other at once. Were each to give up what it hosts, neither would get in.
  const isCrossing = ({ role, profile }: PendingMerge) =>
    role === "host" &&
    merge.role === "joiner" &&
    [...mesh.pairing.listenerNegotiations.keys()].some(
      (connection) => connection.isOpen && connection.profile.sessionId === profile.sessionId,
    );
  const isReplaceable = (other: PendingMerge) => isUndecided(mesh, other) && !isCrossing(other);
  return save(mesh, (journal) =>
    withPreparedMerge(journal, { ...merge, preparedAt }, isReplaceable, preparedAt),
  );
};

/** Forgets a merge unless this computer has begun to carry it out. */
export const retireUndecided = (mesh: MeshState, mergeId: string): Promise<void> =>
  save(mesh, (journal) =>
    withoutMerges(journal, (merge) => merge.id === mergeId && isUndecided(mesh, merge)),
  );

/** Forgets how a computer comes back with which nothing has come about. */
export const discardUnusedAdmission = (mesh: MeshState, sessionId: string): Promise<void> =>
  save(mesh, (journal) => withoutAdmissions(journal, (id) => id === sessionId));

/**
 * Makes one group out of two on this computer. Both sides have stored the proposal; for a joiner the host has carried
 * it out already. It may be repeated after any interruption. A host forgets a merge that can't succeed any more.
 */
export function commitMerge(
  mesh: Mesh<
    | "publishIntroductions"
    | "pollIntroductions"
    | "acceptOwnDeliveriesIn"
    | "reconcile"
    | "requestPendingMergeState"
  >,
  merge: PendingMerge,
): Promise<void> {
  return runOnce(mesh.pairing.runningCommits, merge.id, () => carryOut(mesh, merge));
}

async function carryOut(mesh: Parameters<typeof commitMerge>[0], merge: PendingMerge): Promise<void> {
  const { pairing, options, links, calls } = mesh;
  const isJoiner = merge.role === "joiner";
  // In turn with the writes: whatever was forgotten before can't be carried out after.
  await save(mesh, (journal) => {
    requireCommittable(mesh, journal, merge);
    pairing.commitStartedMerges.add(merge.id);
    return journal;
  });
  await calls.publishIntroductions(merge);
  recordLan(mesh, "pairingPublicCommitStarted");
  try {
    await options.node.commitPairing(merge.proposal, merge.remote, merge.remoteClock);
  } catch (error) {
    if (!canStillMerge(mesh, merge)) {
      pairing.commitStartedMerges.delete(merge.id);
      if (!isJoiner) await retireUndecided(mesh, merge.id);
    }
    throw error;
  }
  recordLan(mesh, "pairingPublicCommitted");
  if (isJoiner) recordLan(mesh, "pairingCleanupStarted");
  await save(mesh, (journal) => {
    const merged = withDeliveries(journal, merge.deliveries, membersOf(mesh));
    const isThis = ({ id }: PendingMerge) => id === merge.id;
    return calls.acceptOwnDeliveriesIn(
      isJoiner
        ? withoutMerges(merged, isThis)
        : {
            ...merged,
            pendingMerges: merged.pendingMerges.map((one) =>
              isThis(one) ? { ...one, phase: "committed" } : one,
            ),
          },
    );
  });
  recordLan(mesh, "pairingPrivateCommitted");
  if (isJoiner) {
    pairing.commitStartedMerges.delete(merge.id);
    recordLan(mesh, "pairingCleanupFinished");
  }
  calls.reconcile();
  // The introductions may leave now.
  calls.pollIntroductions();
  for (const connection of links.connections.keys()) calls.requestPendingMergeState(connection);
}

function requireCommittable(mesh: MeshState, { pendingMerges }: GroupMeshJournal, merge: PendingMerge): void {
  const isHeld = pendingMerges.some(
    (held) =>
      held.id === merge.id &&
      held.role === merge.role &&
      held.profile.sessionId === merge.profile.sessionId &&
      isSameProposal(held.proposal, merge.proposal),
  );
  if (!isHeld) throw new Error(MERGE_UNKNOWN);
  if (!localMemberOf(mesh, membersOf(mesh))) throw new Error(NOT_A_MEMBER);
  const { remote, proposal } = merge;
  const { removals } = mesh.options.node.shared.control;
  const isProposed = proposal.control.members.some((member) => sameRef(member, remote));
  if (!isProposed || removals.some((removal) => sameRef(removal, remote))) throw new Error(MERGE_REMOVED);
}

/** Whether a commit that has failed may succeed later. The group may have grown too large for the other one. */
function canStillMerge({ options }: MeshState, { proposal }: PendingMerge): boolean {
  const { shared: state } = options.node;
  const local = state.control.members.find(({ deviceId }) => deviceId === options.localDeviceId);
  try {
    mergeGroupSyncStates(state, proposal, local!);
    return true;
  } catch {
    return false;
  }
}

/** Both ends have the merge: nothing of it is needed any more. `isAcknowledged` when the other end has said so itself. */
export async function finishPending(
  mesh: Mesh<"redialMember" | "reconcile">,
  mergeId: string,
  isAcknowledged = false,
): Promise<void> {
  recordLan(mesh, "pairingCleanupStarted");
  const merge = mesh.journal.pendingMerges.find(({ id }) => id === mergeId);
  await save(mesh, (journal) => withoutMerges(journal, ({ id }) => id === mergeId));
  recordLan(mesh, "pairingCleanupFinished");
  mesh.pairing.commitStartedMerges.delete(mergeId);
  // It can be reached on its own route from now on.
  if (isAcknowledged && merge?.role === "host" && merge.phase === "committed" && !mesh.isClosed)
    mesh.calls.redialMember(merge.remote);
  mesh.calls.reconcile();
}

export const findHostMerge = (
  { journal }: MeshState,
  mergeId: string,
  { profile, ...remote }: Pick<PendingMerge, "profile"> & Parameters<typeof isRemoteOf>[0],
): PendingMerge | undefined =>
  journal.pendingMerges.find(
    (merge) =>
      merge.id === mergeId &&
      merge.role === "host" &&
      merge.profile.sessionId === profile.sessionId &&
      isRemoteOf(remote, merge.remote),
  );
