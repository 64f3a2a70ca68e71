import type { GroupControlMemberRef, GroupControlMergeReceipt, GroupControlReplica } from "../records.js";
import { GroupControlError } from "./errors.js";
import { mergeGroupControlReplicaWithReceipts } from "./receipts.js";
import { canonicalize, sameRef } from "./replica.js";

/**
 * The local record with the news that this device was removed from its group, when that was merged into another one
 * before or after. It has no part in it any more, so nothing else is taken over. Throws when the news says anything else.
 */
export function learnOwnRemoval(
  local: GroupControlReplica,
  incoming: GroupControlReplica,
  carrier: GroupControlMemberRef,
  receipts: readonly GroupControlMergeReceipt[],
  own: GroupControlMemberRef,
): GroupControlReplica {
  const foreign = () =>
    new GroupControlError("group-mismatch", "This control record belongs to another group incarnation.");
  // The quick refusal: to follow the merges takes a while.
  if (!incoming.removals.some((removal) => sameRef(removal, own))) throw foreign();
  const { removals } = mergeGroupControlReplicaWithReceipts(local, incoming, carrier, receipts);
  const removal = removals.find((one) => sameRef(one, own));
  if (!removal) throw foreign();
  return canonicalize({
    ...local,
    clock: Math.max(local.clock, removal.stamp.counter),
    removals: [...local.removals, removal],
  });
}
