import {
  type DeviceKind,
  isValidPairingGroupState,
  MAX_GROUP_DEVICES,
  type PairingGroupState,
  type RoomPeer,
} from "@vantorel/protocol";
import { parseJson, readStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";

/** The stored group, or the fallback where there is none that can be read. */
export function readPairingGroup(
  storage: WindowStorage,
  key: string,
  fallback: PairingGroupState,
): PairingGroupState {
  const group = parseJson(readStorageKey(storage, key));
  return isValidPairingGroupState(group) ? group : fallback;
}

export const writePairingGroup = (storage: WindowStorage, key: string, group: PairingGroupState): boolean =>
  writeStorageKey(storage, key, JSON.stringify(group));

/** The group of a device that has no other yet. */
export const createLocalPairingGroup = (
  deviceId: string,
  deviceName: string,
  deviceKind: DeviceKind = "desktop",
  now: number = Date.now(),
): PairingGroupState => ({
  schemaVersion: 1,
  groupId: `local-${deviceId}`,
  revision: 0,
  members: [{ deviceId, deviceKind, deviceName, pairedAt: now }],
});

/** The group with the device in it, unless it is full. A known device keeps its name and gets the kind. */
export function upsertPairingGroupMember(
  group: PairingGroupState,
  deviceId: string,
  deviceName: string,
  deviceKind: DeviceKind = "desktop",
  now: number = Date.now(),
): PairingGroupState {
  const known = group.members.find((member) => member.deviceId === deviceId);
  if (known?.deviceKind === deviceKind || (!known && isPairingGroupFull(group))) return group;
  const members = known
    ? group.members.map((member) => (member === known ? { ...member, deviceKind } : member))
    : [...group.members, { deviceId, deviceKind, deviceName, pairedAt: now }];
  return { ...group, members };
}

export function removePairingGroupMember(group: PairingGroupState, deviceId: string): PairingGroupState {
  const members = group.members.filter((member) => member.deviceId !== deviceId);
  return members.length === group.members.length ? group : { ...group, members };
}

/** The group with this device alone, and who left it. */
export function keepOnlyLocalMember(
  group: PairingGroupState,
  deviceId: string,
): { group: PairingGroupState; removedDeviceIds: string[] } {
  const isLocal = (member: { deviceId: string }) => member.deviceId === deviceId;
  return {
    group: { ...group, members: group.members.filter(isLocal) },
    removedDeviceIds: group.members.filter((member) => !isLocal(member)).map((member) => member.deviceId),
  };
}

/** The id of a client's device; a client that names none is a device by itself. */
export const peerDeviceId = ({ deviceId, clientId }: Pick<RoomPeer, "clientId" | "deviceId">): string =>
  deviceId.trim() || clientId;

export const isPairingGroupFull = ({ members }: PairingGroupState): boolean =>
  members.length >= MAX_GROUP_DEVICES;

export const pairingGroupAddDecision = (group: PairingGroupState): "allow" | "device-limit" =>
  isPairingGroupFull(group) ? "device-limit" : "allow";
