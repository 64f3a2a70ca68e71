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
  if (own.length === 0) return remaining;

  const ids = new Set(own.map(({ id }) => id));
  const routes = [...journal.profiles, ...own.map(({ route }) => route)];
  return {
    ...remaining,
    profiles: chooseRoutes(routes.filter((route) => routeIsCurrent(route, members))),
    deliveries: deliveries.filter(({ id }) => !ids.has(id)),
    receivedDeliveryIds: [...new Set([...receivedDeliveryIds, ...ids])].slice(-MAX_RECEIPT_IDS),
  };
}

/** One route to each member. Both ends may have made one at once: the lower session is the one that both take. */
function chooseRoutes(routes: readonly GroupMeshRoute[]): GroupMeshRoute[] {
  const chosen = new Map<string, GroupMeshRoute>();
  for (const route of routes) {
    const { remoteDeviceId, sessionId } = route.profile;
    const known = chosen.get(remoteDeviceId);
    if (!known || sessionId < known.profile.sessionId) chosen.set(remoteDeviceId, route);
  }
  return [...chosen.values()].sort((one, other) =>
    compareStableIdentifiers(one.profile.remoteDeviceId, other.profile.remoteDeviceId),
  );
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
