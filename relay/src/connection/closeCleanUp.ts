import { giveUpGroupJoin } from "../messages/groupJoin.js";
import type { ApplicationConnection } from "../model/connection.js";
import type { RelayState } from "../relayState.js";
import { broadcast, getPeers } from "../rooms/broadcast.js";
import { findOwnConnection } from "../rooms/members.js";
import { removePairingInvitesForOwner } from "../rooms/pairingInvites.js";
import { schedulePersistence } from "../state/persistence.js";

/** Ends what a closed connection had under way and takes it out of its room. */
export async function cleanUpClosedConnection(
  relay: RelayState,
  connection: ApplicationConnection,
): Promise<void> {
  const { socket } = connection;
  clearTimeout(connection.helloTimer);
  giveUpGroupJoin(relay, connection);

  await relay.roomMutationBarriers.get(connection.room?.code ?? "");
  // Files may take their time; the others learn of the departure now.
  relay.assets.connectionClosed(connection).catch(() => {});

  const { room, clientId } = connection;
  const client = findOwnConnection(room, clientId, socket);
  if (!room || !clientId || !client) return;
  // A phone comes and goes; the codes belong to the window that shows them.
  if (client.peer.deviceKind === "desktop" && client.clientRole === "primary")
    removePairingInvitesForOwner(relay.pairingInvites, clientId);
  room.clients.delete(clientId);
  room.lastActiveAt = relay.options.now();
  // A window that dies in the middle of a word never says that it has stopped.
  if (client.peer.isEditing) room.sharing?.bridge.publishPresence({ isEditing: false });
  broadcast(room, { type: "peers:updated", peers: getPeers(room) });
  schedulePersistence(relay);
}
