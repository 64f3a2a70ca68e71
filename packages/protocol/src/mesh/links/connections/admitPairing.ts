import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { admit, type LinkMesh } from "./admit.js";
import { probeAdmissionHandoff } from "./handoff.js";

/** Takes the connection into use on which two groups have just become one, until there is an ordinary link. */
export function admitPairing(mesh: LinkMesh, connection: GroupPeerConnection): void {
  try {
    admit(mesh, connection, connection.transport, true);
  } catch (error) {
    // The other computer has been removed already. The groups are one all the same.
    connection.close();
    mesh.options.onError(error as Error);
  }
  for (const other of mesh.links.connections.keys()) probeAdmissionHandoff(mesh, other);
}
