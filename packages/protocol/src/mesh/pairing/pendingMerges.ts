import { activeMembers, sameRef } from "../../group/control/replica.js";
import type { GroupControlReplica, GroupSyncState } from "../../group/records.js";
import type { SecureListenerEnrollment } from "../../v2/listener/types.js";
import type { SecureReconnectProfile } from "../../v2/transport/reconnectProfile.js";
import { canonicalJson } from "../../values/canonicalJson.js";
import { deepEqual } from "../../values/equality.js";
import { hasReceipts } from "../journal/hasReceipts.js";
import { MAX_ENROLLMENTS, MAX_PENDING_MERGES } from "../journal/isGroupMeshJournal.js";
import type { GroupMeshJournal, PendingMerge } from "../records.js";

// What becomes of merges and admissions in the journal. The host alone decides whether a merge takes place, and only
// while the joiner is on the line. So a host may forget what it has only prepared: a joiner that comes back for it
// hears that, and forgets it too. A joiner that has agreed can't know how the host has decided and asks until it does.

/** A joiner that has lost its connection comes back within this time, or has to pair again. */
const UNDECIDED_HOST_MS = 24 * 3_600_000;
/** A host that has not been there for so long is not coming back. */
const UNDECIDED_JOINER_MS = 30 * 24 * 3_600_000;

/** Whether the group has all that the merge would bring. */
export const isCommittedIn = (control: GroupControlReplica, { proposal }: PendingMerge): boolean =>
  hasReceipts(control, proposal.merges);

const areWithSameDevice = (left: PendingMerge, right: PendingMerge): boolean =>
  left.remote.deviceId === right.remote.deviceId &&
  left.remote.fingerprintBase64 === right.remote.fingerprintBase64;

/**
 * Two states as both devices of a pairing compare them, whatever the order of the fields. They are hardly ever
 * different, and large groups take seconds to be written as texts.
 */
export const isSameProposal = (left: GroupSyncState, right: GroupSyncState): boolean =>
  deepEqual(left, right) || canonicalJson(left) === canonicalJson(right);

/** The journal without these merges, and without the admissions that no other merge needs. */
export function withoutMerges(
  journal: GroupMeshJournal,
  isDropped: (merge: PendingMerge) => boolean,
): GroupMeshJournal {
  const dropped = journal.pendingMerges.filter(isDropped);
  if (dropped.length === 0) return journal;
  const pendingMerges = journal.pendingMerges.filter((merge) => !dropped.includes(merge));
  const sessions = new Set(dropped.map(({ profile }) => profile.sessionId));
  return withoutAdmissions({ ...journal, pendingMerges }, (sessionId) => sessions.has(sessionId));
}

/** The journal without the admissions of these sessions, except those that a merge needs. */
export function withoutAdmissions(
  journal: GroupMeshJournal,
  isDropped: (sessionId: string) => boolean = () => true,
): GroupMeshJournal {
  const { pendingMerges, enrollments, outboundAdmissions } = journal;
  const isKept = ({ sessionId }: SecureReconnectProfile) =>
    !isDropped(sessionId) || pendingMerges.some(({ profile }) => profile.sessionId === sessionId);
  return {
    ...journal,
    enrollments: enrollments.filter(({ profile }) => isKept(profile)),
    ...(outboundAdmissions && { outboundAdmissions: outboundAdmissions.filter(isKept) }),
  };
}

/** The journal with a computer that has just paired here. Those that nothing needs any more make room for it. */
export function withEnrollment(
  journal: GroupMeshJournal,
  enrollment: SecureListenerEnrollment,
  isInUse: (sessionId: string) => boolean,
): GroupMeshJournal {
  const { sessionId } = enrollment.profile;
  const others = journal.enrollments.filter(({ profile }) => profile.sessionId !== sessionId);
  const known = others.length < MAX_ENROLLMENTS ? journal : withoutAdmissions(journal, (id) => !isInUse(id));
  return {
    ...known,
    enrollments: [...known.enrollments.filter(({ profile }) => profile.sessionId !== sessionId), enrollment],
  };
}

/** The journal with the way back to a computer where this one has paired, in place of an earlier one. */
export function withOutboundAdmission(
  journal: GroupMeshJournal,
  profile: SecureReconnectProfile,
): GroupMeshJournal {
  const { outboundAdmissions = [] } = journal;
  const others = outboundAdmissions.filter(({ remoteDeviceId }) => remoteDeviceId !== profile.remoteDeviceId);
  // Only merges need them, and of those there are few.
  const kept = others.length < MAX_ENROLLMENTS ? others : withoutAdmissions(journal).outboundAdmissions!;
  return { ...journal, outboundAdmissions: [...kept, profile] };
}

/**
 * The journal with a merge that both sides are about to agree on. It takes the place of what the same two devices
 * began earlier and never decided. When there are too many, the oldest undecided one goes.
 */
export function withPreparedMerge(
  journal: GroupMeshJournal,
  merge: PendingMerge,
  isUndecided: (merge: PendingMerge) => boolean,
  now: number,
): GroupMeshJournal {
  const isReplaced = (other: PendingMerge) =>
    other.id !== merge.id &&
    // Until this computer has agreed to join, what it agreed to earlier may be all that comes about.
    (other.role === "host" || merge.role === "joiner") &&
    areWithSameDevice(other, merge) &&
    isUndecided(other);
  let next = withoutMerges(journal, isReplaced);
  const others = next.pendingMerges.filter(({ id }) => id !== merge.id);
  if (others.length === MAX_PENDING_MERGES) {
    const undecided = others.filter(isUndecided);
    // A host loses nothing by it; a joiner may find later that its host has decided.
    const oldest = undecided.find(({ role }) => role === "host") ?? undecided[0];
    next = withoutMerges(next, (other) => other === oldest);
  }
  const { version, profile } = { version: 1, profile: merge.profile } as const;
  const isEnrolled = next.enrollments.some((known) => known.profile.sessionId === profile.sessionId);
  return {
    ...next,
    enrollments:
      merge.role === "joiner" || isEnrolled
        ? next.enrollments
        : [...next.enrollments, { version, profile, createdAt: now }],
    pendingMerges: [...next.pendingMerges.filter(({ id }) => id !== merge.id), merge],
  };
}

/** Whether nothing will come of a merge any more. */
export function isHopeless(
  { control }: GroupSyncState,
  merge: PendingMerge,
  isUndecided: boolean,
  now: number,
): boolean {
  const { role, phase, remote, preparedAt = now } = merge;
  // Whoever was removed meanwhile has to pair again.
  if (control.removals.some((removal) => sameRef(removal, remote))) return true;
  if (phase === "committed") return !activeMembers(control).some((member) => sameRef(member, remote));
  return isUndecided && now - preparedAt > (role === "host" ? UNDECIDED_HOST_MS : UNDECIDED_JOINER_MS);
}
