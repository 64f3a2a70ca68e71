import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { GROUP_LAN_REASONS, recordLan } from "../../diagnostics/lanStages.js";
import type { MeshState } from "../../mesh.js";
import { MESH, type MeshLanReady, type MeshLanReadyAck } from "../../protocol.js";
import type { GroupMeshLanPeer } from "../linksState.js";

/** Says that this end is ready, or has heard it of the other one. A link that can't carry that is closed. */
export function sendLanReadiness(
  mesh: MeshState,
  { route, trace }: GroupMeshLanPeer,
  connection: GroupPeerConnection,
  kind: (MeshLanReady | MeshLanReadyAck)["kind"],
  id: string,
): void {
  const message: MeshLanReady | MeshLanReadyAck = {
    protocol: MESH,
    kind,
    id,
    sessionId: route.profile.sessionId,
    enrollmentId: route.localEnrollmentId,
    recipientEnrollmentId: route.remoteEnrollmentId,
  };
  connection.send(message).then(
    () => recordLan(mesh, kind === "lan-ready" ? "localReadySent" : "ackSent", { trace }),
    () => {
      recordLan(mesh, "readySendFailed", { trace, reason: GROUP_LAN_REASONS.sendFailed });
      connection.close();
    },
  );
}
