import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { forgetCloudPeer } from "./cloud/dropCloudPeer.js";
import { endLanPeer, type LanMesh } from "./lan/lanPeer.js";

/**
 * Closes a link that has gone silent, and calls its member again at once: a dead line doesn't confirm that it is
 * closed, and to wait for that takes half a minute.
 */
export function giveUpLink(mesh: LanMesh, connection: GroupPeerConnection): void {
  const { links, calls } = mesh;
  const admitted = links.connections.get(connection);
  if (!admitted) return;
  const [sessionId] = [...links.peers].find(([, { stop }]) => stop === admitted.stop) ?? [];
  const lan = [...links.lanPeers.values(), ...links.lanReplacements.values()].find(
    (peer) => peer.connection === connection,
  );
  if (sessionId !== undefined) forgetCloudPeer(mesh, sessionId);
  admitted.stop();
  connection.close();
  if (lan) endLanPeer(mesh, lan);
  else calls.reconcile();
}
