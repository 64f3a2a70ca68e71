import {
  activeGroupControlMembers,
  createGroupControlReplica,
  createGroupDocumentReplica,
  findNextAdmission,
  forkGroupDocumentReplica,
  type GroupDocumentReplicaState,
  type GroupSyncState,
  leavingMapping,
  repairGroupDocumentReplicaOrigins,
} from "@vantorel/protocol/group";
import type { GroupRoom } from "../model/group.js";
import type { GroupSyncCheckpoint } from "./checkpoint.js";
import { createFreshId, localGroupId, stableEnrollment } from "./identifiers.js";
import { withoutLeftOut } from "./leftOut.js";
import type { GroupSyncIdentity } from "./peers.js";

type NewGroup = Parameters<typeof createGroupControlReplica>[0];

const createState = (group: NewGroup, document: GroupDocumentReplicaState): GroupSyncState => ({
  version: 1,
  control: createGroupControlReplica(group),
  document,
  merges: [],
  documentMappings: [],
});

/** The notes of one group for another, under the ids that they have there. */
export function forkDocument(
  { control, document }: GroupSyncState,
  targetGroupId: string,
): GroupDocumentReplicaState {
  const scopes = control.aliases.map(({ groupId }) => groupId);
  return forkGroupDocumentReplica(repairGroupDocumentReplicaOrigins(document, scopes), targetGroupId).state;
}

/** Clients that were away for longer find their notes as conflict pins. */
const MAX_DOCUMENT_IMPORTS = 64;

/** A new group that takes over the notes of another one. */
function takeNotesAlong(
  { localDeviceId, roomCode, state, documentImports = [] }: GroupSyncCheckpoint,
  group: NewGroup,
): GroupSyncCheckpoint {
  const { document, documentMappings } = state;
  const imports = [...documentImports, ...documentMappings, leavingMapping(document.groupId)];
  const byGroup = new Map(imports.map((mapping) => [mapping.sourceGroupId, mapping]));
  return {
    version: 1,
    localDeviceId,
    roomCode,
    state: createState(group, forkDocument(state, group.groupId)),
    documentImports: [...byGroup.values()].slice(-MAX_DOCUMENT_IMPORTS),
  };
}

export const findLocalMember = ({ control }: GroupSyncState, local: GroupSyncIdentity) =>
  [...activeGroupControlMembers(control), ...control.members].find(
    ({ deviceId, fingerprintBase64 }) =>
      deviceId === local.deviceId && fingerprintBase64 === local.fingerprintBase64,
  );

/** The group that a desktop has to itself when it leaves another one. Throws with a text for the user. */
export function createOwnGroup(
  source: GroupSyncCheckpoint,
  local: GroupSyncIdentity,
  now: number,
  incarnationId = stableEnrollment(localGroupId(local.deviceId), local.deviceId, local.fingerprintBase64, 0),
): GroupSyncCheckpoint {
  const member = findLocalMember(source.state, local);
  if (!member)
    throw new Error("This desktop encryption identity could not be verified. Existing data was kept.");
  const { groupJoinedAt: _, ...identity } = member;
  const pairedAt = findNextAdmission(source.state.control, local.deviceId, now);
  return takeNotesAlong(source, {
    groupId: localGroupId(local.deviceId),
    incarnationId,
    members: [{ ...identity, enrollmentId: createFreshId(), pairedAt }],
  });
}

export interface Migration {
  readonly room: GroupRoom;
  readonly localDeviceId: string;
  /** Device id to the fingerprint that its key has proved. */
  readonly fingerprints: ReadonlyMap<string, string>;
  /** A former group whose notes come along. */
  readonly source: GroupSyncCheckpoint | null;
}

/** The first checkpoint of a room: its members and its notes become a group's. Throws with a text for the user. */
export function createRoomGroup({
  room,
  localDeviceId,
  fingerprints,
  source,
}: Migration): GroupSyncCheckpoint {
  const { autoDeletedNotes, code, deletedPinIds, document } = room;
  const { groupId } = room.group;
  const members = room.group.members.map((member) => {
    const { deviceId } = member;
    const fingerprintBase64 = fingerprints.get(deviceId);
    if (fingerprintBase64 === undefined)
      throw new Error(
        "A paired device has no verified encryption identity. Reconnect it before upgrading this group.",
      );
    const pairedAt = source
      ? findNextAdmission(source.state.control, deviceId, member.pairedAt)
      : member.pairedAt;
    const enrollmentId = stableEnrollment(groupId, deviceId, fingerprintBase64, pairedAt);
    return { ...member, pairedAt, fingerprintBase64, enrollmentId };
  });
  const local = members.find(({ deviceId }) => deviceId === localDeviceId);
  if (!local) throw new Error("The local desktop is not enrolled.");
  const incarnationId = stableEnrollment(groupId, localDeviceId, local.fingerprintBase64, 0);
  const group = { groupId, incarnationId, members };
  if (source) return { ...takeNotesAlong(source, group), roomCode: code };
  const history = withoutLeftOut(autoDeletedNotes);
  const notes = createGroupDocumentReplica(groupId, document, history, [...deletedPinIds]);
  return { version: 1, localDeviceId, roomCode: code, state: createState(group, notes) };
}

/**
 * The same for a room whose group had a checkpoint that is lost. Whoever came in through that group can't be known any more. The
 * others are admitted anew, to another group: members of the former one would take what is written now for what they have seen.
 * The notes stay those of the former group, so none is there twice when its members pair again.
 */
export function createGroupAfterLoss({ room, ...migration }: Migration, now: number): GroupSyncCheckpoint {
  const members = room.group.members.filter(({ deviceId }) => migration.fingerprints.has(deviceId));
  const former = createRoomGroup({ ...migration, room: { ...room, group: { ...room.group, members } } });
  return takeNotesAlong(former, {
    groupId: `${localGroupId(migration.localDeviceId)}:${createFreshId()}`,
    incarnationId: createFreshId(),
    members: former.state.control.members.map((member) => ({
      ...member,
      enrollmentId: createFreshId(),
      pairedAt: Math.max(member.pairedAt + 1, now),
    })),
  });
}
