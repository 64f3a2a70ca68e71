import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { deepEqual } from "../../../values/equality.js";
import { beginLan, recordLan } from "../../diagnostics/lanStages.js";
import { membersOf, routeForConnection } from "../../journal/routes.js";
import { save } from "../../journal/saveJournal.js";
import type { MeshState } from "../../mesh.js";
import { MESH, type MeshLanEndpoints } from "../../protocol.js";
import type { GroupMeshJournal, GroupMeshRoute } from "../../records.js";
import type { GroupMeshLanHint, GroupMeshLanPeer } from "../linksState.js";
import { hintIsCurrent, mayDialLan, sameHintRoute, withLanHint } from "./lanHints.js";
import { dropLanPeer, type LanMesh, openLanPeer } from "./lanPeer.js";

/** Tells the other end where this computer is reached in the local network; nowhere takes back what it knew. */
export function sendLanEndpoints(mesh: MeshState, connection: GroupPeerConnection): void {
  const route = routeForConnection(mesh, connection);
  if (!route) {
    recordLan(mesh, "hintWithoutRoute");
    return;
  }
  const message: MeshLanEndpoints = {
    protocol: MESH,
    kind: "lan-endpoints",
    sessionId: route.profile.sessionId,
    enrollmentId: route.localEnrollmentId,
    urls: mesh.options.lanUrls ?? [],
  };
  connection.send(message).then(
    () => recordLan(mesh, "hintSent"),
    () => {},
  );
}

/** Calls the other end where it says that it is, and stores that for the next start. */
export function receiveLanEndpoints(
  mesh: LanMesh,
  connection: GroupPeerConnection,
  { sessionId, enrollmentId, urls }: MeshLanEndpoints,
): void {
  const route = routeForConnection(mesh, connection);
  if (route?.profile.sessionId !== sessionId || route.remoteEnrollmentId !== enrollmentId) return;
  recordLan(mesh, "hintReceived");
  const hint = acceptLanHint(mesh, route, [...new Set(urls)]);
  const trace = beginLan(mesh, "hintSaveQueued");
  save(mesh, (journal) => withAddresses(mesh, journal, hint), trace).then(
    () => {
      recordLan(mesh, "hintSaveSettled", { trace });
      mesh.links.lanRetryAt.delete(sessionId);
      mesh.calls.reconcile();
    },
    () => {
      // It is known until the next start, and said again on the next link.
    },
  );
}

const withAddresses = (
  mesh: MeshState,
  journal: GroupMeshJournal,
  hint: GroupMeshLanHint,
): GroupMeshJournal =>
  hintIsCurrent(mesh, hint, membersOf(mesh))
    ? {
        ...journal,
        profiles: journal.profiles.map((route) =>
          sameHintRoute(route, hint.route)
            ? { ...route, profile: { ...route.profile, lanUrls: hint.urls } }
            : route,
        ),
      }
    : journal;

/** Takes an advice into force, and calls by it when it is new and this end is the one to call. */
export function acceptLanHint(
  mesh: LanMesh,
  route: GroupMeshRoute,
  urls: readonly string[],
): GroupMeshLanHint {
  const { lanHints, lanPeers, lanRetryAt } = mesh.links;
  const { sessionId } = route.profile;
  const members = membersOf(mesh);
  for (const [session, hint] of lanHints) if (!hintIsCurrent(mesh, hint, members)) lanHints.delete(session);
  const former = lanHints.get(sessionId);
  if (former && sameHintRoute(former.route, route) && deepEqual(former.urls, urls)) return former;

  const hint: GroupMeshLanHint = { route, urls: [...urls] };
  lanHints.set(sessionId, hint);
  const peer = lanPeers.get(sessionId);
  if (peer && !peer.opened && isOutdated(peer, urls, former)) {
    lanPeers.delete(sessionId);
    dropLanPeer(peer);
  }
  lanRetryAt.delete(sessionId);
  const advised = withLanHint(mesh, route);
  if (hintIsCurrent(mesh, hint, members) && mayDialLan(mesh, advised, members))
    openLanPeer(mesh, advised, { hint });
  return hint;
}

/**
 * Whether an attempt goes by what holds no longer. The first advice comes just when the other end calls: to hang up on
 * it then would cost both half a minute.
 */
const isOutdated = (
  { isAccepted, route }: GroupMeshLanPeer,
  urls: readonly string[],
  former: GroupMeshLanHint | undefined,
): boolean => former !== undefined || (!isAccepted && !deepEqual(route.profile.lanUrls, urls));
