import { groupSyncMember } from "../../../group/syncState.js";
import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { type Mesh, type MeshState, readClock } from "../../mesh.js";
import type { GroupTransportSummary } from "../../options.js";
import type { AdmittedConnection } from "../linksState.js";
import { exchangeEndpointKey } from "./endpointKeys.js";
import { probeAdmissionHandoff } from "./handoff.js";
import { requestPendingMergeState } from "./pendingMergeState.js";
import { type ReceivingMesh, receiveLinkMessage } from "./receiveLinkMessage.js";

/** What links need of the other folders. */
export type LinkMesh = ReceivingMesh & Mesh<"sendLanEndpoints" | "pollIntroductions">;

/** How many links of each kind are in use. */
export function countTransports({ links }: MeshState): GroupTransportSummary {
  const lan = [...links.connections.values()].filter(({ transport }) => transport === "lan").length;
  return { lan, cloud: links.connections.size - lan };
}

/**
 * Takes an open link to a member into use. The result takes it out of use again, without closing it, and runs by itself
 * when the link ends. Throws when the other end is no member; closes the link when the mesh is closed.
 */
export function admit(
  mesh: LinkMesh,
  connection: GroupPeerConnection,
  transport: AdmittedConnection["transport"] = "cloud",
  isAdmission = false,
): () => void {
  const { links, options, calls } = mesh;
  const known = links.connections.get(connection);
  if (known) return known.stop;
  if (mesh.isClosed || !connection.isOpen) {
    connection.close();
    return () => {};
  }
  groupSyncMember(options.node.shared, connection.remoteDeviceId, connection.remoteFingerprintBase64);

  const endings: (() => void)[] = [];
  const stop = () => {
    if (links.connections.get(connection) !== admitted) return;
    links.connections.delete(connection);
    clearTimeout(admitted.handoffCheck);
    clearTimeout(admitted.answerCheck);
    for (const end of endings) end();
    report(mesh, connection, false);
    const isLinked = [...links.connections.keys()].some(
      ({ remoteDeviceId }) => remoteDeviceId === connection.remoteDeviceId,
    );
    // Who is linked is sent everything; for the others there are mailboxes.
    if (!mesh.isClosed && !isLinked) calls.pollIntroductions();
  };
  const admitted: AdmittedConnection = {
    transport,
    stop,
    isAdmission,
    lastReceived: readClock(mesh),
    receivedRevision: 0,
    routeAnnouncement: { deliveries: "", deliveredAt: 0, receipts: "", acknowledgedAt: 0 },
    endpointKeyAcks: new Set(),
  };
  links.connections.set(connection, admitted);
  endings.push(options.node.attach(connection));
  report(mesh, connection, true);
  endings.push(
    connection.onMessage((value) => receiveLinkMessage(mesh, connection, value)),
    connection.onClose(stop),
  );
  if (!connection.isOpen) {
    stop();
    return stop;
  }
  void exchangeEndpointKey(mesh, connection);
  calls.sendLanEndpoints(connection);
  requestPendingMergeState(mesh, connection);
  calls.flushDeliveries(connection);
  probeAdmissionHandoff(mesh, connection);
  return stop;
}

/** Whoever listens can't keep a link from its use, or in it. */
function report(mesh: MeshState, connection: GroupPeerConnection, isOnline: boolean): void {
  const { onConnection, onTransportChange, onError } = mesh.options;
  try {
    onConnection?.(connection, isOnline);
  } catch (error) {
    onError(error as Error);
  }
  try {
    onTransportChange?.(countTransports(mesh));
  } catch {
    // It is shown and no more.
  }
}
