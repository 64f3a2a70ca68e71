import { hasMerge, mergeCommittedGroupControlReplica } from "../../group/control/receipts.js";
import { activeMembers, projectRef, sameRef } from "../../group/control/replica.js";
import type { GroupControlMemberRef, GroupControlReplica } from "../../group/records.js";
import type { GroupIntroduction } from "../records.js";

/**
 * The members as they will be when the merges of an introduction have arrived here. Null while they don't lead on from
 * what this computer knows, and when the sender is no member.
 */
export function introducedControl(
  control: GroupControlReplica,
  { sender, merges }: Pick<GroupIntroduction, "sender" | "merges">,
): GroupControlReplica | null {
  if (!activeMembers(control).some((member) => sameRef(member, sender))) return null;
  const carrier = projectRef(sender);
  let current = control;
  let open = merges.toReversed();
  // One merge may build on another, in whatever order they come.
  for (let count = -1; count !== open.length; ) {
    count = open.length;
    open = open.filter((receipt) => {
      if (hasMerge(current, receipt)) return false;
      const next = tryMerge(current, receipt, carrier);
      current = next ?? current;
      return next === null;
    });
  }
  return open.length === 0 ? current : null;
}

function tryMerge(
  control: GroupControlReplica,
  receipt: GroupIntroduction["merges"][number],
  carrier: GroupControlMemberRef,
): GroupControlReplica | null {
  try {
    // A computer whose clock is slow must follow its group all the same.
    return mergeCommittedGroupControlReplica(control, receipt, carrier, Number.POSITIVE_INFINITY);
  } catch {
    return null;
  }
}
