import type { DeviceKind, RoomPeer } from "@vantorel/protocol";
import { peerDeviceId } from "../../storage/pairingGroupStore.js";
import { normalizeDeviceNameOverride } from "./deviceRenames.js";

/** A device that this desktop has seen, so that it can be shown before the group is known. */
export interface KnownDevice {
  clientId: string;
  deviceId: string;
  deviceKind: DeviceKind;
  deviceName: string;
  nameOverride: boolean;
}

/** This desktop's second window: a client of its own, but no device. */
export const PIN_BOARD_DEVICE_NAME = "Windows Pin Board";

/** Every list of devices in the windows goes by it. */
export const knownDeviceKey = (device: Pick<KnownDevice, "clientId" | "deviceId">): string =>
  peerDeviceId(device);

/** The devices with what the relay says of its clients; the same list when that is nothing new. */
export function mergeKnownDevices(
  devices: readonly KnownDevice[],
  peers: readonly RoomPeer[],
  ownDeviceId: string,
): readonly KnownDevice[] {
  let merged = devices;
  for (const { clientId, deviceId, deviceKind, deviceName } of peers) {
    const key = knownDeviceKey({ clientId, deviceId });
    if (key === ownDeviceId || deviceName === PIN_BOARD_DEVICE_NAME) continue;
    merged = putDevice(merged, { clientId, deviceId: key, deviceKind, deviceName, nameOverride: false });
  }
  return merged;
}

/** The devices after the user has named one of them; the same list when the name is blank or known. */
export function renamePairedDevice(
  devices: readonly KnownDevice[],
  device: Omit<KnownDevice, "nameOverride">,
  name: string,
): readonly KnownDevice[] {
  const deviceName = normalizeDeviceNameOverride(name);
  if (deviceName === null) return devices;
  const key = knownDeviceKey(device);
  const known = devices.find((other) => knownDeviceKey(other) === key);
  const { clientId, deviceId, deviceKind } = known ?? device;
  return putDevice(devices, { clientId, deviceId, deviceKind, deviceName, nameOverride: false });
}

function putDevice(devices: readonly KnownDevice[], device: KnownDevice): readonly KnownDevice[] {
  const key = knownDeviceKey(device);
  const index = devices.findIndex((other) => knownDeviceKey(other) === key);
  if (index === -1) return [...devices, device];
  const known = devices[index]!;
  const fields = Object.keys(device) as (keyof KnownDevice)[];
  if (fields.every((field) => known[field] === device[field])) return devices;
  return devices.with(index, { ...known, ...device });
}
