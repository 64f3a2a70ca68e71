/*
 * Checks, orders and reads the control record of a group, in which admissions and removals of
 * devices are kept side by side. An unknown value is tested by `isWellFormed`, which the parsing
 * and requiring functions reach through `isGroupControlReplica`. Who belongs to the group is never
 * stored: it is worked out as the members without a matching removal. New records leave through
 * `canonicalize`, which tests them and puts their lists in order. The functions leave the records
 * they are given unaltered.
 */
import { isDeviceKind, MAX_GROUP_DEVICES, normalizeDeviceName } from "../../document/pairingGroup.js";
import type { PairingGroupState } from "../../document/types.js";
import { isFingerprint } from "../../v2/crypto/fingerprints.js";
import { digest } from "../../values/canonicalJson.js";
import { deepCopy } from "../../values/deepCopy.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import {
  hasBoundedNesting,
  isAbsentOr,
  isBoundedText,
  isRecord,
  isSha256Hex,
  isWholeNumber,
} from "../../values/primitives.js";
import { once } from "../once.js";
import type {
  GroupControlMember,
  GroupControlMemberRef,
  GroupControlReplica,
  GroupControlStamp,
} from "../records.js";
import { GroupControlError } from "./errors.js";

const MAX_CONTROL_ID_LENGTH = 256;
/**
 * The group's own id takes one of these places, so 63 others fit beside it.
 */
export const MAX_ALIASES = 64;
/** Of members, removals, merges and operations alike. */
export const MAX_CONTROL_ENTRIES = 512;

export const isControlId = (value: unknown): value is string => isBoundedText(value, MAX_CONTROL_ID_LENGTH);

/** Two entries with the same key are the same admission of the same device. */
export const memberKey = ({ deviceId, enrollmentId }: GroupControlMemberRef): string =>
  JSON.stringify([deviceId, enrollmentId]);

/**
 * Stricter than `memberKey`: two references with the same ids but different fingerprints share a
 * key and still aren't the same reference.
 */
export const sameRef = (left: GroupControlMemberRef, right: GroupControlMemberRef): boolean =>
  left.deviceId === right.deviceId &&
  left.enrollmentId === right.enrollmentId &&
  left.fingerprintBase64 === right.fingerprintBase64;

/**
 * The name, its stamp and `groupJoinedAt` are left out, so a renamed device still counts as the
 * same enrollment.
 */
export const sameEnrollment = (left: GroupControlMember, right: GroupControlMember): boolean =>
  sameRef(left, right) && left.deviceKind === right.deviceKind && left.pairedAt === right.pairedAt;

/**
 * Picks the three fields by name, so that a whole member passed in doesn't carry its name or stamp
 * along.
 */
export const projectRef = ({
  deviceId,
  enrollmentId,
  fingerprintBase64,
}: GroupControlMemberRef): GroupControlMemberRef => ({ deviceId, enrollmentId, fingerprintBase64 });

/** Whether the value names an admission of a device. Other fields don't matter. */
export const isGroupControlMemberRef = (value: unknown): value is GroupControlMemberRef =>
  isRecord(value) &&
  isControlId(value.deviceId) &&
  isControlId(value.enrollmentId) &&
  isFingerprint(value.fingerprintBase64);

/**
 * The counter is tested against the clock of the record that holds the stamp. A new record has
 * clock 0, and its name stamps have counter 0.
 */
const isStamp = (value: unknown, clock: number): value is GroupControlStamp =>
  isRecord(value) &&
  isWholeNumber(value.counter, clock) &&
  isControlId(value.actorId) &&
  isControlId(value.operationId);

/**
 * A name must already be in its normalized form; it isn't corrected here. The test for null is
 * needed besides, because a null name would pass the comparison if normalizing gave null too.
 */
const isMember = (value: unknown, clock: number): value is GroupControlMember =>
  isGroupControlMemberRef(value) &&
  "deviceKind" in value &&
  isDeviceKind(value.deviceKind) &&
  "deviceName" in value &&
  value.deviceName !== null &&
  value.deviceName === normalizeDeviceName(value.deviceName) &&
  "pairedAt" in value &&
  isWholeNumber(value.pairedAt) &&
  value.pairedAt > 0 &&
  "nameStamp" in value &&
  isStamp(value.nameStamp, clock) &&
  isAbsentOr((value as Partial<GroupControlMember>).groupJoinedAt, (time) => isWholeNumber(time));

/**
 * The length is tested before the items, so an oversized list is refused without looking at them.
 * Keys are taken only after each item has passed, so `key` may rely on its type. Duplicates shrink
 * the set: two aliases with one group id give a size of 1 against a length of 2.
 */
const isList = <Item>(
  value: unknown,
  maximum: number,
  isItem: (item: unknown) => item is Item,
  key: (item: Item) => string,
): value is Item[] =>
  Array.isArray(value) &&
  value.length <= maximum &&
  value.every(isItem) &&
  new Set(value.map(key)).size === value.length;

/**
 * Keyed weakly by the record object, so an entry doesn't keep its record in memory.
 */
const knownMembers = new WeakMap<object, readonly GroupControlMember[]>();

/** The members that nobody removed, in the order of the record. */
export function activeMembers(
  record: Pick<GroupControlReplica, "members" | "removals">,
): readonly GroupControlMember[] {
  const known = knownMembers.get(record);
  if (known) return known;
  // A removal ends one admission, not the device. With ["d1","e1"] removed, the same device
  // admitted again as ["d1","e2"] is active.
  const removed = new Set(record.removals.map(memberKey));
  const active = record.members.filter((member) => !removed.has(memberKey(member)));
  // The record that the group shares is asked for them at every turn.
  if (Object.isFrozen(record)) knownMembers.set(record, active);
  return active;
}

/**
 * The function stands further down and can be used here only because declarations are hoisted. As
 * a `const` it would throw when the module loads.
 */
const isKnownReplica = once(isWellFormed);

/** As `parseGroupControlReplica`, without the copy. */
export const isGroupControlReplica = (value: unknown): value is GroupControlReplica => isKnownReplica(value);

/**
 * The order of the steps matters: the clock comes first because stamps are tested against it, and
 * members come before removals because each removal has to match one.
 */
function isWellFormed(value: unknown): boolean {
  if (!isRecord(value) || value.version !== 1 || !isWholeNumber(value.clock)) return false;
  const { groupId, incarnationId, aliases, clock, members, removals } = value;
  if (!isControlId(groupId) || !isControlId(incarnationId)) return false;
  const isAlias = (alias: unknown): alias is GroupControlReplica["aliases"][number] =>
    isRecord(alias) && isControlId(alias.groupId) && isControlId(alias.incarnationId);
  const isOperation = (operation: unknown): operation is GroupControlReplica["operations"][number] =>
    isRecord(operation) && isControlId(operation.id) && isSha256Hex(operation.payloadHash);
  // The group must be listed among its own aliases with its current incarnation. Fields that no
  // test names are let through, so the nesting of the whole value is bounded as well.
  if (
    !isList(aliases, MAX_ALIASES, isAlias, (alias) => alias.groupId) ||
    !aliases.some((alias) => alias.groupId === groupId && alias.incarnationId === incarnationId) ||
    !isList(value.committedMergeIds, MAX_CONTROL_ENTRIES, isControlId, (id) => id) ||
    !isList(value.operations, MAX_CONTROL_ENTRIES, isOperation, (operation) => operation.id) ||
    !isList(members, MAX_CONTROL_ENTRIES, (member) => isMember(member, clock), memberKey) ||
    !hasBoundedNesting(value)
  )
    return false;
  // A removal must name a listed member by its fingerprint too. A removed member therefore stays
  // in `members`: taking it out would leave a removal without its counterpart, and the record
  // would be refused.
  const fingerprints = new Map(members.map((member) => [memberKey(member), member.fingerprintBase64]));
  const isRemoval = (removal: unknown): removal is GroupControlReplica["removals"][number] =>
    isGroupControlMemberRef(removal) &&
    "stamp" in removal &&
    isStamp(removal.stamp, clock) &&
    fingerprints.get(memberKey(removal)) === removal.fingerprintBase64;
  if (!isList(removals, MAX_CONTROL_ENTRIES, isRemoval, memberKey)) return false;
  // This literal isn't frozen, so the answer isn't remembered for it.
  const active = activeMembers({ members, removals });
  // These limits hold for active members only. One device id may occur in several admissions as
  // long as all but one are removed.
  return (
    active.length <= MAX_GROUP_DEVICES &&
    new Set(active.map((member) => member.deviceId)).size === active.length &&
    new Set(active.map((member) => member.fingerprintBase64)).size === active.length
  );
}

/** A copy of the record, or null when it is none. */
export function parseGroupControlReplica(value: unknown): GroupControlReplica | null {
  try {
    return isGroupControlReplica(value) ? deepCopy(value) : null;
  } catch {
    // A getter that throws, or a copy that fails, counts as no record.
    return null;
  }
}

/** The record itself, or the refusal that users see. */
export function requireReplica(value: unknown): GroupControlReplica {
  try {
    if (isGroupControlReplica(value)) return value;
  } catch {
    // Refused like any other.
  }
  throw new GroupControlError("invalid-replica", "The group control record is invalid.");
}

/**
 * Each key is made once per item instead of at every comparison, and the sort works on a new
 * array, so the given list keeps its order.
 */
const sortBy = <Item>(items: readonly Item[], key: (item: Item) => string): Item[] =>
  items
    .map((item) => ({ item, key: key(item) }))
    .sort((left, right) => compareStableIdentifiers(left.key, right.key))
    .map(({ item }) => item);

/** Fields in one order, unknown ones last: members of a group compare the exact text of their records. */
function orderMember(member: GroupControlMember): GroupControlMember {
  // The rest collects fields that this code doesn't know. They are kept, in the order in which
  // they came.
  const { deviceId, enrollmentId, fingerprintBase64, deviceKind, deviceName, pairedAt, ...others } = member;
  const { nameStamp, groupJoinedAt, ...unknown } = others;
  return {
    deviceId,
    enrollmentId,
    fingerprintBase64,
    deviceKind,
    deviceName,
    pairedAt,
    nameStamp,
    ...(groupJoinedAt !== undefined && { groupJoinedAt }),
    ...unknown,
  };
}

/** The record with each list in the one order that all members of the group write. */
export function canonicalize(record: GroupControlReplica): GroupControlReplica {
  const replica = requireReplica(record);
  // The lists and the members are new objects, but the entries of the other lists are shared with
  // the given record.
  return {
    ...replica,
    aliases: sortBy(replica.aliases, (alias) => alias.groupId),
    members: sortBy(replica.members, memberKey).map(orderMember),
    removals: sortBy(replica.removals, memberKey),
    committedMergeIds: sortBy(replica.committedMergeIds, (id) => id),
    operations: sortBy(replica.operations, (operation) => operation.id),
  };
}

/**
 * Unlike `activeMembers`, this tests the record first and throws when it is invalid.
 */
export const activeGroupControlMembers = (record: GroupControlReplica): readonly GroupControlMember[] =>
  activeMembers(requireReplica(record));

/** The active admission of a device, or null. Without a fingerprint the device's id alone decides. */
export function groupControlMemberRef(
  record: GroupControlReplica,
  deviceId: string,
  fingerprintBase64?: string,
): GroupControlMemberRef | null {
  // A valid record has at most one active admission for a device id, so the search never has to
  // choose between two.
  const member = activeGroupControlMembers(record).find(
    (candidate) =>
      candidate.deviceId === deviceId &&
      (fingerprintBase64 === undefined || candidate.fingerprintBase64 === fingerprintBase64),
  );
  return member ? projectRef(member) : null;
}

/** The active member that is exactly the one named, or the refusal. */
export function requireCarrier(
  record: GroupControlReplica,
  carrier: GroupControlMemberRef,
): GroupControlMember {
  // The record isn't tested here, so callers must bring a valid one. A removed admission, or an
  // earlier one of a device that was admitted again, finds no match.
  const member = activeMembers(record).find((candidate) => sameRef(candidate, carrier));
  if (member) return member;
  throw new GroupControlError("untrusted-carrier", "An authenticated current group member is required.");
}

/** What a device is when it enters its first group. */
export type NewGroupControlMember = Omit<GroupControlMember, "nameStamp" | "groupJoinedAt"> &
  Partial<Pick<GroupControlMember, "nameStamp" | "groupJoinedAt">>;

export function createGroupControlReplica({
  groupId,
  incarnationId,
  members,
}: {
  groupId: string;
  incarnationId: string;
  members: readonly NewGroupControlMember[];
}): GroupControlReplica {
  // With the clock at 0, counters start at 0 as well. The stamp comes after the spread, so one
  // that the caller passed in is replaced. `canonicalize` refuses the whole record if, for
  // instance, two members share a device id or a fingerprint.
  return canonicalize({
    version: 1,
    groupId,
    incarnationId,
    aliases: [{ groupId, incarnationId }],
    clock: 0,
    members: members.map((member) => ({
      ...member,
      nameStamp: { counter: 0, actorId: member.deviceId, operationId: `enroll:${digest(member)}` },
    })),
    removals: [],
    committedMergeIds: [],
    operations: [],
  });
}

/** The group as the relay and its clients know it. */
export function materializeGroupControlReplica(record: GroupControlReplica): { group: PairingGroupState } {
  const replica = requireReplica(record);
  // The clock becomes the revision. Removed members, enrollment ids, fingerprints and stamps don't
  // appear in the result.
  return {
    group: {
      schemaVersion: 1,
      groupId: replica.groupId,
      revision: replica.clock,
      members: activeMembers(replica).map(
        ({ deviceId, deviceKind, deviceName, pairedAt, groupJoinedAt }) => ({
          deviceId,
          deviceKind,
          deviceName,
          pairedAt,
          ...(groupJoinedAt !== undefined && { groupJoinedAt }),
        }),
      ),
    },
  };
}
