import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { membersOf, routeIsCurrent } from "../journal/routes.js";
import { type MeshState, readClock } from "../mesh.js";
import { MAX_ANNOUNCED_DELIVERIES, MESH, type MeshRouteAcks, type MeshRoutes } from "../protocol.js";
import type { GroupMeshDelivery } from "../records.js";

/** What hasn't changed is said again after this time, in case it was lost. */
const REPEAT_MS = 10_000;

/** Announces on every link what its other end may not know yet. */
export function announceRoutes(mesh: MeshState): void {
  for (const connection of mesh.links.connections.keys()) flushDeliveries(mesh, connection);
}

/** Announces the routes that wait for their members, whoever these are, and which ones have arrived here. */
export function flushDeliveries(mesh: MeshState, connection: GroupPeerConnection): void {
  const announcement = mesh.links.connections.get(connection)?.routeAnnouncement;
  if (!announcement) return;
  const members = membersOf(mesh);
  const deliveries = mesh.journal.deliveries.filter(({ route }) => routeIsCurrent(route, members));
  const text = JSON.stringify(deliveries);
  const now = readClock(mesh);
  const isDue = text !== announcement.deliveries || now - announcement.deliveredAt >= REPEAT_MS;
  if (deliveries.length > 0 && isDue) {
    announcement.deliveries = text;
    announcement.deliveredAt = now;
    sendRoutes(connection, deliveries).catch(() => {
      if (announcement.deliveries === text) announcement.deliveredAt = 0;
    });
  }
  sendRouteAcknowledgements(mesh, connection);
}

/**
 * Hands the routes of a merge to the other members on the links by which they are about to hear of the newcomers: should
 * this computer be switched off then, they find each other without it.
 */
export function announceMerge(mesh: MeshState, deliveries: readonly GroupMeshDelivery[]): void {
  for (const connection of mesh.links.connections.keys()) sendRoutes(connection, deliveries).catch(() => {});
}

async function sendRoutes(
  connection: GroupPeerConnection,
  deliveries: readonly GroupMeshDelivery[],
): Promise<void> {
  const messages: MeshRoutes[] = [];
  for (let start = 0; start < deliveries.length; start += MAX_ANNOUNCED_DELIVERIES)
    messages.push({
      protocol: MESH,
      kind: "routes",
      deliveries: deliveries.slice(start, start + MAX_ANNOUNCED_DELIVERIES),
    });
  await Promise.all(messages.map((message) => connection.send(message)));
}

/** Says which routes have arrived here, so that nobody carries them any longer; at once when that was asked for. */
export function sendRouteAcknowledgements(
  mesh: MeshState,
  connection: GroupPeerConnection,
  isRequested = false,
): void {
  const announcement = mesh.links.connections.get(connection)?.routeAnnouncement;
  const ids = mesh.journal.receivedDeliveryIds;
  if (!announcement || ids.length === 0) return;
  const text = JSON.stringify(ids);
  const now = readClock(mesh);
  const isDue = text !== announcement.receipts || now - announcement.acknowledgedAt >= REPEAT_MS;
  if (!isRequested && !isDue) return;
  announcement.receipts = text;
  announcement.acknowledgedAt = now;
  const message: MeshRouteAcks = { protocol: MESH, kind: "route-acks", ids };
  connection.send(message).catch(() => {
    if (announcement.receipts === text) announcement.acknowledgedAt = 0;
  });
}
