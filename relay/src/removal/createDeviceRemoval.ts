import type { DeviceRemovalOperations, RelayContext } from "../context.js";
import { broadcast, getPeers, send } from "../rooms/broadcast.js";
import {
  disconnectRemoved,
  findConnections,
  permanentlyRevokeDeviceState,
  removeGroupMember,
} from "../rooms/members.js";
import { removePairingInvitesForRoom } from "../rooms/pairingInvites.js";
import type { RelayRoom } from "../rooms/room.js";
import { cloudListenerRemovalTransition } from "./cloudListenerRemoval.js";

/** Both ways in which a device leaves a room for good: by a client's request, and by its phone's own removal. */
export const createDeviceRemoval = (context: RelayContext): DeviceRemovalOperations => ({
  performDeviceRemoval: (...request) => performDeviceRemoval(context, ...request),
  async onListenerRemovalCommitted(remoteDeviceId) {
    for (const room of context.rooms.values()) dissolvePair(context, room, remoteDeviceId);
  },
});

/** The removed device hears of it before its connections close, the others before they see the new group. */
function performDeviceRemoval(
  context: RelayContext,
  room: RelayRoom,
  targetDeviceId: string,
  targetClientId: string,
  removedBy: string,
): void {
  const connections = findConnections(room, targetDeviceId);
  const { changed } = removeGroupMember(room, targetDeviceId);
  permanentlyRevokeDeviceState(room, targetDeviceId);
  for (const clientId of [targetClientId, ...connections.map(([id]) => id)])
    room.revokedDeviceIds.add(clientId);
  context.schedulePersistence();

  broadcast(room, {
    type: "device:removed",
    targetClientId,
    targetDeviceId,
    removedBy,
    disposition: "revoked",
  });
  for (const [clientId, connection] of connections) {
    if (connection.peer.deviceKind === "mobile")
      removePairingInvitesForRoom(context.pairingInvites, room.code);
    disconnectRemoved(room, clientId, connection);
  }
  // What the gateway can't forget now it forgets at the next start.
  context.secureGateway?.removePeer(targetDeviceId).catch(() => {});
  broadcast(room, { type: "peers:updated", peers: getPeers(room) });
  if (changed) broadcast(room, { type: "group:updated", group: room.group, updatedBy: removedBy });
}

/** Ends a room of this phone and one desktop; any other room stays as it is. */
function dissolvePair(context: RelayContext, room: RelayRoom, phoneId: string): void {
  const transition = cloudListenerRemovalTransition(room.group, phoneId);
  if (!transition) return;
  const { desktopDeviceId } = transition;
  permanentlyRevokeDeviceState(room, phoneId);
  permanentlyRevokeDeviceState(room, desktopDeviceId);
  room.group = transition.group;
  room.lastActiveAt = context.options.now();
  context.schedulePersistence();

  for (const [clientId, connection] of findConnections(room, desktopDeviceId)) {
    send(connection.socket, {
      type: "device:removed",
      targetClientId: clientId,
      targetDeviceId: desktopDeviceId,
      removedBy: phoneId,
      disposition: "revoked",
    });
    disconnectRemoved(room, clientId, connection);
  }
}
