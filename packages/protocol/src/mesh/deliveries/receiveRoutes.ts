import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { MAX_RECEIPT_IDS, validDelivery } from "../journal/isGroupMeshJournal.js";
import { withDeliveries } from "../journal/lists.js";
import { membersOf } from "../journal/routes.js";
import type { Mesh } from "../mesh.js";
import type { MeshRouteAcks, MeshRoutes } from "../protocol.js";
import type { GroupMeshDelivery } from "../records.js";
import { saveAndAccept } from "./acceptOwnDeliveries.js";
import { sendRouteAcknowledgements } from "./announceRoutes.js";

const MAX_ID_LENGTH = 128;

/** Stores deliveries: takes the routes for this computer into use, and carries the others on to their members. */
export async function introduce(
  mesh: Mesh<"reconcile">,
  deliveries: readonly GroupMeshDelivery[],
): Promise<void> {
  if (!deliveries.every(validDelivery)) throw new Error("Invalid group route introduction.");
  await saveAndAccept(mesh, (journal) => {
    const known = new Set([
      ...mesh.deliveries.observedRouteReceipts,
      ...journal.receivedDeliveryIds,
      ...journal.deliveries.map(({ id }) => id),
    ]);
    const added = deliveries.filter(({ id }) => !known.has(id));
    return added.length > 0 ? withDeliveries(journal, added, membersOf(mesh)) : journal;
  });
}

/** Takes in routes, or which of them have arrived, from an admitted link. */
export function receiveRouteMessage(
  mesh: Mesh<"reconcile">,
  connection: GroupPeerConnection,
  message: MeshRoutes | MeshRouteAcks,
): void {
  const handled =
    message.kind === "routes"
      ? introduce(mesh, message.deliveries).then(() => sendRouteAcknowledgements(mesh, connection, true))
      : forgetArrived(mesh, message.ids);
  handled.catch((error) => {
    if (!mesh.isClosed) mesh.options.onError(error);
  });
}

/** What has arrived is carried no longer, and not taken in again from a member who hasn't heard of it. */
async function forgetArrived(mesh: Mesh<"reconcile">, ids: readonly unknown[]): Promise<void> {
  const { observedRouteReceipts } = mesh.deliveries;
  const arrived = new Set<unknown>();
  for (const id of ids)
    if (typeof id === "string" && id.length <= MAX_ID_LENGTH) {
      arrived.add(id);
      observedRouteReceipts.add(id);
    }
  for (const id of observedRouteReceipts) {
    if (observedRouteReceipts.size <= MAX_RECEIPT_IDS) break;
    observedRouteReceipts.delete(id);
  }
  if (!mesh.journal.deliveries.some(({ id }) => arrived.has(id))) return;
  await saveAndAccept(mesh, (journal) => ({
    ...journal,
    deliveries: journal.deliveries.filter(({ id }) => !arrived.has(id)),
  }));
}
