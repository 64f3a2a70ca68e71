import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { recordLan } from "../../diagnostics/lanStages.js";
import { membersOf, routeForConnection, routeIsCurrent } from "../../journal/routes.js";
import type { MeshState } from "../../mesh.js";
import type { MeshLanEndpoints, MeshLanReady, MeshLanReadyAck } from "../../protocol.js";
import type { GroupMeshRoute } from "../../records.js";
import type { GroupMeshLanPeer } from "../linksState.js";
import { receiveLanEndpoints } from "./lanAdvice.js";
import { sameHintRoute } from "./lanHints.js";
import { dropLanPeer, type LanMesh } from "./lanPeer.js";
import { retireCloudForLan } from "./retireCloud.js";
import { sendLanReadiness } from "./sendLanReadiness.js";

/** Takes in what an admitted link says about the local network. */
export function receiveLanMessage(
  mesh: LanMesh,
  connection: GroupPeerConnection,
  message: MeshLanEndpoints | MeshLanReady | MeshLanReadyAck,
): void {
  if (message.kind === "lan-endpoints") receiveLanEndpoints(mesh, connection, message);
  else receiveReadiness(mesh, connection, message);
}

/**
 * Each end says on a new link that it is ready, and gives up the cloud once the other one has acknowledged that: then
 * the link has carried messages both ways.
 */
function receiveReadiness(
  mesh: MeshState,
  connection: GroupPeerConnection,
  { kind, id, sessionId, enrollmentId, recipientEnrollmentId }: MeshLanReady | MeshLanReadyAck,
): void {
  const { connections, lanPeers, lanReplacements } = mesh.links;
  const route = routeForConnection(mesh, connection);
  const peer = [lanPeers, lanReplacements]
    .map((peers) => peers.get(sessionId))
    .find((candidate) => candidate?.connection === connection);
  const isMeant =
    route?.profile.sessionId === sessionId &&
    route.remoteEnrollmentId === enrollmentId &&
    route.localEnrollmentId === recipientEnrollmentId;
  if (!route || !isMeant || !peer || connections.get(connection)?.transport !== "lan") return;

  const { trace } = peer;
  if (kind === "lan-ready") {
    recordLan(mesh, "remoteReady", { trace });
    sendLanReadiness(mesh, peer, connection, "lan-ready-ack", id);
  } else if (id === peer.admissionId) {
    recordLan(mesh, "ackReceived", { trace });
    peer.remoteReady = true;
    clearTimeout(peer.timeout);
    promoteLanReplacement(mesh, route, peer);
    retireCloudForLan(mesh, route);
  }
}

/** Puts a link that has proven itself in the place of the one in use; what may not take it is closed. */
export function promoteLanReplacement(mesh: MeshState, route: GroupMeshRoute, peer: GroupMeshLanPeer): void {
  const { lanPeers, lanReplacements, lanRetryAt } = mesh.links;
  const { sessionId } = route.profile;
  if (lanReplacements.get(sessionId) !== peer) return;
  if (!peer.remoteReady || !routeIsCurrent(route, membersOf(mesh)) || !sameHintRoute(peer.route, route)) {
    peer.socket.close();
    return;
  }
  const former = lanPeers.get(sessionId);
  lanReplacements.delete(sessionId);
  lanPeers.set(sessionId, peer);
  lanRetryAt.delete(sessionId);
  if (former) dropLanPeer(former, "Secure LAN route replaced");
}
