import { isRecord } from "@vantorel/protocol";
import { groupControlMemberRef } from "@vantorel/protocol/group";
import { emptyGroupMeshJournal, retireGroupMeshJournal } from "@vantorel/protocol/mesh";
import type { BridgeContext } from "./bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { valueHash } from "./identifiers.js";
import { findLocalMember } from "./newGroup.js";

const ROLLOVER_ENDING = ".rollover-source.json";
const SUFFIX_LENGTH = 24;

/** A group that has removed this desktop, and the room where it goes on alone with its notes. */
interface RolloverSource {
  readonly version: 1;
  readonly targetRoomCode: string;
  readonly targetGroupId: string;
  readonly source: GroupSyncCheckpoint;
}

/** Whether the checkpoint is that of a group which has removed this desktop, and the room one where it stands alone. */
export function isRetiredSource(
  checkpoint: unknown,
  { local, room }: Pick<BridgeContext, "local" | "room">,
): checkpoint is GroupSyncCheckpoint {
  return (
    isGroupSyncCheckpoint(checkpoint) &&
    checkpoint.localDeviceId === local.deviceId &&
    checkpoint.roomCode !== room.code &&
    findLocalMember(checkpoint.state, local) !== undefined &&
    groupControlMemberRef(checkpoint.state.control, local.deviceId) === null &&
    room.group.members.length === 1 &&
    room.group.members[0]!.deviceId === local.deviceId
  );
}

/**
 * Puts the group's files aside. After a kill at any point the next start repeats it, or finds the record and goes on;
 * what the others still have to be told stays in the journal.
 */
export async function retireGroup(
  { files, options, room }: BridgeContext,
  source: GroupSyncCheckpoint,
): Promise<void> {
  const { loadJournal, saveJournal, archiveJournal } = options;
  const suffix = valueHash(source).slice(0, SUFFIX_LENGTH);
  const record: RolloverSource = {
    version: 1,
    targetRoomCode: room.code,
    targetGroupId: room.group.groupId,
    source,
  };
  await files.write(record, ROLLOVER_ENDING);
  const kept = retireGroupMeshJournal((await loadJournal()) ?? emptyGroupMeshJournal(), source.state);
  await archiveJournal(suffix);
  await saveJournal(kept);
  await files.retire(`.removed-${suffix}.json`);
}

/** The group that was being left for this room when the last run ended; null when there is none. */
export async function findInterruptedRollover(context: BridgeContext): Promise<GroupSyncCheckpoint | null> {
  const { files, room } = context;
  const record = await files.read(ROLLOVER_ENDING);
  const isForRoom =
    isRecord(record) &&
    record.version === 1 &&
    record.targetRoomCode === room.code &&
    record.targetGroupId === room.group.groupId;
  return isForRoom && isRetiredSource(record.source, context) ? record.source : null;
}
