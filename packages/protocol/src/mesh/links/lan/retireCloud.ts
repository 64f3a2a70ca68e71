import type { GroupControlMember } from "../../../group/records.js";
import { SECURE_SOCKET_OPEN } from "../../../v2/transport/clientSocket.js";
import { recordLan } from "../../diagnostics/lanStages.js";
import { haveSameRemote, isRemoteOf, membersOf, routeIsCurrent } from "../../journal/routes.js";
import type { MeshState } from "../../mesh.js";
import type { GroupMeshRoute } from "../../records.js";
import { dropCloudPeer } from "../cloud/dropCloudPeer.js";

/** Ends the links over the cloud relay to a member that has proven to be reached in the local network. */
export function retireCloudForLan(
  mesh: MeshState,
  route: GroupMeshRoute,
  members: readonly GroupControlMember[] = membersOf(mesh),
): void {
  const { links, journal, pairing } = mesh;
  const { sessionId } = route.profile;
  const lan = links.lanPeers.get(sessionId);
  // A dead line takes long to close. It is no reason to hang up on the one that works.
  const isInUse = lan?.opened && lan.remoteReady && lan.socket.readyState === SECURE_SOCKET_OPEN;
  if (!isInUse || !routeIsCurrent(route, members)) return;
  const { trace } = lan;

  if (dropCloudPeer(mesh, sessionId, 1000, "Secure LAN route selected"))
    recordLan(mesh, "cloudRetired", { trace });
  // The link on which two groups become one is needed until they are.
  if (journal.pendingMerges.some(({ remote }) => isRemoteOf(route.profile, remote))) return;
  for (const [connection, { transport, stop }] of [...links.connections]) {
    if (transport !== "cloud" || !haveSameRemote(connection, route.profile)) continue;
    stop();
    const { sessionId: ownSession } = connection.profile;
    if (ownSession !== sessionId) pairing.listener?.removePeer(ownSession);
    connection.close();
    recordLan(mesh, "cloudRetired", { trace });
  }
}
