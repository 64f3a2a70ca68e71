import type { PairingGroupState, RoomPeer } from "@vantorel/protocol";
import type { ConnectedDevice } from "../session/desktopSyncSession.js";
import type { DeviceRenameOutbox } from "./deviceRenames.js";
import { type KnownDevice, knownDeviceKey } from "./knownDevices.js";

export interface DeviceSources {
  group: PairingGroupState;
  peers: readonly RoomPeer[];
  ownDeviceId: string;
  isConnected: boolean;
  names: DeviceRenameOutbox;
  /** Shown while the group has nobody else. */
  known: readonly KnownDevice[];
}

/**
 * The other members of the group. Who is connected is there, phones too: they have no message to say that they were put
 * away, and their connection ends soon after.
 */
export function listConnectedDevices(sources: DeviceSources): ConnectedDevice[] {
  const { group, peers, ownDeviceId, isConnected, names, known } = sources;
  const clients = peers.filter(({ clientRole }) => clientRole !== "auxiliary");
  const members = group.members.filter(({ deviceId }) => deviceId !== ownDeviceId);
  const devices =
    members.length > 0 ? members : known.map((device) => ({ ...device, deviceId: knownDeviceKey(device) }));
  return devices.map(({ deviceId, deviceKind, deviceName }) => {
    const peer = clients.find((client) => knownDeviceKey(client) === deviceId);
    return {
      clientId: deviceId,
      deviceId,
      deviceKind,
      deviceName: names.get(deviceId) ?? deviceName,
      isLive: isConnected && peer !== undefined,
      isEditing: peer?.isEditing ?? false,
      ...(peer?.selection && { selection: peer.selection }),
      ...(peer?.activeNoteId && { activeNoteId: peer.activeNoteId }),
    };
  });
}
