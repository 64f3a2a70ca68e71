/*
 * Clears retry waits and drops calls whose sockets are not open, then lets reconciling dial anew.
 * That order matters, because reconciling dials no session that still has an entry in the peer
 * maps. Admitted connections get a ping and a deadline instead, since a socket can still say open
 * after its network is gone.
 */
import { SECURE_SOCKET_OPEN } from "../../v2/transport/clientSocket.js";
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { retryMailboxesNow } from "../deliveries/readMailboxes.js";
import type { Mesh } from "../mesh.js";
import { retryPendingNow } from "../pairing/resumePairing.js";
import { MESH, type MeshPing } from "../protocol.js";
import { dropCloudPeer } from "./cloud/dropCloudPeer.js";
import { giveUpLink } from "./giveUpLink.js";
import { dropLanPeer, type LanMesh } from "./lan/lanPeer.js";

/** A link that the change has left alone answers within this time. */
const HANDOFF_MS = 1500;

/** This computer is in another network now: what waits begins at once, and links have to show that they still live. */
export function networkChanged(mesh: LanMesh & Mesh<"pollIntroductions">): void {
  if (mesh.isClosed) return;
  const { links, calls } = mesh;
  retryMailboxesNow(mesh);
  links.lanRetryAt.clear();
  retryPendingNow(mesh);

  // Replacements go even when open; the link in use is judged on its own below.
  for (const [sessionId, peer] of [...links.lanReplacements]) {
    links.lanReplacements.delete(sessionId);
    dropLanPeer(peer);
  }
  for (const [sessionId, { socket }] of [...links.peers])
    if (socket.readyState !== SECURE_SOCKET_OPEN) dropCloudPeer(mesh, sessionId);
  for (const [sessionId, peer] of [...links.lanPeers]) {
    if (peer.socket.readyState === SECURE_SOCKET_OPEN) continue;
    links.lanPeers.delete(sessionId);
    dropLanPeer(peer);
  }
  for (const connection of [...links.connections.keys()]) checkHandoff(mesh, connection);
  calls.reconcile();
  calls.pollIntroductions();
}

function checkHandoff(mesh: LanMesh, connection: GroupPeerConnection): void {
  const admitted = mesh.links.connections.get(connection);
  if (!admitted) return;
  // Any message counts as life, not just an answer to the ping: a count of 7 that is still 7 at
  // the deadline ends the link, 8 keeps it.
  const { receivedRevision } = admitted;
  // A second change within the wait starts it afresh, so an older count can't end the link.
  clearTimeout(admitted.handoffCheck);
  admitted.handoffCheck = setTimeout(() => {
    if (admitted.receivedRevision === receivedRevision) giveUpLink(mesh, connection);
  }, HANDOFF_MS);
  const ping: MeshPing = { protocol: MESH, kind: "ping" };
  connection.send(ping).catch(() => giveUpLink(mesh, connection));
}
