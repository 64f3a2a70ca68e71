import { isRecord } from "@vantorel/protocol";
import { emptyGroupMeshJournal, retireGroupMeshJournal } from "@vantorel/protocol/mesh";
import type { GroupRoom } from "../model/group.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import type { CheckpointFiles } from "./checkpointFiles.js";
import { valueHash } from "./identifiers.js";
import type { GroupBridgeOptions } from "./options.js";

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
  room: GroupRoom,
  localDeviceId: string,
  fingerprintBase64: string,
): checkpoint is GroupSyncCheckpoint {
  if (
    !isGroupSyncCheckpoint(checkpoint) ||
    checkpoint.localDeviceId !== localDeviceId ||
    checkpoint.roomCode === room.code
  )
    return false;
  const { members, removals } = checkpoint.state.control;
  const own = members.filter(({ deviceId }) => deviceId === localDeviceId);
  const [only, ...others] = room.group.members;
  return (
    own.some((member) => member.fingerprintBase64 === fingerprintBase64) &&
    own.every(({ enrollmentId }) =>
      removals.some((removal) => removal.deviceId === localDeviceId && removal.enrollmentId === enrollmentId),
    ) &&
    only?.deviceId === localDeviceId &&
    others.length === 0
  );
}

/**
 * Puts the group's files aside. After a kill at any point the next start repeats it, or finds the record and goes on;
 * what the others still have to be told stays in the journal.
 */
export async function retireGroup(
  files: CheckpointFiles,
  { loadJournal, saveJournal, archiveJournal }: GroupBridgeOptions,
  { code, group }: GroupRoom,
  source: GroupSyncCheckpoint,
): Promise<void> {
  const suffix = valueHash(source).slice(0, SUFFIX_LENGTH);
  const record: RolloverSource = {
    version: 1,
    targetRoomCode: code,
    targetGroupId: group.groupId,
    source,
  };
  await files.write(record, ROLLOVER_ENDING);
  const kept = retireGroupMeshJournal((await loadJournal()) ?? emptyGroupMeshJournal(), source.state);
  await archiveJournal(suffix);
  await saveJournal(kept);
  await files.retire(`.removed-${suffix}.json`);
}

/** The group that was being left for this room when the last run ended; null when there is none. */
export async function findInterruptedRollover(
  files: CheckpointFiles,
  room: GroupRoom,
  localDeviceId: string,
  fingerprintBase64: string,
): Promise<GroupSyncCheckpoint | null> {
  const record = await files.read(ROLLOVER_ENDING);
  const isForRoom =
    isRecord(record) &&
    record.version === 1 &&
    record.targetRoomCode === room.code &&
    record.targetGroupId === room.group.groupId;
  return isForRoom && isRetiredSource(record.source, room, localDeviceId, fingerprintBase64)
    ? record.source
    : null;
}
