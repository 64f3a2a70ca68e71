/*
 * Answers a device that asks, over a freshly paired connection, whether it is already known here.
 * A device found among the control members gets the state that others may have; an active one also
 * gets the routes it needs, and its negotiation then ends. An unknown device gets a refusal code
 * instead. The routes come from the journal's deliveries, plus this computer's own route turned
 * round for the receiver.
 */
import { activeMembers, sameRef } from "../../group/control/replica.js";
import type { GroupControlMember } from "../../group/records.js";
import { secureRelayPeerFromFingerprint } from "../../v2/transport/relayAdmission.js";
import { isRemoteOf, membersOf, routeForConnection, routeIsCurrent } from "../journal/routes.js";
import type { MeshState } from "../mesh.js";
import { MESH } from "../protocol.js";
import type { GroupMeshRoute } from "../records.js";
import { discardUnusedAdmission } from "./commitMerge.js";
import type { HostNegotiation } from "./negotiation.js";

/** Tells a device that has just paired whether it is known here, and what it needs to take part again. */
export async function answerBootstrap(
  mesh: MeshState,
  negotiation: HostNegotiation,
  id: string,
): Promise<void> {
  const { connection, offeredId, hasAskedForBootstrap, end } = negotiation;
  if (!connection.freshPairing || offeredId !== undefined || hasAskedForBootstrap)
    throw new Error("Group upgrade requires a fresh QR scan.");
  // Set before the first await, so a second request that arrives meanwhile is refused.
  negotiation.hasAskedForBootstrap = true;
  // Membership is judged by the same state that is sent, even if the node stores a newer one
  // during the awaits below.
  const state = mesh.options.node.safe;
  const active = activeMembers(state.control);
  const isThis = (member: GroupControlMember) => isRemoteOf(connection, member);
  // An active entry wins over any other that matches. A member that is no longer active is still
  // found, but gets an empty `profiles`, and its negotiation isn't ended here.
  const member = active.find(isThis) ?? state.control.members.find(isThis);
  await discardUnusedAdmission(mesh, connection.profile.sessionId);
  if (!member) {
    const code = "group_bootstrap_unavailable";
    return connection.send({ protocol: MESH, kind: "bootstrap-unavailable", id, code });
  }
  const isActive = active.some((other) => sameRef(other, member));
  if (isActive) negotiation.offeredId = id;
  const profiles = isActive ? routesFor(mesh, member) : [];
  await connection.send({ protocol: MESH, kind: "bootstrap", id, state, profiles });
  if (isActive) end();
}

/** All routes that wait for a member, and the one to this computer. */
function routesFor(mesh: MeshState, member: GroupControlMember): GroupMeshRoute[] {
  const members = membersOf(mesh);
  const routes = mesh.journal.deliveries
    .filter(({ recipient, route }) => recipient === member.deviceId && routeIsCurrent(route, members))
    .map(({ route }) => route);
  const { deviceId: remoteDeviceId, fingerprintBase64: remoteFingerprintBase64 } = member;
  const own = routeForConnection(mesh, { remoteDeviceId, remoteFingerprintBase64 }, members);
  // A delivery may already carry the same session; then the own route isn't added twice.
  const isThere = routes.some(({ profile }) => profile.sessionId === own?.profile.sessionId);
  return own && !isThere ? [...routes, seenFrom(member, own, members)] : routes;
}

/** A route as its other end has it. */
function seenFrom(
  { deviceId, fingerprintBase64 }: GroupControlMember,
  route: GroupMeshRoute,
  members: readonly GroupControlMember[],
): GroupMeshRoute {
  // Example: a route from A to B with enrollment ids 1 (local) and 2 (remote) becomes one from B
  // to A with 2 and 1. The relay peer is derived from B's fingerprint, as B is the one who will
  // use it.
  const { profile, localEnrollmentId, remoteEnrollmentId } = route;
  const local = members.find((member) => member.deviceId === profile.localDeviceId)!;
  return {
    ...route,
    profile: {
      ...profile,
      localDeviceId: deviceId,
      remoteDeviceId: local.deviceId,
      remoteFingerprintBase64: local.fingerprintBase64,
      relayAdmission: {
        ...profile.relayAdmission,
        peer: secureRelayPeerFromFingerprint(fingerprintBase64),
      },
    },
    localEnrollmentId: remoteEnrollmentId,
    remoteEnrollmentId: localEnrollmentId,
  };
}
