import type { GroupControlMember, GroupSyncState } from "../../group/records.js";
import { deepEqual } from "../../values/equality.js";
import { isRemoteOf, membersOf, routeIsCurrent } from "../journal/routes.js";
import { type Mesh, type MeshState, readClock } from "../mesh.js";
import type { GroupMeshRoute } from "../records.js";
import { type CloudMesh, dialCloud } from "./cloud/dialCloud.js";
import { forgetCloudPeer, hangUpCloudPeer } from "./cloud/dropCloudPeer.js";
import { findIntroducedRoutes } from "./cloud/introducedRoutes.js";
import { requestPendingMergeState } from "./connections/pendingMergeState.js";
import { hintIsCurrent, mayDialLan, sameHintRoute, withLanHint } from "./lan/lanHints.js";
import { dropLanPeer, openLanPeer } from "./lan/lanPeer.js";
import { retireCloudForLan } from "./lan/retireCloud.js";

/** What keeping the links in line with the group needs of the other folders. */
export type ReconcilingMesh = CloudMesh & Mesh<"reconcile" | "ensureCompleteMesh" | "resumePending">;

/** Enough for whoever has been removed to hear of it on the link that ends. */
const DEPARTURE_MS = 1000;

/** Begins to link this computer with everybody it knows a way to, and ends the links to those who left the group. */
export function reconcile(mesh: ReconcilingMesh): void {
  if (mesh.isClosed) return;
  const { links, journal, calls, options } = mesh;
  links.reconciled = { others: withoutDocument(options.node.shared), journal };
  const members = membersOf(mesh);
  for (const [sessionId, hint] of links.lanHints)
    if (!hintIsCurrent(mesh, hint, members)) links.lanHints.delete(sessionId);
  calls.ensureCompleteMesh();
  calls.flushControls();
  calls.resumePending();

  const current = journal.profiles.filter((route) => routeIsCurrent(route, members));
  const introduced = findIntroducedRoutes(mesh).map(({ route }) => route);
  const bySession = new Map([...introduced, ...current].map((route) => [route.profile.sessionId, route]));
  endLanLinks(mesh, current);
  for (const sessionId of links.peers.keys())
    if (!bySession.has(sessionId)) {
      const peer = forgetCloudPeer(mesh, sessionId);
      if (peer) depart(mesh, peer, () => hangUpCloudPeer(peer));
    }
  for (const route of bySession.values()) beginLink(mesh, withLanHint(mesh, route), members);
  for (const connection of links.connections.keys()) {
    requestPendingMergeState(mesh, connection);
    if (!members.some((member) => isRemoteOf(connection, member)))
      depart(mesh, connection, () => connection.close());
  }
}

/** The node's state has changed. Typing changes only the document, and costs no more than a comparison. */
export function reconcileNodeChange(mesh: ReconcilingMesh): void {
  const { links, journal, options } = mesh;
  const { reconciled } = links;
  const isKnown =
    reconciled?.journal === journal && deepEqual(reconciled.others, withoutDocument(options.node.shared));
  if (!isKnown) reconcile(mesh);
}

const withoutDocument = ({ document: _, ...others }: GroupSyncState) => others;

function endLanLinks(mesh: MeshState, current: readonly GroupMeshRoute[]): void {
  const { lanPeers, lanReplacements, lanRetryAt } = mesh.links;
  for (const [sessionId, peer] of lanPeers) {
    if (current.some(({ profile }) => profile.sessionId === sessionId)) continue;
    lanPeers.delete(sessionId);
    lanRetryAt.delete(sessionId);
    depart(mesh, peer, () => dropLanPeer(peer));
  }
  for (const [sessionId, peer] of lanReplacements) {
    if (current.some((route) => sameHintRoute(route, peer.route))) continue;
    lanReplacements.delete(sessionId);
    dropLanPeer(peer);
  }
}

/** In the local network and over the cloud relay at once: what comes first is used. */
function beginLink(
  mesh: ReconcilingMesh,
  route: GroupMeshRoute,
  members: readonly GroupControlMember[],
): void {
  const { lanPeers, lanHints, lanRetryAt, peers } = mesh.links;
  const { sessionId } = route.profile;
  const lan = lanPeers.get(sessionId);
  if (lan?.opened) {
    retireCloudForLan(mesh, route, members);
    return;
  }
  if (!lan && mayDialLan(mesh, route, members) && (lanRetryAt.get(sessionId) ?? 0) <= readClock(mesh))
    openLanPeer(mesh, route, { hint: lanHints.get(sessionId) });
  if (!peers.has(sessionId)) dialCloud(mesh, route);
}

function depart({ links }: MeshState, link: object, end: () => void): void {
  const { departures } = links;
  if (departures.has(link)) return;
  const timer = setTimeout(() => {
    departures.delete(link);
    end();
  }, DEPARTURE_MS);
  departures.set(link, { timer, end });
}
