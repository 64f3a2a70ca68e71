import { activeMembers } from "../../group/control/replica.js";
import type { GroupControlMember } from "../../group/records.js";
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import type { MeshState } from "../mesh.js";
import type { GroupMeshRoute } from "../records.js";

/** Everybody who belongs to the group now. */
export const membersOf = ({ options }: MeshState): readonly GroupControlMember[] =>
  activeMembers(options.node.shared.control);

/** This computer as a member, or nothing when it is one no longer. */
export const localMemberOf = (
  { options }: MeshState,
  members: readonly GroupControlMember[],
): GroupControlMember | undefined => members.find(({ deviceId }) => deviceId === options.localDeviceId);

/** Whether both ends of a route are members under the enrollments that it was made for. */
export function routeIsCurrent(
  { profile, localEnrollmentId, remoteEnrollmentId }: GroupMeshRoute,
  members: readonly GroupControlMember[],
): boolean {
  const local = members.find(({ deviceId }) => deviceId === profile.localDeviceId);
  const remote = members.find((member) => isRemoteOf(profile, member));
  return local?.enrollmentId === localEnrollmentId && remote?.enrollmentId === remoteEnrollmentId;
}

interface RemoteIdentity {
  readonly remoteDeviceId: string;
  readonly remoteFingerprintBase64: string;
}

/** Whether a link, or the way to one, leads to this device. */
export const isRemoteOf = (
  { remoteDeviceId, remoteFingerprintBase64 }: RemoteIdentity,
  { deviceId, fingerprintBase64 }: Pick<GroupControlMember, "deviceId" | "fingerprintBase64">,
): boolean => remoteDeviceId === deviceId && remoteFingerprintBase64 === fingerprintBase64;

/** The route that a link stands for, or nothing. */
export function routeForConnection(
  mesh: MeshState,
  connection: Pick<GroupPeerConnection, "remoteDeviceId" | "remoteFingerprintBase64">,
  members: readonly GroupControlMember[] = membersOf(mesh),
): GroupMeshRoute | undefined {
  const { remoteDeviceId, remoteFingerprintBase64 } = connection;
  return mesh.journal.profiles.find(
    (route) =>
      route.profile.remoteDeviceId === remoteDeviceId &&
      route.profile.remoteFingerprintBase64 === remoteFingerprintBase64 &&
      routeIsCurrent(route, members),
  );
}
