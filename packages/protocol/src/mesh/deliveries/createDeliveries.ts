/*
 * Makes the routes by which members reach each other, as deliveries addressed to one end of a pair
 * each. The full set for a group is built first, and for a merge the pairs that one of the two
 * sides already had are then taken out. Nothing is stored or sent here; callers get plain lists.
 */
import { activeMembers } from "../../group/control/replica.js";
import type { GroupSyncState } from "../../group/records.js";
import { createRelaySecret } from "../../v2/transport/relayAdmission.js";
import { reconcileGroupPeerPairs } from "../profiles/groupPeerPairs.js";
import { groupPeerProfilesForDevice } from "../profiles/groupPeerProfiles.js";
import type { GroupMeshDelivery, GroupMeshRoute } from "../records.js";

/** What new routes are made with. */
export interface RouteSource {
  readonly roomCode: string;
  /** The cloud relay. */
  readonly relayUrl: string;
  readonly randomBytes: (count: number) => Uint8Array;
}

/** New routes between all members of a group, two for each pair. */
export function createGroupMeshDeliveries(
  { control }: Pick<GroupSyncState, "control">,
  { roomCode, relayUrl, randomBytes }: RouteSource,
): GroupMeshDelivery[] {
  const members = activeMembers(control);
  const { groupId } = control;
  const pairs = reconcileGroupPeerPairs({ groupId, roomCode, members, existingPairs: [], randomBytes });
  // One key for each session, made before the pairs are split by device, so that both halves of a
  // pair carry the same one.
  const mailboxKeys = new Map(pairs.map(({ sessionId }) => [sessionId, createRelaySecret(randomBytes)]));
  const enrollments = enrollmentsOf({ control });
  // The session id alone would be the same for both halves; with the recipient added, each has its
  // own id. Local and remote enrollment are swapped between the two.
  return members.flatMap(({ deviceId, enrollmentId }) =>
    groupPeerProfilesForDevice(pairs, deviceId, relayUrl).map((profile) => ({
      id: `${profile.sessionId}:${deviceId}`,
      recipient: deviceId,
      route: {
        profile,
        localEnrollmentId: enrollmentId,
        remoteEnrollmentId: enrollments.get(profile.remoteDeviceId)!,
        mailboxKey: mailboxKeys.get(profile.sessionId)!,
      },
    })),
  );
}

/** New routes between the members of two groups that become one. Inside each of them, members keep theirs. */
export function createMergeDeliveries(
  local: GroupSyncState,
  remote: GroupSyncState,
  proposal: GroupSyncState,
  source: RouteSource,
): GroupMeshDelivery[] {
  const sides = [local, remote].map(enrollmentsOf);
  const isKnown = ({ profile, localEnrollmentId, remoteEnrollmentId }: GroupMeshRoute) =>
    sides.some(
      (enrollments) =>
        enrollments.get(profile.localDeviceId) === localEnrollmentId &&
        enrollments.get(profile.remoteDeviceId) === remoteEnrollmentId,
    );
  // With A and B on one side and C and D on the other, the proposal gives 12 deliveries; the four
  // for A with B and C with D go, eight stay. Enrollments are compared as well, so a device known
  // under another enrollment still gets new routes.
  return createGroupMeshDeliveries(proposal, source).filter(({ route }) => !isKnown(route));
}

const enrollmentsOf = ({ control }: Pick<GroupSyncState, "control">): Map<string, string> =>
  new Map(activeMembers(control).map(({ deviceId, enrollmentId }) => [deviceId, enrollmentId]));
