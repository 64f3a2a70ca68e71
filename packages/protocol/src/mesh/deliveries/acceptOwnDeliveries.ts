import { sameRef } from "../../group/control/replica.js";
import type { GroupControlReplica } from "../../group/records.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import { hasReceipts } from "../journal/hasReceipts.js";
import { MAX_RECEIPT_IDS } from "../journal/isGroupMeshJournal.js";
import { membersOf, routeIsCurrent } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import type { Mesh, MeshState } from "../mesh.js";
import type { GroupIntroduction, GroupMeshJournal, GroupMeshRoute } from "../records.js";
import { announceRoutes } from "./announceRoutes.js";

/**
 * The journal with the routes for this computer taken into use, as soon as both ends of them are members. Introductions
 * that have nothing more to say go. The same journal when there is nothing to do.
 */
export function acceptOwnDeliveriesIn(mesh: MeshState, journal: GroupMeshJournal): GroupMeshJournal {
  const { localDeviceId, node } = mesh.options;
  const members = membersOf(mesh);
  const { deliveries, introductions = [], receivedDeliveryIds } = journal;
  const received = new Set(receivedDeliveryIds);
  // Whoever was away may learn of the newcomers from another member first, and needs no call to them for that.
  const introduced = introductions
    .flatMap((introduction) => introduction.deliveries)
    .filter(({ id }) => !received.has(id));
  const own = [...deliveries, ...introduced].filter(
    ({ recipient, route }) => recipient === localDeviceId && routeIsCurrent(route, members),
  );
  const open = introductions.filter((introduction) => !isSettled(node.shared.control, introduction));
  const remaining = open.length === introductions.length ? journal : { ...journal, introductions: open };

  const ids = new Set(own.map(({ id }) => id));
  const waiting = deliveries.filter(({ id }) => !ids.has(id));
  const routes = [...journal.profiles, ...own.map(({ route }) => route)].filter((route) =>
    routeIsCurrent(route, members),
  );
  const profiles = chooseRoutes(routes, new Set(waiting.map(({ id }) => id)));
  if (own.length === 0 && profiles.length === routes.length) return remaining;
  return {
    ...remaining,
    profiles,
    deliveries: waiting,
    receivedDeliveryIds: [...new Set([...receivedDeliveryIds, ...ids])].slice(-MAX_RECEIPT_IDS),
  };
}

/**
 * The route to each member. Both ends may have made one at once: the lower session is the one that both take. While the
 * other end's half of that still waits here, the next one that it can have stays too, or the two might never meet.
 */
function chooseRoutes(routes: readonly GroupMeshRoute[], waitingIds: ReadonlySet<string>): GroupMeshRoute[] {
  const isTold = ({ profile }: GroupMeshRoute) =>
    !waitingIds.has(`${profile.sessionId}:${profile.remoteDeviceId}`);
  const sorted = [...new Map(routes.map((route) => [route.profile.sessionId, route])).values()].sort(
    ({ profile: one }, { profile: other }) =>
      compareStableIdentifiers(one.remoteDeviceId, other.remoteDeviceId) ||
      compareStableIdentifiers(one.sessionId, other.sessionId),
  );
  return sorted.filter((route) => {
    const toSame = sorted.filter(({ profile }) => profile.remoteDeviceId === route.profile.remoteDeviceId);
    return route === toSame[0] || route === toSame.find(isTold);
  });
}

/** Whether the group has all that an introduction would bring, or its sender can't introduce anybody any more. */
const isSettled = (control: GroupControlReplica, { merges, sender }: GroupIntroduction): boolean =>
  hasReceipts(control, merges) || control.removals.some((removal) => sameRef(removal, sender));

/** Changes the journal, takes what is for this computer into use, and lets the links and the other members know. */
export async function saveAndAccept(
  mesh: Mesh<"reconcile">,
  change: (journal: GroupMeshJournal) => GroupMeshJournal,
): Promise<void> {
  let hasNews = false;
  let hasRoutes = false;
  await save(mesh, (journal) => {
    const next = acceptOwnDeliveriesIn(mesh, change(journal));
    hasNews = next !== journal;
    hasRoutes = next.profiles !== journal.profiles || next.introductions !== journal.introductions;
    return next;
  });
  if (hasRoutes) mesh.calls.reconcile();
  if (hasNews) announceRoutes(mesh);
}
