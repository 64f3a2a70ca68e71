/*
 * Makes the two changes that a member can write into a group's record on its own: giving a device
 * a new name and removing one. Both check the record and the actor first, then look for the change
 * among the recorded operations, and a repetition gets the record back without a second entry. A
 * new change takes a counter from the group's clock, and the record that is returned carries that
 * counter as its clock. Nothing is stored here, so the caller has to keep the result.
 */
import { normalizeDeviceName } from "../../document/pairingGroup.js";
import { digest } from "../../values/canonicalJson.js";
import { isWholeNumber } from "../../values/primitives.js";
import type {
  GroupControlMember,
  GroupControlMemberRef,
  GroupControlOperation,
  GroupControlReplica,
  GroupControlStamp,
} from "../records.js";
import { GroupControlError } from "./errors.js";
import {
  canonicalize,
  isControlId,
  MAX_CONTROL_ENTRIES,
  memberKey,
  projectRef,
  requireCarrier,
  requireReplica,
  sameRef,
} from "./replica.js";

/** Who acted and which of their changes it was make the id, so that a repetition is recognised. */
function operationRecord(
  actor: GroupControlMemberRef,
  operationId: string,
  payload: object,
): GroupControlOperation {
  if (!isControlId(operationId))
    throw new GroupControlError("invalid-replica", "The operation identifier is invalid.");
  // The payload stays out of the id. If one actor uses "op-1" for two different names, the ids
  // agree and the hashes don't, which is how the reuse shows.
  return { id: digest([projectRef(actor), operationId]), payloadHash: digest(payload) };
}

/** Whether the record holds the change already. Throws when its id stands for another one. */
export function operationWasApplied(
  { operations }: Pick<GroupControlReplica, "operations">,
  operation: GroupControlOperation,
): boolean {
  // `operationsUnion` asks this too when two records are joined, so a reused id stops a merge as
  // well as a local change.
  const known = operations.find(({ id }) => id === operation.id);
  if (known && known.payloadHash !== operation.payloadHash)
    throw new GroupControlError(
      "invalid-replica",
      "An operation identifier was reused for a different group change.",
    );
  return known !== undefined;
}

const invalidOperation = () => new GroupControlError("invalid-replica", "The group operation is invalid.");

function nextStamp(
  record: GroupControlReplica,
  actor: GroupControlMemberRef,
  operationId: string,
): GroupControlStamp {
  const { deviceId } = requireCarrier(record, actor);
  // A clock of 7 gives counter 8, and `stampOrder` compares counters first, so the new stamp beats
  // any up to 7.
  const counter = record.clock + 1;
  if (!isControlId(operationId) || !isWholeNumber(counter)) throw invalidOperation();
  return { counter, actorId: deviceId, operationId };
}

function requireTarget(record: GroupControlReplica, target: GroupControlMemberRef): GroupControlMember {
  // Removal leaves the entry in `members`, so this can also find somebody who was removed. Callers
  // must look at `removals` themselves.
  const member = record.members.find((candidate) => sameRef(candidate, target));
  if (member) return member;
  throw new GroupControlError("unknown-enrollment", "The device enrollment is not part of this group.");
}

export function renameGroupControlMember(
  record: GroupControlReplica,
  actor: GroupControlMemberRef,
  target: GroupControlMemberRef,
  name: string,
  operationId: string,
): GroupControlReplica {
  const replica = requireReplica(record);
  const deviceName = normalizeDeviceName(name);
  if (deviceName === null) throw new GroupControlError("invalid-replica", "The device name is invalid.");
  requireCarrier(replica, actor);
  // The normalized name is hashed, so two spellings that normalize alike count as the same change.
  const payload = { type: "rename", target: projectRef(target), deviceName };
  const operation = operationRecord(actor, operationId, payload);
  // This comes before the clock and the target are looked at: a repeated rename still succeeds
  // after its target has been removed.
  if (operationWasApplied(replica, operation)) return replica;
  const nameStamp = nextStamp(replica, actor, operationId);
  const renamed = requireTarget(replica, target);
  if (replica.removals.some((removal) => memberKey(removal) === memberKey(renamed)))
    throw new GroupControlError("removed-enrollment", "A removed enrollment cannot be renamed.");
  return canonicalize({
    ...replica,
    clock: nameStamp.counter,
    members: replica.members.map((member) =>
      member === renamed ? { ...member, deviceName, nameStamp } : member,
    ),
    operations: [...replica.operations, operation],
  });
}

/**
 * The record without the target, for good. It always succeeds: neither a clock at its end nor a full list of
 * operations, both of which a stolen device could bring about, protects it from being removed.
 */
export function removeGroupControlMember(
  record: GroupControlReplica,
  actor: GroupControlMemberRef,
  target: GroupControlMemberRef,
  operationId: string,
): GroupControlReplica {
  const replica = requireReplica(record);
  const { deviceId: actorId } = requireCarrier(replica, actor);
  const operation = operationRecord(actor, operationId, { type: "remove", target: projectRef(target) });
  if (operationWasApplied(replica, operation)) return replica;
  const removed = requireTarget(replica, target);
  // To remove somebody twice does no harm, so this change can do without a place among the operations.
  const isFull = replica.operations.length >= MAX_CONTROL_ENTRIES;
  // Without its entry, a repetition isn't recognised by its id, but ends at the next check, which
  // finds the removal.
  const operations = isFull ? replica.operations : [...replica.operations, operation];
  // The first removal keeps its stamp, and the clock stands still.
  if (replica.removals.some((removal) => sameRef(removal, removed))) return { ...replica, operations };
  // At the largest safe integer the counter stays where it is instead of growing past what a
  // number holds exactly.
  const counter = Math.min(replica.clock + 1, Number.MAX_SAFE_INTEGER);
  const stamp = { counter, actorId, operationId };
  return canonicalize({
    ...replica,
    clock: counter,
    removals: [...replica.removals, { ...projectRef(removed), stamp }],
    operations,
  });
}
