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

/** Whether two links or routes lead to the same device. */
export const haveSameRemote = (left: RemoteIdentity, right: RemoteIdentity): boolean =>
  left.remoteDeviceId === right.remoteDeviceId &&
  left.remoteFingerprintBase64 === right.remoteFingerprintBase64;

/** Whether there is a link to the device at the other end of this: who has one needs no mailbox and no call. */
export const isLinked = ({ links }: MeshState, remote: RemoteIdentity): boolean =>
  [...links.connections.keys()].some((connection) => haveSameRemote(connection, remote));

/** The route that a link stands for, or nothing. */
export function routeForConnection(
  mesh: MeshState,
  connection: RemoteIdentity & Partial<Pick<GroupPeerConnection, "profile">>,
  members: readonly GroupControlMember[] = membersOf(mesh),
): GroupMeshRoute | undefined {
  const routes = mesh.journal.profiles.filter(
    (route) => haveSameRemote(route.profile, connection) && routeIsCurrent(route, members),
  );
  return routes.find(({ profile }) => profile.sessionId === connection.profile?.sessionId) ?? routes[0];
}
