import { MAX_GROUP_DEVICES } from "../../document/pairingGroup.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import type {
  GroupControlAlias,
  GroupControlMember,
  GroupControlMemberRef,
  GroupControlOperation,
  GroupControlRemoval,
  GroupControlReplica,
  GroupControlStamp,
} from "../records.js";
import { operationWasApplied } from "./changes.js";
import { GroupControlError } from "./errors.js";
import {
  activeMembers,
  canonicalize,
  MAX_ALIASES,
  MAX_CONTROL_ENTRIES,
  memberKey,
  projectRef,
  requireReplica,
  sameEnrollment,
} from "./replica.js";

const stampOrder = (left: GroupControlStamp, right: GroupControlStamp): number =>
  left.counter - right.counter ||
  compareStableIdentifiers(left.actorId, right.actorId) ||
  compareStableIdentifiers(left.operationId, right.operationId);

/** The member with the earlier of the two times at which the merged groups admitted it. */
export function mergeMemberAdmission(
  member: GroupControlMember,
  other: GroupControlMember | undefined,
): GroupControlMember {
  const times = [member.groupJoinedAt, other?.groupJoinedAt].filter((time) => time !== undefined);
  return times.length === 0 ? member : { ...member, groupJoinedAt: Math.min(...times) };
}

function joinMember(left: GroupControlMember, right: GroupControlMember): GroupControlMember {
  if (!sameEnrollment(left, right))
    throw new GroupControlError("enrollment-conflict", "The enrolled device identity changed.");
  const order =
    stampOrder(left.nameStamp, right.nameStamp) ||
    compareStableIdentifiers(left.deviceName, right.deviceName);
  return order < 0 ? mergeMemberAdmission(right, left) : mergeMemberAdmission(left, right);
}

function joinLists<Item>(
  left: readonly Item[],
  right: readonly Item[],
  key: (item: Item) => string,
  join: (left: Item, right: Item) => Item,
): Item[] {
  const joined = new Map(left.map((item) => [key(item), item]));
  for (const item of right) {
    const known = joined.get(key(item));
    joined.set(key(item), known === undefined ? item : join(known, item));
  }
  return [...joined.values()];
}

const joinRemoval = (left: GroupControlRemoval, right: GroupControlRemoval): GroupControlRemoval =>
  stampOrder(left.stamp, right.stamp) < 0 ? right : left;

function joinAlias(left: GroupControlAlias, right: GroupControlAlias): GroupControlAlias {
  if (left.incarnationId === right.incarnationId) return left;
  throw new GroupControlError("group-mismatch", "The same group identifier has a different incarnation.");
}

/**
 * The ids of all groups that have become this one. When there are too many, everybody gives up the same ones. The first is
 * the group's own.
 */
function aliasesUnion(left: GroupControlReplica, right: GroupControlReplica): readonly GroupControlAlias[] {
  const union = joinLists(left.aliases, right.aliases, (alias) => alias.groupId, joinAlias);
  if (union.length <= MAX_ALIASES) return union;
  union.sort((one, other) => compareStableIdentifiers(one.groupId, other.groupId));
  return [union[0]!, ...union.slice(1 - MAX_ALIASES)];
}

/** Whether the record's group has been the other one, as far as it still knows. */
export const hasAliasesOf = ({ aliases }: GroupControlReplica, other: GroupControlReplica): boolean => {
  const kept = aliases.map(({ groupId }) => groupId).sort(compareStableIdentifiers);
  const isGivenUp = (groupId: string) =>
    kept.length === MAX_ALIASES && groupId > kept[0]! && groupId < kept[1]!;
  return other.aliases.every(
    ({ groupId, incarnationId }) =>
      isGivenUp(groupId) ||
      aliases.some((known) => known.groupId === groupId && known.incarnationId === incarnationId),
  );
};

/** They only tell a repeated change from a new one. When there are too many, everybody gives up the same ones. */
function operationsUnion(
  left: GroupControlReplica,
  right: GroupControlReplica,
): readonly GroupControlOperation[] {
  const added = right.operations.filter((operation) => !operationWasApplied(left, operation));
  const union = [...left.operations, ...added];
  if (union.length <= MAX_CONTROL_ENTRIES) return union;
  return union.sort((a, b) => compareStableIdentifiers(a.id, b.id)).slice(0, MAX_CONTROL_ENTRIES);
}

/** The same for the merges. Whether a record has one is told by `hasMerge`. */
export const keepMergeIds = (ids: readonly string[]): readonly string[] =>
  ids.length <= MAX_CONTROL_ENTRIES
    ? ids
    : ids.toSorted(compareStableIdentifiers).slice(0, MAX_CONTROL_ENTRIES);

/** Whether the record has the other one's merges, but for those that it may have given up. */
export function hasMergeIdsOf(
  { committedMergeIds }: GroupControlReplica,
  other: GroupControlReplica,
): boolean {
  const kept = new Set(committedMergeIds);
  const isGivenUp = (id: string) =>
    kept.size === MAX_CONTROL_ENTRIES && committedMergeIds.every((known) => known < id);
  return other.committedMergeIds.every((id) => kept.has(id) || isGivenUp(id));
}

/** Of too many admissions those go that ended first: everybody gives up the same ones. */
function withoutOldest(record: GroupControlReplica): GroupControlReplica {
  const surplus = record.members.length - MAX_CONTROL_ENTRIES;
  if (surplus <= 0) return record;
  const oldest = record.removals
    .toSorted(
      (one, other) =>
        stampOrder(one.stamp, other.stamp) || compareStableIdentifiers(memberKey(one), memberKey(other)),
    )
    .slice(0, surplus);
  const givenUp = new Set(oldest.map(memberKey));
  const isKept = (ref: GroupControlMemberRef) => !givenUp.has(memberKey(ref));
  return { ...record, members: record.members.filter(isKept), removals: record.removals.filter(isKept) };
}

/** The group's clock until which the record may have given up who was removed, and whom it must not admit again. */
export const findHorizon = ({ clock, members, removals }: GroupControlReplica): number =>
  members.length < MAX_CONTROL_ENTRIES
    ? 0
    : Math.min(clock, ...removals.map(({ stamp }) => stamp.counter).filter((counter) => counter > 0));

/**
 * All that either record knows, whichever comes first and however often. It may have more devices than a group
 * can have: only the last of several joins is judged, by `finishJoin`.
 */
export function joinRecords(left: GroupControlReplica, right: GroupControlReplica): GroupControlReplica {
  const { groupId, incarnationId } = right.groupId < left.groupId ? right : left;
  return withoutOldest({
    version: 1,
    groupId,
    incarnationId,
    aliases: aliasesUnion(left, right),
    clock: Math.max(left.clock, right.clock),
    members: joinLists(left.members, right.members, memberKey, joinMember),
    removals: joinLists(left.removals, right.removals, memberKey, joinRemoval),
    committedMergeIds: keepMergeIds([...new Set([...left.committedMergeIds, ...right.committedMergeIds])]),
    operations: operationsUnion(left, right),
  });
}

/** A device id belongs to one physical device, whose key never changes. */
export function requireOneIdentityPerDevice(members: readonly GroupControlMember[]): void {
  const known = new Map<string, GroupControlMember>();
  for (const member of members) {
    const other = known.get(member.deviceId) ?? member;
    known.set(member.deviceId, other);
    if (other.fingerprintBase64 !== member.fingerprintBase64 || other.deviceKind !== member.deviceKind)
      throw new GroupControlError(
        "enrollment-conflict",
        "One device identifier refers to different physical identities.",
      );
  }
}

export const isLaterEnrollment = (member: GroupControlMember, than: GroupControlMember): boolean =>
  (member.pairedAt - than.pairedAt || compareStableIdentifiers(member.enrollmentId, than.enrollmentId)) > 0;

/**
 * A device that was admitted again has left its earlier places, even where nobody noticed: groups that meet through
 * two pairings at once may still list them. The stamp is the same wherever that is found out.
 */
export function retireFormerEnrollments(record: GroupControlReplica): GroupControlReplica {
  const active = activeMembers(record);
  const newest = new Map<string, GroupControlMember>();
  for (const member of record.members) {
    const other = newest.get(member.deviceId);
    if (!other || isLaterEnrollment(member, other)) newest.set(member.deviceId, member);
  }
  const former = active.filter((member) => newest.get(member.deviceId) !== member);
  if (former.length === 0) return record;
  requireOneIdentityPerDevice([...active, ...former.map(({ deviceId }) => newest.get(deviceId)!)]);
  const removals = former.map((member) => ({
    ...projectRef(member),
    stamp: { counter: 0, actorId: member.deviceId, operationId: "enrolled-again" },
  }));
  return { ...record, removals: [...record.removals, ...removals] };
}

/** Refuses a merged group of more than five. */
export function requireFreePlaces(deviceCount: number, otherDeviceCount: number): void {
  if (deviceCount > MAX_GROUP_DEVICES)
    throw new GroupControlError(
      "capacity-exceeded",
      `This device is already part of a group with ${otherDeviceCount} devices. Cannot merge groups: the combined group has ${deviceCount} devices, but the verified device limit is ${MAX_GROUP_DEVICES}.`,
    );
}

/** The result of all joins, once it is what a group can be. */
export function finishJoin(joined: GroupControlReplica, incoming: GroupControlReplica): GroupControlReplica {
  const record = retireFormerEnrollments(joined);
  requireFreePlaces(activeMembers(record).length, activeMembers(incoming).length);
  return canonicalize(record);
}

/** Refuses whom the record has never admitted: that takes a pairing. Who was removed may have been given up here. */
export function requireKnownMembers(record: GroupControlReplica, incoming: GroupControlReplica): void {
  const isFull = record.members.length === MAX_CONTROL_ENTRIES;
  const known = new Set([...record.members, ...(isFull ? incoming.removals : [])].map(memberKey));
  if (!incoming.members.every((member) => known.has(memberKey(member))))
    throw new GroupControlError("unknown-enrollment", "New members require explicit authenticated pairing.");
}

/** Two copies of one group's record as one. */
export function mergeKnown(record: GroupControlReplica, incoming: GroupControlReplica): GroupControlReplica {
  const [ours, theirs] = [requireReplica(record), requireReplica(incoming)];
  requireKnownMembers(ours, theirs);
  return finishJoin(joinRecords(ours, theirs), theirs);
}
