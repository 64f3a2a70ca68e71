import { activeMembers } from "../../group/control/replica.js";
import type { SecureReconnectProfile } from "../../v2/transport/reconnectProfile.js";
import { isRecord } from "../../values/primitives.js";
import { MAX_INTRODUCTIONS, MAX_RECEIPT_IDS } from "../journal/isGroupMeshJournal.js";
import { isRemoteOf, membersOf, routeIsCurrent } from "../journal/routes.js";
import { endpointControlReceiveProfile, openEndpointControl } from "../mailbox/endpointControl.js";
import { GroupMailboxWatch, mailboxWatchKey } from "../mailbox/groupMailboxWatch.js";
import type { Mesh, MeshState } from "../mesh.js";
import type {
  GroupControlNotice,
  GroupIntroduction,
  GroupMailboxRecord,
  GroupMeshRoute,
} from "../records.js";
import { saveAndAccept } from "./acceptOwnDeliveries.js";
import { introducedControl } from "./introducedControl.js";
import { openReceivedIntroduction } from "./introductions.js";
import { isLinked, sendIntroductions } from "./publishIntroductions.js";

type ReadingMesh = Mesh<"reconcile" | "receiveControlNotice" | "wakeWaitingCloudPeer">;

/**
 * Sends the introductions that wait and reads the mailboxes of all members without a link. One round at a time: whoever
 * asks during one gets another one after it. Never fails.
 */
export async function pollIntroductions(mesh: ReadingMesh): Promise<void> {
  const { deliveries: state } = mesh;
  state.mailboxReadAgain = true;
  if (state.readingMailboxes) return;
  state.readingMailboxes = true;
  while (state.mailboxReadAgain && !mesh.isClosed) {
    state.mailboxReadAgain = false;
    await Promise.all([sendIntroductions(mesh), readMailboxes(mesh)]);
  }
  state.readingMailboxes = false;
}

/** Another network may reach what the former one didn't. To be followed by `pollIntroductions`. */
export function retryMailboxesNow({ deliveries: state }: MeshState): void {
  state.introductionRetryAt = 0;
  state.introductionFailures = 0;
  for (const watch of state.mailboxWatches.values()) watch.networkChanged();
}

/** Ends all watches except these. */
export function closeMailboxWatches(
  { deliveries: { mailboxWatches } }: MeshState,
  kept: ReadonlySet<GroupMailboxWatch> = new Set(),
): void {
  for (const [key, watch] of mailboxWatches)
    if (!kept.has(watch)) {
      mailboxWatches.delete(key);
      watch.close();
    }
}

async function readMailboxes(mesh: ReadingMesh): Promise<void> {
  const members = membersOf(mesh);
  const routes = mesh.journal.profiles.filter(
    (route) => routeIsCurrent(route, members) && !isLinked(mesh, route),
  );
  const watched = routes.flatMap((route) => watchesFor(mesh, route).map((watch) => ({ route, watch })));
  closeMailboxWatches(mesh, new Set(watched.map(({ watch }) => watch)));
  await Promise.allSettled(
    watched.map(({ route, watch }) => {
      watch.tick();
      return watch.consume((record) => takeIn(mesh, route, record));
    }),
  );
}

/** The mailbox that both ends of a route share, and the one for notices to this end once that exists. */
function watchesFor(mesh: ReadingMesh, route: GroupMeshRoute): GroupMailboxWatch[] {
  const { profile } = route;
  const shared = watchFor(mesh, profile, () => mesh.calls.wakeWaitingCloudPeer(profile));
  const endpoint = endpointOf(mesh, route);
  if (!endpoint) return [shared];
  try {
    return [shared, watchFor(mesh, endpointControlReceiveProfile(profile, endpoint))];
  } catch {
    // Its keys are from another enrollment.
    return [shared];
  }
}

function watchFor(
  mesh: ReadingMesh,
  profile: SecureReconnectProfile,
  onPeerAvailable?: () => void,
): GroupMailboxWatch {
  const { mailboxWatches } = mesh.deliveries;
  const key = mailboxWatchKey(profile);
  const known = mailboxWatches.get(key);
  if (known) return known;
  const watch = new GroupMailboxWatch({
    profile,
    client: mesh.mailboxClient,
    createRawSocket: mesh.options.createRawSocket,
    onChange: () => void pollIntroductions(mesh),
    onPeerAvailable,
  });
  mailboxWatches.set(key, watch);
  return watch;
}

const endpointOf = ({ journal }: MeshState, { profile }: GroupMeshRoute) =>
  journal.endpointMailboxes?.find(({ sessionId }) => sessionId === profile.sessionId);

/** False while a record can't be understood yet. Fails when it should be tried again as well. */
async function takeIn(
  mesh: ReadingMesh,
  route: GroupMeshRoute,
  record: GroupMailboxRecord,
): Promise<boolean> {
  const { journal, options, calls } = mesh;
  if (!routeIsCurrent(route, membersOf(mesh)) || journal.receivedIntroductions?.includes(record.id))
    return true;
  const notice = openNotice(mesh, route, record);
  if (notice) {
    await calls.receiveControlNotice(notice, route);
    return true;
  }
  const introduction = openReceivedIntroduction(record, route);
  if (!introduction) return true;
  const control = introducedControl(options.node.shared.control, introduction);
  if (!control) return false;
  const members = activeMembers(control);
  const isForThisComputer = introduction.deliveries.every(
    (delivery) => delivery.recipient === options.localDeviceId && leadsToMember(delivery.route, members),
  );
  if (isForThisComputer) await storeIntroduction(mesh, introduction, record.id);
  return true;
}

/** What the notice says is judged by who takes it in. */
function openNotice(
  mesh: MeshState,
  route: GroupMeshRoute,
  record: GroupMailboxRecord,
): GroupControlNotice | null {
  const endpoint = endpointOf(mesh, route);
  if (!endpoint) return null;
  try {
    const value = openEndpointControl(record, endpoint);
    return isRecord(value) ? (value as unknown as GroupControlNotice) : null;
  } catch {
    return null;
  }
}

const leadsToMember = (
  { profile, remoteEnrollmentId }: GroupMeshRoute,
  members: ReturnType<typeof activeMembers>,
): boolean =>
  members.some((member) => isRemoteOf(profile, member) && member.enrollmentId === remoteEnrollmentId);

const storeIntroduction = (mesh: ReadingMesh, introduction: GroupIntroduction, id: string): Promise<void> =>
  saveAndAccept(mesh, (journal) => {
    const { introductions = [], receivedIntroductions = [] } = journal;
    return {
      ...journal,
      // Most have long been carried out, and gone; of the others the newest knows the most.
      introductions: [...introductions, introduction].slice(-MAX_INTRODUCTIONS),
      receivedIntroductions: [...receivedIntroductions, id].slice(-MAX_RECEIPT_IDS),
    };
  });
