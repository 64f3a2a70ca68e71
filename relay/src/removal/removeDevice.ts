import { messageOf } from "../model/describeFailure.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast, getPeers, send } from "../rooms/broadcast.js";
import {
  disconnectRemoved,
  findConnections,
  permanentlyRevokeDeviceState,
  removeGroupMember,
  revoke,
} from "../rooms/members.js";
import { endPairingInvite } from "../rooms/pairingInvites.js";
import { schedulePersistence } from "../state/persistence.js";
import {
  type CloudListenerRemovalTransition,
  cloudListenerRemovalTransition,
} from "./cloudListenerRemoval.js";

interface Removal {
  readonly targetDeviceId: string;
  readonly targetClientId: string;
  readonly removedBy: string;
}

/** Removes a member or connected device for good. The others hear of that before they see the new group. */
export function performDeviceRemoval(
  relay: RelayState,
  room: RelayRoom,
  targetDeviceId: string,
  targetClientId: string,
  removedBy: string,
): void {
  const { changed } = removeGroupMember(room, targetDeviceId);
  dismissDevice(relay, room, { targetDeviceId, targetClientId, removedBy });
  broadcast(room, { type: "peers:updated", peers: getPeers(room) });
  if (changed) broadcast(room, { type: "group:updated", group: room.group, updatedBy: removedBy });
}

/** Keeps a device out that is no member any more. It hears of that before its connections close. */
export function dismissDevice(relay: RelayState, room: RelayRoom, removal: Removal): void {
  const { targetDeviceId } = removal;
  const connections = findConnections(room, targetDeviceId);
  permanentlyRevokeDeviceState(room, targetDeviceId);
  revoke(room, removal.targetClientId, ...connections.map(([id]) => id));
  schedulePersistence(relay);
  tellRemoval(room, removal);
  for (const [clientId, connection] of connections) disconnectRemoved(room, clientId, connection);
  closeDoor(relay, room, targetDeviceId);
}

export const tellRemoval = (room: RelayRoom, removal: Removal): void =>
  broadcast(room, { type: "device:removed", ...removal, disposition: "revoked" });

/**
 * Ends what a removed device could come back by: its pairing, and every invitation of the room, which it may know or have
 * asked for itself.
 */
function closeDoor(relay: RelayState, room: RelayRoom, deviceId: string): void {
  for (const [inviteCode, { roomCode }] of relay.pairingInvites)
    if (roomCode === room.code) endPairingInvite(relay, inviteCode);
  // What the gateway can't forget now it forgets at the next start.
  relay.secureGateway?.revokePeer(deviceId, room.code).catch(() => {});
}

/**
 * A phone has ended its pairing from its side: dissolves every room of exactly that phone and one desktop. A desktop that
 * has a group keeps it, with its notes, and goes on there without the phone.
 */
export function onListenerRemovalCommitted(relay: RelayState, remoteDeviceId: string): void {
  const endPairing = relay.options.groupSync && relay.group.service ? removeFromGroup : dissolvePair;
  for (const room of relay.rooms.values()) {
    const transition = cloudListenerRemovalTransition(room.group, remoteDeviceId);
    if (transition) endPairing(relay, room, transition);
  }
}

function dissolvePair(
  relay: RelayState,
  room: RelayRoom,
  { group, remoteMobileDeviceId: phoneId, desktopDeviceId }: CloudListenerRemovalTransition,
): void {
  permanentlyRevokeDeviceState(room, phoneId);
  permanentlyRevokeDeviceState(room, desktopDeviceId);
  room.group = group;
  closeDoor(relay, room, phoneId);
  room.lastActiveAt = relay.options.now();
  schedulePersistence(relay);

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

/** A group that is closed now learns of it when it is opened. */
function removeFromGroup(
  relay: RelayState,
  room: RelayRoom,
  { remoteMobileDeviceId: phoneId }: CloudListenerRemovalTransition,
): void {
  if (!room.sharing) performDeviceRemoval(relay, room, phoneId, phoneId, phoneId);
  else
    room.sharing.bridge.node
      .remove(phoneId)
      .catch((error) => console.warn("Vantorel group synchronization:", messageOf(error)));
}
