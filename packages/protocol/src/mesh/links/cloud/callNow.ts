import type { GroupControlMemberRef } from "../../../group/records.js";
import type { SecureReconnectProfile } from "../../../v2/transport/reconnectProfile.js";
import { haveSameRemote, isLinked, isRemoteOf, membersOf, routeIsCurrent } from "../../journal/routes.js";
import { mailboxWatchKey } from "../../mailbox/groupMailboxWatch.js";
import { type MeshState, readClock } from "../../mesh.js";
import { dropCloudPeer } from "./dropCloudPeer.js";

/** A relay that keeps telling of somebody who can't be reached causes no more than one call in this time. */
const WAKE_INTERVAL_MS = 30_000;

/** Calls a member now when the next call to it waits for its time. */
export function redialMember(mesh: MeshState, member: GroupControlMemberRef): void {
  for (const { profile } of mesh.journal.profiles)
    if (isRemoteOf(profile, member)) callNow(mesh, profile.sessionId);
}

/** The other end of a route is at the cloud relay: calls it now when the next call waits for its time. */
export function wakeWaitingCloudPeer(mesh: MeshState, profile: SecureReconnectProfile): void {
  const { journal, links } = mesh;
  const { sessionId } = profile;
  const members = membersOf(mesh);
  const isKnown = journal.profiles.some(
    (route) =>
      route.profile.sessionId === sessionId &&
      mailboxWatchKey(route.profile) === mailboxWatchKey(profile) &&
      haveSameRemote(route.profile, profile) &&
      routeIsCurrent(route, members),
  );
  if (!isKnown || isLinked(mesh, profile) || !links.peers.get(sessionId)?.retry) return;
  const now = readClock(mesh);
  for (const [session, hintedAt] of links.cloudPeerHintAt)
    if (now - hintedAt >= WAKE_INTERVAL_MS) links.cloudPeerHintAt.delete(session);
  if (links.cloudPeerHintAt.has(sessionId)) return;
  links.cloudPeerHintAt.set(sessionId, now);
  callNow(mesh, sessionId);
}

function callNow(mesh: MeshState, sessionId: string): void {
  const peer = mesh.links.peers.get(sessionId);
  if (mesh.isClosed || !peer?.retry) return;
  dropCloudPeer(mesh, sessionId);
  peer.retryNow();
}
