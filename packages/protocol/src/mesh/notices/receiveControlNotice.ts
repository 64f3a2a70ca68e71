import { isGroupControlMemberRef } from "../../group/control/replica.js";
import type { GroupControlMemberRef } from "../../group/records.js";
import { groupSyncMember, isGroupSyncState } from "../../group/syncState.js";
import { isRecord } from "../../values/primitives.js";
import { controlState } from "../journal/controlOutbox.js";
import { isRemoteOf } from "../journal/routes.js";
import type { MeshState } from "../mesh.js";
import type { GroupControlState, GroupMeshRoute } from "../records.js";

/**
 * Takes in what a member says about who belongs to the group. Whatever has brought it, it must be from the one end of
 * the route to the other. Resolves when it is stored; fails when it can't be true, and for one who is no member.
 */
export async function receiveControlNotice(
  { options }: MeshState,
  notice: unknown,
  route: GroupMeshRoute,
): Promise<void> {
  if (!isNoticeOn(route, notice) || notice.recipient.deviceId !== options.localDeviceId)
    throw new Error("Invalid secure control notice.");
  const { sender, recipient } = notice;
  const { document, documentMappings } = options.node.shared;
  const { fingerprintBase64 } = groupSyncMember(options.node.shared, options.localDeviceId);
  const { version, control, merges } = (notice.state ?? {}) as Partial<GroupControlState>;
  // A notice has no document; with this computer's own it must make a whole state.
  const ownDocument = { ...document, groupId: control?.groupId };
  const state: unknown = { version, control, merges, document: ownDocument, documentMappings };
  if (recipient.fingerprintBase64 !== fingerprintBase64 || !isGroupSyncState(state))
    throw new Error("Invalid secure control state.");
  await options.node.acceptControlNotice(controlState(state), sender);
}

interface AddressedNotice {
  readonly sender: GroupControlMemberRef;
  readonly recipient: GroupControlMemberRef;
  readonly state?: unknown;
}

const isNoticeOn = (
  { profile, localEnrollmentId, remoteEnrollmentId }: GroupMeshRoute,
  notice: unknown,
): notice is AddressedNotice =>
  isRecord(notice) &&
  notice.version === 1 &&
  notice.kind === "control" &&
  isGroupControlMemberRef(notice.sender) &&
  isRemoteOf(profile, notice.sender) &&
  notice.sender.enrollmentId === remoteEnrollmentId &&
  isGroupControlMemberRef(notice.recipient) &&
  notice.recipient.enrollmentId === localEnrollmentId;
