import { canonicalJson } from "../../values/canonicalJson.js";
import { deepEqualSameKeys } from "../../values/equality.js";
import { hasBoundedNesting, isAbsentOr, isRecord, isWholeNumber } from "../../values/primitives.js";
import { once } from "../once.js";
import type { GroupControlMemberRef, GroupControlMergeReceipt, GroupControlReplica } from "../records.js";
import { GroupControlError } from "./errors.js";
import {
  findHorizon,
  finishJoin,
  hasAliasesOf,
  hasMergeIdsOf,
  joinRecords,
  requireKnownMembers,
} from "./join.js";
import { derivePairedMerge, isFromFuture, MAX_ADMISSION_AHEAD_MS } from "./pairing.js";
import {
  activeMembers,
  canonicalize,
  isControlId,
  isGroupControlMemberRef,
  isGroupControlReplica,
  MAX_CONTROL_ENTRIES,
  memberKey,
  requireCarrier,
  requireReplica,
  sameEnrollment,
  sameRef,
} from "./replica.js";

/** More than ten years of typing ten letters a second. */
const MAX_CLOCK_JUMP = 2 ** 32;

/** Whether somebody claims more changes than there can have been. At the end of its clock, a group could write no more. */
export const isClockJump = (known: number, claimed: number): boolean => claimed - known > MAX_CLOCK_JUMP;

/** Whether the value has the form of a receipt. What it says is tested when it is applied. */
export const isGroupControlMergeReceipt = (value: unknown): value is GroupControlMergeReceipt =>
  isKnownReceipt(value);

const isKnownReceipt = once(isWellFormed);

function isWellFormed(value: unknown): boolean {
  if (!isRecord(value) || value.version !== 1 || !isControlId(value.receiptId)) return false;
  const { admission, sources, pairing, result } = value;
  return (
    isRecord(admission) &&
    isWholeNumber(admission.at) &&
    isAbsentOr(admission.membershipOrder, (order) => order === 1) &&
    Array.isArray(sources) &&
    sources.length === 2 &&
    sources.every(isGroupControlReplica) &&
    isRecord(pairing) &&
    isGroupControlMemberRef(pairing.localMember) &&
    isGroupControlMemberRef(pairing.remoteMember) &&
    isGroupControlReplica(result) &&
    // Unknown fields travel along. Those of the records have been tested.
    hasBoundedNesting({ ...value, sources: [], result: null })
  );
}

/** The merged record, worked out again from the receipt's sources. Throws when it says something else. */
function verifyReceipt(receipt: GroupControlMergeReceipt, latestAdmission: number): GroupControlReplica {
  if (!isGroupControlMergeReceipt(receipt) || isFromFuture(receipt.result, latestAdmission))
    throw new GroupControlError("invalid-replica", "The pairing merge receipt is invalid.");
  const { sources, pairing, admission, receiptId, result } = receipt;
  const expected = derivePairedMerge(...sources, pairing, admission.membershipOrder);
  if (
    expected.receipt.receiptId !== receiptId ||
    canonicalJson(expected.replica) !== canonicalJson(canonicalize(result))
  )
    throw new GroupControlError(
      "invalid-replica",
      "The pairing merge receipt does not match its committed result.",
    );
  return expected.replica;
}

function isTrue(receipt: GroupControlMergeReceipt): boolean {
  try {
    verifyReceipt(receipt, Number.POSITIVE_INFINITY);
    return true;
  } catch {
    return false;
  }
}

/**
 * Of two receipts with one id, the one that everybody keeps. The id follows from the content, so that at most one says
 * what happened; the altered one would leave those behind who still have to follow the merge.
 */
export function chooseReceipt(
  left: GroupControlMergeReceipt,
  right: GroupControlMergeReceipt,
): GroupControlMergeReceipt {
  if (deepEqualSameKeys(left, right)) return left;
  const isLeftTrue = isTrue(left);
  if (isLeftTrue !== isTrue(right)) return isLeftTrue ? left : right;
  return canonicalJson(right) < canonicalJson(left) ? right : left;
}

/** The merges that a member may not know of: those since it last paired itself. */
export function listNewsFor(
  member: GroupControlMemberRef,
  receipts: readonly GroupControlMergeReceipt[],
): GroupControlMergeReceipt[] {
  const known = new Set(
    receipts
      .filter(({ pairing }) => Object.values(pairing).some((end) => sameRef(end, member)))
      .flatMap(({ result }) => result.committedMergeIds),
  );
  return receipts.filter(({ receiptId }) => !known.has(receiptId));
}

/** Whether the record knows all members of the other one, but for those that it may have given up. */
function hasMembersOf(record: GroupControlReplica, other: GroupControlReplica): boolean {
  const known = new Map(record.members.map((member) => [memberKey(member), member]));
  const isFull = record.members.length === MAX_CONTROL_ENTRIES;
  const removed = new Set(isFull ? other.removals.map(memberKey) : []);
  return other.members.every((member) => {
    const same = known.get(memberKey(member));
    return same ? sameEnrollment(same, member) : removed.has(memberKey(member));
  });
}

/** Whether the record has all that the merge has brought. A full one may have given up its id: then the members tell. */
export const hasMerge = (
  { committedMergeIds, members }: Pick<GroupControlReplica, "committedMergeIds" | "members">,
  { receiptId, result }: GroupControlMergeReceipt,
): boolean =>
  committedMergeIds.includes(receiptId) ||
  (committedMergeIds.length === MAX_CONTROL_ENTRIES &&
    activeMembers(result).every((member) => members.some((known) => sameEnrollment(known, member))));

const sameScope = (left: GroupControlReplica, right: GroupControlReplica): boolean =>
  left.groupId === right.groupId &&
  left.incarnationId === right.incarnationId &&
  left.aliases.length === right.aliases.length &&
  hasAliasesOf(left, right);

const containsBaseline = (descendant: GroupControlReplica, ancestor: GroupControlReplica): boolean =>
  hasAliasesOf(descendant, ancestor) &&
  hasMergeIdsOf(descendant, ancestor) &&
  hasMembersOf(descendant, ancestor);

/** Whether a merge goes on from this record: from exactly these members, or from a state that it has been through. */
const startsFrom = (record: GroupControlReplica, source: GroupControlReplica): boolean =>
  (sameScope(source, record) &&
    source.members.length === record.members.length &&
    hasMembersOf(source, record)) ||
  (record.committedMergeIds.length > 0 && containsBaseline(record, source));

/** Whether the record can follow the merge. One from before its memory would bring back who has left since. */
const canFollow = (record: GroupControlReplica, { sources, result }: GroupControlMergeReceipt): boolean =>
  result.clock > findHorizon(record) && sources.some((source) => startsFrom(record, source));

/**
 * The local record with a merge that other members made. That the carrier is a member here is enough: it need not
 * have been one of the two groups when they merged, and whoever was may be away for good.
 */
export function mergeCommittedGroupControlReplica(
  local: GroupControlReplica,
  receipt: GroupControlMergeReceipt,
  carrier: GroupControlMemberRef,
  now: number = Date.now(),
): GroupControlReplica {
  const record = requireReplica(local);
  requireCarrier(record, carrier);
  const merged = verifyReceipt(receipt, now + MAX_ADMISSION_AHEAD_MS);
  if (record.committedMergeIds.includes(receipt.receiptId)) {
    if (!containsBaseline(record, merged))
      throw new GroupControlError("group-mismatch", "This receipt precedes an incompatible group merge.");
  } else if (!canFollow(record, receipt))
    throw new GroupControlError(
      "group-mismatch",
      "The pairing merge does not start from this enrolled group.",
    );
  return finishJoin(joinRecords(record, merged), merged);
}

export const applyGroupControlMergeReceipt = mergeCommittedGroupControlReplica;

/** The record after every merge that leads on from it. A receipt that doesn't, or is wrong, changes nothing. */
function bringForward(
  record: GroupControlReplica,
  receipts: readonly GroupControlMergeReceipt[],
): GroupControlReplica {
  let current = record;
  // An id alone is no merge: whoever spreads it in advance would keep the record from ever taking part.
  let pending = receipts.filter(
    (receipt) => !hasMerge(record, receipt) || !containsBaseline(record, receipt.result),
  );
  for (let count = -1; count !== pending.length; ) {
    count = pending.length;
    pending = pending.filter((receipt) => {
      if (!canFollow(current, receipt)) return true;
      try {
        // The time is not judged again: a computer whose clock is slow must follow its group all the same.
        const merged = verifyReceipt(receipt, Number.POSITIVE_INFINITY);
        if (isClockJump(current.clock, merged.clock)) return true;
        current = joinRecords(current, merged);
        return false;
      } catch {
        return true;
      }
    });
  }
  return current;
}

/**
 * Two members' copies of the group's record as one. Each side first takes the merges that only the other knows, which
 * is how it learns of new members. Whether the group has become too large is judged at the end, with the removals
 * of both sides.
 */
export function mergeGroupControlReplicaWithReceipts(
  local: GroupControlReplica,
  incoming: GroupControlReplica,
  carrier: GroupControlMemberRef,
  receipts: readonly GroupControlMergeReceipt[] = [],
): GroupControlReplica {
  const record = requireReplica(local);
  const other = requireReplica(incoming);
  requireCarrier(record, carrier);
  const ours = bringForward(record, receipts);
  const theirs = bringForward(other, receipts);
  if (!sameScope(ours, theirs))
    throw new GroupControlError(
      "group-mismatch",
      "This control record belongs to another group incarnation.",
    );
  requireKnownMembers(ours, theirs);
  return finishJoin(joinRecords(ours, theirs), other);
}
