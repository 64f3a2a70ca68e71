/*
 * Finds the members to which this computer has no route and makes routes for them. A check that
 * only reads comes first; if it finds work, one journal change takes arrived routes into use,
 * counts what is still missing and adds it. A flag in the shared deliveries state keeps two such
 * runs from overlapping.
 */
import { activeMembers } from "../../group/control/replica.js";
import type { GroupControlReplica } from "../../group/records.js";
import { hasReceipts } from "../journal/hasReceipts.js";
import { withDeliveries } from "../journal/lists.js";
import { membersOf, routeIsCurrent } from "../journal/routes.js";
import { endpointIsReferenced } from "../journal/saveJournal.js";
import type { Mesh, MeshState } from "../mesh.js";
import type { GroupMeshJournal } from "../records.js";
import { acceptOwnDeliveriesIn, saveAndAccept } from "./acceptOwnDeliveries.js";
import { createGroupMeshDeliveries } from "./createDeliveries.js";

/** The devices to which this one, when it is a member, has no route, and none is on its way. */
export function missingMeshMembers(
  { profiles, deliveries, pendingMerges, introductions = [] }: GroupMeshJournal,
  control: GroupControlReplica,
  localDeviceId: string,
): Set<string> {
  const members = activeMembers(control);
  if (!members.some(({ deviceId }) => deviceId === localDeviceId)) return new Set();
  // Who came in by another way gets no route from a merge that was only prepared.
  const merges = pendingMerges.filter(({ proposal }) => hasReceipts(control, proposal.merges));
  // Introductions count without a look at their receipts, unlike the prepared merges above.
  const underWay = [...merges, ...introductions].flatMap((source) => source.deliveries);
  const routes = [...profiles, ...[...deliveries, ...underWay].map(({ route }) => route)];
  // A route that isn't current for these members doesn't count, so its member is reported as
  // missing again. On A, with members A, B and C and a current route from A to B, this holds B and
  // the answer is C.
  const reached = new Set(
    routes
      .filter(({ profile }) => profile.localDeviceId === localDeviceId)
      .filter((route) => routeIsCurrent(route, members))
      .map(({ profile }) => profile.remoteDeviceId),
  );
  return new Set(
    members.map(({ deviceId }) => deviceId).filter((id) => id !== localDeviceId && !reached.has(id)),
  );
}

/** Takes the routes into use that have come, and makes those that are missing. Never fails. */
export async function ensureCompleteMesh(mesh: Mesh<"reconcile">): Promise<void> {
  const { deliveries: state, options } = mesh;
  // Nothing is awaited between this check and setting the flag, so of two calls in a row the
  // second returns at once.
  if (mesh.isClosed || state.completingMesh || isComplete(mesh)) return;
  state.completingMesh = true;
  try {
    // Accepting comes first because it may drop settled introductions, whose routes then no longer
    // count as under way. saveAndAccept accepts once more, which covers this computer's own halves
    // of the routes just made.
    await saveAndAccept(mesh, (journal) => withMissingRoutes(mesh, acceptOwnDeliveriesIn(mesh, journal)));
  } catch (error) {
    if (!mesh.isClosed) options.onError(error as Error);
  } finally {
    // Cleared after a failure too, or no later call could try again.
    state.completingMesh = false;
  }
}

/**
 * Accepting hands back the very same journal when it has nothing to do, so comparing identity is
 * enough, and its result is thrown away here.
 */
function isComplete(mesh: MeshState): boolean {
  const { journal, options } = mesh;
  const members = membersOf(mesh);
  return (
    // Every write drops the keys that nobody needs.
    (journal.endpointMailboxes ?? []).every((mailbox) => endpointIsReferenced(journal, mailbox, members)) &&
    acceptOwnDeliveriesIn(mesh, journal) === journal &&
    missingMeshMembers(journal, options.node.shared.control, options.localDeviceId).size === 0
  );
}

function withMissingRoutes(mesh: MeshState, journal: GroupMeshJournal): GroupMeshJournal {
  const { node, localDeviceId } = mesh.options;
  const missing = missingMeshMembers(journal, node.shared.control, localDeviceId);
  if (missing.size === 0) return journal;
  // The call makes routes for all pairs; only those between this computer and a missing member
  // stay, both halves of each. With A here and C missing from A, B and C, two of six deliveries
  // remain.
  const added = createGroupMeshDeliveries(node.shared, mesh.options).filter(
    ({ route: { profile } }) =>
      (profile.localDeviceId === localDeviceId && missing.has(profile.remoteDeviceId)) ||
      (profile.remoteDeviceId === localDeviceId && missing.has(profile.localDeviceId)),
  );
  return withDeliveries(journal, added, membersOf(mesh));
}
