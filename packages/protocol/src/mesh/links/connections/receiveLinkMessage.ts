/*
 * Takes each message from a link in use through two stages. First it renews the link's signs of
 * life and settles any merge that the message shows to be done at the other end, whatever its
 * kind. Then a mesh message from a current member is dispatched by kind: answered on the same
 * connection, or passed on to the code that keeps routes, keys and notices.
 */
import { GROUP_PROTOCOL } from "../../../group/channel/messages.js";
import { recordSyncWireDiagnostic } from "../../../syncTiming.js";
import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { isRemoteOf, membersOf, routeForConnection } from "../../journal/routes.js";
import { type Mesh, readClock } from "../../mesh.js";
import { isMeshLinkMessage, type MeshControlNotice, type MeshLinkMessage } from "../../protocol.js";
import { receiveEndpointKey, receiveEndpointKeyAck } from "./endpointKeys.js";
import { finishAdmissionHandoff } from "./handoff.js";
import { finishShownMerges } from "./pendingMergeState.js";
import { sendQuietly } from "./sendQuietly.js";
import { hearAnswer } from "./silence.js";

/** What the messages on a link need of the other folders. */
export type ReceivingMesh = Mesh<
  | "receiveLanMessage"
  | "flushDeliveries"
  | "receiveRouteMessage"
  | "receiveControlNotice"
  | "flushControls"
  | "finishPending"
>;

/** How the measurements name a state that was asked for. */
const REQUESTED_STATE = { packet: 2, reason: 7, trigger: 8 };

/** Takes in whatever comes on a link in use. What isn't the mesh's counts as a sign of life. */
export function receiveLinkMessage(
  mesh: ReceivingMesh,
  connection: GroupPeerConnection,
  value: unknown,
): void {
  const admitted = mesh.links.connections.get(connection);
  // The entry is gone once the link is out of use, so a late message changes nothing. Admission
  // stores it before it subscribes, so early messages find it.
  if (!admitted) return;
  admitted.lastReceived = readClock(mesh);
  admitted.receivedRevision++;
  hearAnswer(mesh, connection);
  // Has to come before the filter below: a state travels under the group protocol, and no case of
  // the switch handles it.
  finishShownMerges(mesh, connection, value);
  // Membership is looked up anew for each message, since admission checked it only once.
  if (isMeshLinkMessage(value) && membersOf(mesh).some((member) => isRemoteOf(connection, member)))
    answer(mesh, connection, value);
}

function answer(mesh: ReceivingMesh, connection: GroupPeerConnection, message: MeshLinkMessage): void {
  const { options, calls } = mesh;
  switch (message.kind) {
    case "ping":
      sendQuietly(connection, { kind: "pong" });
      break;
    case "pong":
      // Closes the pairing's links to this device, but only if the pong came on the ordinary link.
      finishAdmissionHandoff(mesh, connection);
      break;
    case "lan-endpoints":
    case "lan-ready":
    case "lan-ready-ack":
      calls.receiveLanMessage(connection, message);
      break;
    case "routes":
    case "route-acks":
      calls.receiveRouteMessage(connection, message);
      break;
    case "endpoint-mailbox-key":
      // Not awaited, so later messages may be handled before the key is stored; it catches its own
      // failed save.
      void receiveEndpointKey(mesh, connection, message);
      break;
    case "endpoint-mailbox-key-ack":
      receiveEndpointKeyAck(mesh, connection, message);
      break;
    case "control-notice":
      void receiveNotice(mesh, connection, message);
      break;
    case "ready-probe": {
      const { requestId } = message;
      // Without the callback the application counts as active. A closed mesh says no, which spares
      // the asker its wait of 1500 ms.
      const ready = !mesh.isClosed && (options.isApplicationActive?.() ?? true);
      sendQuietly(connection, { kind: "ready-result", requestId, ready });
      break;
    }
    case "introduction-state-request": {
      recordSyncWireDiagnostic("wire.offer", () => REQUESTED_STATE);
      const state = { protocol: GROUP_PROTOCOL, kind: "state", id: options.createId() };
      // Sent directly because sendQuietly would stamp the mesh protocol on it, and
      // readOfferedState takes only the group's.
      connection.send({ ...state, state: options.node.safe }).catch(() => {});
    }
  }
}

/** A notice that isn't true, or can't be stored, gets no answer: its sender says it again. */
async function receiveNotice(
  mesh: ReceivingMesh,
  connection: GroupPeerConnection,
  { id, notice }: MeshControlNotice,
): Promise<void> {
  const route = routeForConnection(mesh, connection);
  if (!route) return;
  try {
    // The acknowledgement waits for this, so a rejected notice leaves by the catch without one.
    await mesh.calls.receiveControlNotice(notice, route);
    sendQuietly(connection, { kind: "control-notice-ack", id });
  } catch {
    // Told above.
  }
}
