import { activeMembers } from "../../group/control/replica.js";
import type { SecureReconnectProfile } from "../../v2/transport/reconnectProfile.js";
import { isRecord } from "../../values/primitives.js";
import { MAX_INTRODUCTIONS, MAX_RECEIPT_IDS } from "../journal/isGroupMeshJournal.js";
import { endpointMailboxOf } from "../journal/lists.js";
import { isLinked, isRemoteOf, membersOf, routeIsCurrent } from "../journal/routes.js";
import { endpointControlReceiveProfile, openEndpointControl } from "../mailbox/endpointControl.js";
import { GroupMailboxWatch, mailboxWatchKey } from "../mailbox/groupMailboxWatch.js";
import type { Mesh, MeshState } from "../mesh.js";
import type {
  GroupControlNotice,
  GroupEndpointMailbox,
  GroupIntroduction,
  GroupMailboxRecord,
  GroupMeshRoute,
} from "../records.js";
import { saveAndAccept } from "./acceptOwnDeliveries.js";
import { introducedControl } from "./introducedControl.js";
import { openReceivedIntroduction } from "./introductions.js";
import { sendIntroductions } from "./publishIntroductions.js";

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
    (route) => routeIsCurrent(route, members) && !isLinked(mesh, route.profile),
  );
  const notices = routes.flatMap((route) => {
    const watch = watchNotices(mesh, route);
    return watch ? [{ route, watch }] : [];
  });
  const shared = routes.map((route) => {
    const { profile } = route;
    return { route, watch: watchFor(mesh, profile, () => mesh.calls.wakeWaitingCloudPeer(profile)) };
  });
  closeMailboxWatches(mesh, new Set([...notices, ...shared].map(({ watch }) => watch)));
  for (const { watch } of [...notices, ...shared]) watch.tick();
  // Who was removed must be known before anybody is let in.
  for (const watched of [notices, shared])
    await Promise.allSettled(
      watched.map(({ route, watch }) => watch.consume((record) => takeIn(mesh, route, record))),
    );
}

/** The mailbox for notices to this end of a route, once that exists. */
function watchNotices(mesh: ReadingMesh, route: GroupMeshRoute): GroupMailboxWatch | undefined {
  const endpoint = endpointMailboxOf(mesh.journal, route);
  try {
    return endpoint && watchFor(mesh, endpointControlReceiveProfile(route.profile, endpoint));
  } catch {
    // Its keys are from another enrollment.
    return undefined;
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

/** False while a record can't be understood yet. Fails when it should be tried again as well. */
async function takeIn(
  mesh: ReadingMesh,
  route: GroupMeshRoute,
  record: GroupMailboxRecord,
): Promise<boolean> {
  const { journal, options, calls } = mesh;
  if (!routeIsCurrent(route, membersOf(mesh)) || journal.receivedIntroductions?.includes(record.id))
    return true;
  const endpoint = endpointMailboxOf(journal, route);
  const notice = openNotice(record, endpoint);
  if (notice) {
    await calls.receiveControlNotice(notice, route);
    return true;
  }
  const { control: known } = options.node.shared;
  const introduction = openReceivedIntroduction(record, route, endpoint, known);
  if (!introduction) return true;
  const control = introducedControl(known, introduction);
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
  record: GroupMailboxRecord,
  endpoint: GroupEndpointMailbox | undefined,
): GroupControlNotice | null {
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
