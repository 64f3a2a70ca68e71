import { secureRelayPeerFromFingerprint } from "../../v2/transport/relayAdmission.js";
import { dueNotices, isEnrolledAgain, noticesForMembers } from "../journal/controlOutbox.js";
import { endpointMailboxOf } from "../journal/lists.js";
import { membersOf } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import { endpointControlSendProfile } from "../mailbox/endpointControl.js";
import { publishGroupMailbox } from "../mailbox/mailboxRequests.js";
import { type MeshState, readClock } from "../mesh.js";
import type { ControlOutboxEntry, GroupMeshJournal } from "../records.js";
import { deliverControlDirectly, finishNotice } from "./deliverControlDirectly.js";
import { sealNotice } from "./stageControl.js";

const RESET_LIMIT_MS = 15_000;
const RESET_CHECK_MS = 50;

/**
 * Sends the notices that wait: to the recipient's mailbox, or straight to him when that has no key. What doesn't leave
 * waits for the next call. Does nothing while an earlier call is at work. Never fails.
 */
export async function flushControls(mesh: MeshState): Promise<void> {
  const { notices, options } = mesh;
  if (mesh.isClosed || notices.isSending || !mesh.journal.controlOutbox?.length) return;
  notices.isSending = true;
  try {
    // Sealed ones can leave whether or not this can be stored.
    await save(mesh, (journal) => prepareNotices(mesh, journal)).catch(() => {});
    const due = dueNotices(mesh.journal.controlOutbox ?? [], options.node.shared);
    // In turn: whoever was tried last comes last.
    const lastTry = ({ route }: ControlOutboxEntry) => notices.dialRetryAt.get(route.profile.sessionId) ?? 0;
    for (const entry of due.toSorted((a, b) => lastTry(a) - lastTry(b))) deliverControlDirectly(mesh, entry);
    await Promise.allSettled(due.map((entry) => publishNotice(mesh, entry)));
  } finally {
    notices.isSending = false;
  }
}

/** The journal with all notices sealed whose recipient's key has come, and without those for earlier admissions. */
function prepareNotices(mesh: MeshState, journal: GroupMeshJournal): GroupMeshJournal {
  const { controlOutbox = [] } = journal;
  const members = membersOf(mesh);
  const prepared = controlOutbox
    .filter((entry) => !isEnrolledAgain(entry, members))
    .map((entry) => sealNotice(entry, journal, mesh.options.randomBytes));
  const isSame =
    prepared.length === controlOutbox.length && prepared.every((entry, at) => entry === controlOutbox[at]);
  return isSame ? journal : { ...journal, controlOutbox: prepared };
}

async function publishNotice(mesh: MeshState, entry: ControlOutboxEntry): Promise<void> {
  const { record, generation, route } = entry;
  const { profile } = route;
  const mailbox = endpointMailboxOf(mesh.journal, route);
  if (!record || !mailbox?.sendKey) return;
  await publishGroupMailbox(
    endpointControlSendProfile(profile, mailbox),
    secureRelayPeerFromFingerprint(profile.remoteFingerprintBase64),
    record,
    mesh.mailboxClient,
    { slot: "control", generation },
  );
  await finishNotice(mesh, entry);
}

/**
 * Resolves when somebody who belongs to the group has the news of it: he tells the others, of whom one may never come
 * back. Fails after the limit with a text for the user; nothing is lost by that.
 */
export async function prepareForDataReset(mesh: MeshState, limitMs = RESET_LIMIT_MS): Promise<void> {
  const { options, notices, writes } = mesh;
  const deadline = readClock(mesh) + limitMs;
  // The user may just have opened the other devices.
  notices.dialRetryAt.clear();
  await options.node.drain();
  for (;;) {
    await writes.settled();
    const waiting = noticesForMembers(mesh.journal.controlOutbox ?? [], options.node.shared);
    const isLate = mesh.isClosed || readClock(mesh) >= deadline;
    // The others may be getting theirs, and the one who has it may be away for good.
    const isArriving = waiting.length > 0 && notices.isSending && !isLate;
    if (!isArriving && waiting.every(({ commitDigest }) => commitDigest === notices.knownDigest)) return;
    if (isLate)
      throw new Error(
        "Connect to the internet and open Vantorel on the other devices, then retry Reset. Your local data has not been erased.",
      );
    void flushControls(mesh);
    await new Promise((resolve) => setTimeout(resolve, RESET_CHECK_MS));
  }
}
