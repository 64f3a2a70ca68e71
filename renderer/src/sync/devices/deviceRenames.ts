import { isRecord, MAX_DEVICE_NAME_LENGTH, type PairingGroupState } from "@vantorel/protocol";
import {
  parseJson,
  readStorageKey,
  removeStorageKey,
  type WindowStorage,
  writeStorageKey,
} from "../../storage/windowStorage.js";

/** Names that this desktop has given to devices and the group doesn't have yet, by device id. */
export type DeviceRenameOutbox = ReadonlyMap<string, string>;

/** A name as it may be given: without the white space around it, and cut where it is too long; null when blank. */
export const normalizeDeviceNameOverride = (value: unknown): string | null =>
  typeof value === "string" ? value.trim().slice(0, MAX_DEVICE_NAME_LENGTH).trimEnd() || null : null;

export function parseDeviceRenameOutbox(text: string | null): DeviceRenameOutbox {
  const value = parseJson(text);
  return Object.entries(isRecord(value) ? value : {}).reduce(
    (names: DeviceRenameOutbox, [deviceId, name]) => setDeviceNameOverride(names, deviceId, name),
    new Map(),
  );
}

export const readDeviceRenameOutbox = (storage: WindowStorage, key: string): DeviceRenameOutbox =>
  parseDeviceRenameOutbox(readStorageKey(storage, key));

/** Whether the names were stored. */
export function writeDeviceRenameOutbox(
  storage: WindowStorage,
  key: string,
  names: DeviceRenameOutbox,
): boolean {
  if (names.size > 0) return writeStorageKey(storage, key, JSON.stringify(Object.fromEntries(names)));
  removeStorageKey(storage, key);
  return true;
}

/** These and what else changes names returns the same map when nothing changes. */
export function setDeviceNameOverride(
  names: DeviceRenameOutbox,
  deviceId: string,
  name: unknown,
): DeviceRenameOutbox {
  const id = deviceId.trim();
  const normalized = normalizeDeviceNameOverride(name);
  if (id === "" || normalized === null || names.get(id) === normalized) return names;
  return new Map(names).set(id, normalized);
}

export function removeDeviceNameOverride(names: DeviceRenameOutbox, deviceId: string): DeviceRenameOutbox {
  if (!names.has(deviceId)) return names;
  return new Map([...names].filter(([id]) => id !== deviceId));
}

/** The names that the group still lacks. Those of devices that are gone have no use any more. */
export function pruneConfirmedDeviceRenames(
  names: DeviceRenameOutbox,
  { members }: PairingGroupState,
): DeviceRenameOutbox {
  const isOpen = ([deviceId, name]: [string, string]) =>
    members.some((member) => member.deviceId === deviceId && member.deviceName !== name);
  const open = [...names].filter(isOpen);
  return open.length === names.size ? names : new Map(open);
}

/** The name under which the group has this desktop, if it is another one and the user hasn't just changed it here. */
export function groupDeviceNameToAdopt(
  { members }: PairingGroupState,
  ownDeviceId: string,
  currentName: string,
  names: DeviceRenameOutbox,
): string | null {
  const name = members.find(({ deviceId }) => deviceId === ownDeviceId)?.deviceName;
  const given = names.get(ownDeviceId);
  const isOutdated = given !== undefined && given !== name;
  return name === undefined || isOutdated || name === currentName ? null : name;
}
