import {
  activeGroupControlMembers,
  createGroupControlReplica,
  createGroupDocumentReplica,
  findNextAdmission,
  type GroupSyncState,
  leavingMapping,
  MAX_ADMISSION_AHEAD_MS,
  resetGroupSyncStateForStandalone,
} from "@vantorel/protocol/group";
import type { GroupRoom } from "../model/group.js";
import type { BridgeContext } from "./bridgeState.js";
import type { GroupSyncCheckpoint } from "./checkpoint.js";
import { createFreshId, localGroupId, stableEnrollment } from "./identifiers.js";
import { withoutLeftOut } from "./leftOut.js";
import type { GroupSyncIdentity } from "./peers.js";

type NewGroup = Parameters<typeof createGroupControlReplica>[0];

/** Clients that were away for longer find their notes as conflict pins. */
const MAX_DOCUMENT_IMPORTS = 64;

/** A new group that takes over the notes of another one. */
function takeNotesAlong(
  { localDeviceId, roomCode, state, documentImports = [] }: GroupSyncCheckpoint,
  group: NewGroup,
): GroupSyncCheckpoint {
  const { document, documentMappings } = state;
  const imports = [...documentImports, ...documentMappings, leavingMapping(document.groupId)];
  const findNewest = (groupId: string) => imports.findLast(({ sourceGroupId }) => sourceGroupId === groupId);
  return {
    version: 1,
    localDeviceId,
    roomCode,
    state: resetGroupSyncStateForStandalone(state, group),
    documentImports: imports
      .filter((mapping) => findNewest(mapping.sourceGroupId) === mapping)
      .slice(-MAX_DOCUMENT_IMPORTS),
  };
}

export const findLocalMember = ({ control }: GroupSyncState, local: GroupSyncIdentity) =>
  [...activeGroupControlMembers(control), ...control.members].find(
    ({ deviceId, fingerprintBase64 }) =>
      deviceId === local.deviceId && fingerprintBase64 === local.fingerprintBase64,
  );

/**
 * Whether all others have left the group, or this desktop has made it while its clock was ahead: nobody would take it in until
 * then.
 */
export function isLeftAlone(
  { control }: GroupSyncState,
  { local, now }: Pick<BridgeContext, "local" | "now">,
): boolean {
  const [only, ...others] = activeGroupControlMembers(control);
  const isAlone =
    others.length === 0 &&
    only?.deviceId === local.deviceId &&
    only.fingerprintBase64 === local.fingerprintBase64;
  return isAlone && (control.members.length > 1 || only.pairedAt > now() + MAX_ADMISSION_AHEAD_MS);
}

/**
 * A group for a desktop alone, with the notes of the one that it leaves: its own one, unless another is named. Throws with a text
 * for the user.
 */
export function createOwnGroup(
  source: GroupSyncCheckpoint,
  { local, now }: Pick<BridgeContext, "local" | "now">,
  { groupId = localGroupId(local.deviceId), incarnationId }: Partial<NewGroup> = {},
): GroupSyncCheckpoint {
  const { deviceId, fingerprintBase64 } = local;
  const { control } = source.state;
  const member = findLocalMember(source.state, local);
  if (!member)
    throw new Error("This desktop encryption identity could not be verified. Existing data was kept.");
  const { groupJoinedAt: _, ...identity } = member;
  const pairedAt = findNextAdmission(control, deviceId, now());
  return takeNotesAlong(source, {
    groupId,
    // A desktop that comes back to its own group is recognised by it.
    incarnationId:
      incarnationId ??
      control.aliases.find((alias) => alias.groupId === groupId)?.incarnationId ??
      stableEnrollment(groupId, deviceId, fingerprintBase64, 0),
    members: [{ ...identity, enrollmentId: createFreshId(), pairedAt }],
  });
}

/**
 * The first checkpoint of a room: its members and its notes become a group's. `proved` has those whose keys are known. Throws with
 * a text for the user.
 */
export function createRoomGroup(
  { autoDeletedNotes, code, deletedPinIds, document, group }: GroupRoom,
  { deviceId: localDeviceId, fingerprintBase64: localFingerprint }: GroupSyncIdentity,
  proved: readonly GroupSyncIdentity[],
): GroupSyncCheckpoint {
  const { groupId } = group;
  const members = group.members.map((member) => {
    const { deviceId, pairedAt } = member;
    const known = proved.find((device) => device.deviceId === deviceId);
    const fingerprintBase64 = deviceId === localDeviceId ? localFingerprint : known?.fingerprintBase64;
    if (fingerprintBase64 === undefined)
      throw new Error(
        "A paired device has no verified encryption identity. Reconnect it before upgrading this group.",
      );
    const enrollmentId = stableEnrollment(groupId, deviceId, fingerprintBase64, pairedAt);
    return { ...member, fingerprintBase64, enrollmentId };
  });
  if (!members.some(({ deviceId }) => deviceId === localDeviceId))
    throw new Error("The local desktop is not enrolled.");
  const incarnationId = stableEnrollment(groupId, localDeviceId, localFingerprint, 0);
  const history = withoutLeftOut(autoDeletedNotes);
  const state: GroupSyncState = {
    version: 1,
    control: createGroupControlReplica({ groupId, incarnationId, members }),
    document: createGroupDocumentReplica(groupId, document, history, [...deletedPinIds]),
    merges: [],
    documentMappings: [],
  };
  return { version: 1, localDeviceId, roomCode: code, state };
}

/**
 * The same for a room whose group had a checkpoint that is lost. Whoever came in through that group can't be known any more. The
 * others are admitted anew, to another group: members of the former one would take what is written now for what they have seen.
 * The notes stay those of the former group, so none is there twice when its members pair again.
 */
export function createGroupAfterLoss(
  { local, now, room }: BridgeContext,
  proved: readonly GroupSyncIdentity[],
): GroupSyncCheckpoint {
  const known = new Set([local, ...proved].map(({ deviceId }) => deviceId));
  const members = room.group.members.filter(({ deviceId }) => known.has(deviceId));
  const former = createRoomGroup({ ...room, group: { ...room.group, members } }, local, proved);
  return takeNotesAlong(former, {
    groupId: `${localGroupId(local.deviceId)}:${createFreshId()}`,
    incarnationId: createFreshId(),
    members: former.state.control.members.map((member) => ({
      ...member,
      enrollmentId: createFreshId(),
      pairedAt: Math.max(member.pairedAt + 1, now()),
    })),
  });
}
