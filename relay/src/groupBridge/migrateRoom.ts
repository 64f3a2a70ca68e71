import type { PairingGroupMember } from "@vantorel/protocol";
import {
  createGroupControlReplica,
  createGroupDocumentReplica,
  findNextAdmission,
  type GroupDocumentReplicaState,
} from "@vantorel/protocol/group";
import type { GroupRoom } from "../model/group.js";
import { addDocumentImport, type GroupSyncCheckpoint } from "./checkpoint.js";
import { forkDocument } from "./forkDocument.js";
import { createFreshId, localGroupId, stableEnrollment } from "./identifiers.js";
import { withoutLeftOut } from "./leftOut.js";

export interface Migration {
  readonly room: GroupRoom;
  readonly localDeviceId: string;
  /** Device id to the fingerprint that its key has proved. */
  readonly fingerprints: ReadonlyMap<string, string>;
  /** A former group whose notes come along. */
  readonly source: GroupSyncCheckpoint | null;
}

/**
 * The migration of a room whose group had a checkpoint that is lost. Whoever came in through that group can't be known any
 * more. The others are admitted anew, to another group: members of the former one would take what is written now for what
 * they have seen. The notes stay those of the former group, so none is there twice when its members pair again.
 */
export function leaveLostGroup(migration: Migration, now: number): Pick<Migration, "room" | "source"> {
  const { room, localDeviceId, fingerprints } = migration;
  const groupId = `${localGroupId(localDeviceId)}:${createFreshId()}`;
  const members = room.group.members.filter(({ deviceId }) => fingerprints.has(deviceId));
  const former = { ...room.group, members };
  const admitted = members.map((member) => ({ ...member, pairedAt: Math.max(member.pairedAt + 1, now) }));
  return {
    room: { ...room, group: { ...former, groupId, members: admitted } },
    source: createRoomCheckpoint({ ...migration, room: { ...room, group: former } }),
  };
}

/** The first checkpoint of a room: its members and its notes become a group's. Throws with a text for the user. */
export function createRoomCheckpoint(migration: Migration): GroupSyncCheckpoint {
  const { room, localDeviceId, fingerprints, source } = migration;
  const { groupId } = room.group;
  const members = room.group.members.map((member) =>
    enroll(admitAgain(member, source), groupId, fingerprints),
  );
  const local = members.find(({ deviceId }) => deviceId === localDeviceId);
  if (!local) throw new Error("The local desktop is not enrolled.");
  const control = createGroupControlReplica({
    groupId,
    incarnationId: stableEnrollment(groupId, localDeviceId, local.fingerprintBase64, 0),
    members,
  });
  return {
    version: 1,
    localDeviceId,
    roomCode: room.code,
    state: { version: 1, control, document: createDocument(room, source), merges: [], documentMappings: [] },
    ...(source && { documentImports: addDocumentImport(source, groupId) }),
  };
}

const admitAgain = (member: PairingGroupMember, source: GroupSyncCheckpoint | null): PairingGroupMember => {
  const { deviceId, pairedAt } = member;
  return source
    ? { ...member, pairedAt: findNextAdmission(source.state.control, deviceId, pairedAt) }
    : member;
};

function enroll(member: PairingGroupMember, groupId: string, fingerprints: ReadonlyMap<string, string>) {
  const { deviceId, pairedAt } = member;
  const fingerprintBase64 = fingerprints.get(deviceId);
  if (fingerprintBase64 === undefined)
    throw new Error(
      "A paired device has no verified encryption identity. Reconnect it before upgrading this group.",
    );
  const enrollmentId = stableEnrollment(groupId, deviceId, fingerprintBase64, pairedAt);
  return { ...member, fingerprintBase64, enrollmentId };
}

function createDocument(
  { group, document, autoDeletedNotes, deletedPinIds }: GroupRoom,
  source: GroupSyncCheckpoint | null,
): GroupDocumentReplicaState {
  const { groupId } = group;
  const history = withoutLeftOut(autoDeletedNotes);
  if (!source) return createGroupDocumentReplica(groupId, document, history, [...deletedPinIds]);
  return forkDocument(source.state, groupId).state;
}
