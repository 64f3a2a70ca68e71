import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { haveSameRemote, routeForConnection } from "../../journal/routes.js";
import type { MeshState } from "../../mesh.js";
import { sendQuietly } from "./sendQuietly.js";

// Two groups become one over the connection on which their computers have paired. That serves as their first link,
// until the ordinary one has answered.

/** Asks for a sign of life on the ordinary link to a device that is still linked by its pairing as well. */
export function probeAdmissionHandoff(mesh: MeshState, connection: GroupPeerConnection): void {
  if (findAdmissions(mesh, connection).length > 0 && isOrdinaryLink(mesh, connection))
    sendQuietly(connection, { kind: "ping" });
}

/** An ordinary link has answered: those of the pairing are needed no longer. */
export function finishAdmissionHandoff(mesh: MeshState, connection: GroupPeerConnection): void {
  const admissions = findAdmissions(mesh, connection);
  if (admissions.length > 0 && isOrdinaryLink(mesh, connection))
    for (const admission of admissions) admission.close();
}

const findAdmissions = ({ links }: MeshState, connection: GroupPeerConnection): GroupPeerConnection[] =>
  [...links.connections]
    .filter(([other, { isAdmission }]) => isAdmission && haveSameRemote(other, connection))
    .map(([other]) => other);

const isOrdinaryLink = (mesh: MeshState, connection: GroupPeerConnection): boolean =>
  !mesh.links.connections.get(connection)?.isAdmission &&
  routeForConnection(mesh, connection)?.profile.sessionId === connection.profile.sessionId;
