import { hasMerge } from "../../group/control/receipts.js";
import type { GroupControlReplica, GroupSyncState } from "../../group/records.js";

/** Whether the group has all that these merges bring. */
export const hasReceipts = (
  control: Pick<GroupControlReplica, "committedMergeIds" | "members">,
  merges: GroupSyncState["merges"],
): boolean => merges.every((receipt) => hasMerge(control, receipt));
