import { canonicalJson, digest } from "../../values/canonicalJson.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import type {
  GroupControlMember,
  GroupControlMemberRef,
  GroupControlMergeReceipt,
  GroupControlPairing,
  GroupControlReplica,
} from "../records.js";
import { GroupControlError } from "./errors.js";
import {
  isLaterEnrollment,
  joinRecords,
  keepMergeIds,
  requireFreePlaces,
  requireOneIdentityPerDevice,
} from "./join.js";
import {
  activeMembers,
  canonicalize,
  memberKey,
  projectRef,
  requireCarrier,
  requireReplica,
  sameRef,
} from "./replica.js";

/** How far the clocks of two devices may be apart when they pair. */
export const MAX_ADMISSION_AHEAD_MS = 5 * 60_000;

/**
 * When a device is admitted anew that has been in this group: after its former admissions, however its clock runs by now,
 * or the group would take it for one that has left. Times that no other computer has accepted don't count.
 */
export function findNextAdmission(
  { members, committedMergeIds }: GroupControlReplica,
  deviceId: string,
  now: number,
): number {
  const former = members.filter((member) => member.deviceId === deviceId);
  return committedMergeIds.length === 0 ? now : Math.max(now, ...former.map(({ pairedAt }) => pairedAt + 1));
}

/** Whoever was in a group of several stays in its place; whoever joins comes after them. */
function orderAdmissions(
  members: readonly GroupControlMember[],
  groups: readonly (readonly GroupControlMember[])[],
): GroupControlMember[] {
  const joinedAt = (member: GroupControlMember) => member.groupJoinedAt ?? member.pairedAt;
  const established = groups.filter((group) => group.length > 1).flat();
  const joinTime =
    established.length > 0
      ? 1 + Math.max(...established.map(joinedAt))
      : Math.max(0, ...groups.flat().map((member) => member.pairedAt));
  const admitted = new Set(groups.flat().map(memberKey));
  return members.map((member) => {
    if (!admitted.has(memberKey(member))) return member;
    const times = established.filter((other) => sameRef(other, member)).map(joinedAt);
    return { ...member, groupJoinedAt: times.length > 0 ? Math.min(...times) : joinTime };
  });
}

/** Two groups as one, without a receipt. Each of the paired devices vouches for its own side. */
export function mergePairedCore(
  local: GroupControlReplica,
  remote: GroupControlReplica,
  pairing: GroupControlPairing,
  recordsAdmissionOrder = false,
): GroupControlReplica {
  const [ours, theirs] = [requireReplica(local), requireReplica(remote)];
  requireCarrier(ours, pairing.localMember);
  requireCarrier(theirs, pairing.remoteMember);
  const joined = joinRecords(ours, theirs);
  const { groupId, incarnationId } = joined;
  const clock = joined.clock + 1;
  const members = recordsAdmissionOrder
    ? orderAdmissions(joined.members, [activeMembers(ours), activeMembers(theirs)])
    : joined.members;

  const active = activeMembers({ ...joined, members });
  requireOneIdentityPerDevice(active);
  const stamp = {
    counter: clock,
    actorId: groupId,
    operationId: `merge:${digest([groupId, incarnationId])}`,
  };
  // By its key: a device that was erased has another id afterwards, and the others may not have heard of it.
  const former = active.filter((member) =>
    active.some(
      (other) => other.fingerprintBase64 === member.fingerprintBase64 && isLaterEnrollment(other, member),
    ),
  );
  const removals = former.map((member) => ({ ...projectRef(member), stamp }));
  const merged = { ...joined, clock, members, removals: [...joined.removals, ...removals] };
  requireFreePlaces(activeMembers(merged).length, activeMembers(theirs).length);
  return canonicalize(merged);
}

/** Whether a member was admitted after that time. One who was removed keeps nobody out, whatever his clock said. */
export const isFromFuture = (record: GroupControlReplica, latestAdmission: number): boolean =>
  activeMembers(record).some(({ pairedAt }) => pairedAt > latestAdmission);

/** The merge as both devices of a pairing work it out, whichever calls its own side local. */
export function derivePairedMerge(
  local: GroupControlReplica,
  remote: GroupControlReplica,
  pairing: GroupControlPairing,
  membershipOrder?: 0 | 1,
  latestAdmission = Number.POSITIVE_INFINITY,
): { replica: GroupControlReplica; receipt: GroupControlMergeReceipt } {
  const side = (record: GroupControlReplica, member: GroupControlMemberRef) => {
    const source = canonicalize(record);
    return { source, member: projectRef(member), text: canonicalJson(source), key: memberKey(member) };
  };
  const [ours, theirs] = [side(local, pairing.localMember), side(remote, pairing.remoteMember)];
  const isOurTurn =
    (compareStableIdentifiers(ours.text, theirs.text) || compareStableIdentifiers(ours.key, theirs.key)) <= 0;
  const [first, second] = isOurTurn ? [ours, theirs] : [theirs, ours];
  const sources = [first.source, second.source] as const;
  const orderedPairing = { localMember: first.member, remoteMember: second.member };
  const admission = {
    at: Math.max(0, ...sources.flatMap(({ members }) => members.map((member) => member.pairedAt))),
    ...(membershipOrder === 1 && { membershipOrder }),
  };
  const receiptId = `group-merge:${digest({ sources, pairing: orderedPairing, admission })}`;
  const merged = mergePairedCore(...sources, orderedPairing, membershipOrder === 1);
  if (isFromFuture(merged, latestAdmission))
    throw new GroupControlError(
      "invalid-replica",
      "The clocks of the devices are too far apart. Set the date and time on both, then connect again.",
    );
  const replica = canonicalize({
    ...merged,
    committedMergeIds: keepMergeIds([...new Set([...merged.committedMergeIds, receiptId])]),
  });
  return {
    replica,
    receipt: { version: 1, receiptId, admission, sources, pairing: orderedPairing, result: replica },
  };
}

/** Joins two groups after a pairing. The receipt lets every other member follow. */
export const createPairedGroupControlMerge = (
  local: GroupControlReplica,
  remote: GroupControlReplica,
  pairing: GroupControlPairing,
  membershipOrder: 0 | 1 = 1,
  now: number = Date.now(),
): { replica: GroupControlReplica; receipt: GroupControlMergeReceipt } =>
  derivePairedMerge(local, remote, pairing, membershipOrder, now + MAX_ADMISSION_AHEAD_MS);

export const mergePairedGroupControlReplicas = (
  local: GroupControlReplica,
  remote: GroupControlReplica,
  pairing: GroupControlPairing,
  now?: number,
): GroupControlReplica => createPairedGroupControlMerge(local, remote, pairing, 1, now).replica;

export const createGroupControlMergeReceipt = (
  local: GroupControlReplica,
  remote: GroupControlReplica,
  pairing: GroupControlPairing,
  now?: number,
): GroupControlMergeReceipt => createPairedGroupControlMerge(local, remote, pairing, 1, now).receipt;
