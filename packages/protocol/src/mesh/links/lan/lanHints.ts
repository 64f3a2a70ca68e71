import type { GroupControlMember } from "../../../group/records.js";
import { membersOf, routeIsCurrent } from "../../journal/routes.js";
import type { MeshState } from "../../mesh.js";
import type { GroupMeshRoute } from "../../records.js";
import type { GroupMeshLanHint } from "../linksState.js";

const IDENTITY = [
  "sessionId",
  "roomCode",
  "localDeviceId",
  "remoteDeviceId",
  "remoteFingerprintBase64",
  "groupEpoch",
] as const;

/** Whether both lead from the same member to the same other one, wherever these are reached. */
export const sameHintRoute = (left: GroupMeshRoute, right: GroupMeshRoute): boolean =>
  left.localEnrollmentId === right.localEnrollmentId &&
  left.remoteEnrollmentId === right.remoteEnrollmentId &&
  IDENTITY.every((field) => left.profile[field] === right.profile[field]);

/** Whether an advice is the last one for a route that still holds. */
export const hintIsCurrent = (
  { links, journal }: MeshState,
  hint: GroupMeshLanHint,
  members: readonly GroupControlMember[],
): boolean =>
  links.lanHints.get(hint.route.profile.sessionId) === hint &&
  journal.profiles.some((route) => sameHintRoute(route, hint.route) && routeIsCurrent(route, members));

/** The route with the addresses that were advised last, which may not be stored yet. */
export function withLanHint({ links }: MeshState, route: GroupMeshRoute): GroupMeshRoute {
  const hint = links.lanHints.get(route.profile.sessionId);
  if (!hint || !sameHintRoute(hint.route, route)) return route;
  return { ...route, profile: { ...route.profile, lanUrls: hint.urls } };
}

/**
 * Whether it is this computer that calls the other one in the local network. Of two that can be called only one does,
 * so that their calls never meet.
 */
export function mayDialLan(
  mesh: MeshState,
  route: GroupMeshRoute,
  members: readonly GroupControlMember[] = membersOf(mesh),
): boolean {
  const { lanUrls, remoteDeviceId } = route.profile;
  const { lanUrls: ownUrls = [], localDeviceId } = mesh.options;
  const remote = members.find(({ deviceId }) => deviceId === remoteDeviceId);
  return (
    lanUrls.length > 0 &&
    routeIsCurrent(route, members) &&
    remote?.deviceKind === "desktop" &&
    (ownUrls.length === 0 || localDeviceId > remoteDeviceId)
  );
}
