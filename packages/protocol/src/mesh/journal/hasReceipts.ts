import type { GroupControlReplica, GroupSyncState } from "../../group/records.js";

/** Whether the group has all that these merges bring. */
export const hasReceipts = (
  { committedMergeIds }: Pick<GroupControlReplica, "committedMergeIds">,
  merges: GroupSyncState["merges"],
): boolean => merges.every(({ receiptId }) => committedMergeIds.includes(receiptId));
