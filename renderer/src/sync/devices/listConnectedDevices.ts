import type { PairingGroupState, RoomPeer } from "@vantorel/protocol";
import type { ConnectedDevice } from "../session/desktopSyncSession.js";
import type { DeviceRenameOutbox } from "./deviceRenames.js";
import { knownDeviceKey } from "./knownDevices.js";

export interface DeviceSources {
  group: PairingGroupState;
  peers: readonly RoomPeer[];
  ownDeviceId: string;
  isConnected: boolean;
  names?: DeviceRenameOutbox;
}

/** The other members of the group. A phone is live while it shows the application; who writes there does see it. */
export function listConnectedDevices(sources: DeviceSources): ConnectedDevice[] {
  const { group, peers, ownDeviceId, isConnected, names } = sources;
  const clients = peers.filter(({ clientRole }) => clientRole !== "auxiliary");
  return group.members
    .filter(({ deviceId }) => deviceId !== ownDeviceId)
    .map(({ deviceId, deviceKind, deviceName }) => {
      const peer = clients.find((client) => knownDeviceKey(client) === deviceId);
      return {
        clientId: deviceId,
        deviceId,
        deviceKind,
        deviceName: names?.get(deviceId) ?? deviceName,
        isLive:
          isConnected && peer !== undefined && (deviceKind === "desktop" || peer.appActive || peer.isEditing),
        isEditing: peer?.isEditing ?? false,
        ...(peer?.selection && { selection: peer.selection }),
        ...(peer?.activeNoteId && { activeNoteId: peer.activeNoteId }),
      };
    });
}
