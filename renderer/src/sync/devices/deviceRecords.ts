import { isRecord, type PairingGroupState, type RoomPeer } from "@vantorel/protocol";
import { peerDeviceId } from "../../storage/pairingGroupStore.js";
import {
  deviceRemovalOutboxKey,
  deviceRenameOutboxKey,
  PAIRED_DEVICES_KEY,
  REVOKED_DEVICE_IDS_KEY,
} from "../../storage/storageKeys.js";
import { readStoredList, type WindowStorage, writeStoredList } from "../../storage/windowStorage.js";
import {
  type DeviceRenameOutbox,
  pruneConfirmedDeviceRenames,
  readDeviceRenameOutbox,
  removeDeviceNameOverride,
  writeDeviceRenameOutbox,
} from "./deviceRenames.js";
import { type KnownDevice, knownDeviceKey, mergeKnownDevices } from "./knownDevices.js";

/** What the main window keeps about devices beside the group. Never changed in place. */
export interface DeviceRecords {
  /** Names that were given here and that the group doesn't have yet. */
  readonly names: DeviceRenameOutbox;
  readonly known: readonly KnownDevice[];
  /** Devices that were removed here; each connection tells the relay. */
  readonly revoked: readonly string[];
  /** Devices that wait for their removal, the next one first. */
  readonly removals: readonly string[];
}

/** The pin board has none: devices are the main window's affair. */
export const NO_DEVICE_RECORDS: DeviceRecords = { names: new Map(), known: [], revoked: [], removals: [] };

const isKnownDevice = (value: unknown): value is KnownDevice =>
  isRecord(value) &&
  [value.clientId, value.deviceId, value.deviceName].every((text) => typeof text === "string");

const isId = (value: unknown): value is string => typeof value === "string" && value !== "";

export const readDeviceRecords = (storage: WindowStorage, code: string): DeviceRecords => ({
  names: readDeviceRenameOutbox(storage, deviceRenameOutboxKey(code)),
  known: readStoredList(storage, PAIRED_DEVICES_KEY, isKnownDevice),
  revoked: [...new Set(readStoredList(storage, REVOKED_DEVICE_IDS_KEY, isId))],
  removals: [...new Set(readStoredList(storage, deviceRemovalOutboxKey(code), isId))],
});

/** Stores what has changed. What doesn't fit holds as long as the window is open. */
export function writeDeviceRecords(
  storage: WindowStorage,
  code: string,
  next: DeviceRecords,
  previous: DeviceRecords,
): void {
  const lists = [
    [PAIRED_DEVICES_KEY, next.known, previous.known],
    [REVOKED_DEVICE_IDS_KEY, next.revoked, previous.revoked],
    [deviceRemovalOutboxKey(code), next.removals, previous.removals],
  ] as const;
  for (const [key, list, before] of lists) if (list !== before) writeStoredList(storage, key, list);
  if (next.names !== previous.names)
    writeDeviceRenameOutbox(storage, deviceRenameOutboxKey(code), next.names);
}

/** The same list when all of it stays. */
const keep = <Item>(list: readonly Item[], isKept: (item: Item) => boolean): readonly Item[] =>
  list.every(isKept) ? list : list.filter(isKept);

/** The relay has told who is connected. A device that comes back counts as removed no longer. */
export function notePeers(
  records: DeviceRecords,
  peers: readonly RoomPeer[],
  ownDeviceId: string,
): DeviceRecords {
  const clients = peers.filter(({ clientRole }) => clientRole !== "auxiliary");
  const connected = new Set(clients.map(peerDeviceId));
  const revoked = keep(records.revoked, (id) => id === ownDeviceId || !connected.has(id));
  return { ...records, revoked, known: mergeKnownDevices(records.known, clients, ownDeviceId) };
}

/** The relay has told who belongs to the group: what waits for anybody else is over. */
export function noteGroup(
  records: DeviceRecords,
  group: PairingGroupState,
  ownDeviceId: string,
): DeviceRecords {
  const isMember = (id: string) =>
    id !== ownDeviceId && group.members.some(({ deviceId }) => deviceId === id);
  return {
    ...records,
    names: pruneConfirmedDeviceRenames(records.names, group),
    removals: keep(records.removals, isMember),
  };
}

export const endRemovals = (records: DeviceRecords, deviceIds: readonly string[]): DeviceRecords => ({
  ...records,
  removals: keep(records.removals, (id) => !deviceIds.includes(id)),
});

/** These devices have left the group for good. */
export const noteRemoved = (records: DeviceRecords, deviceIds: readonly string[]): DeviceRecords => ({
  ...endRemovals(records, deviceIds),
  names: deviceIds.reduce(removeDeviceNameOverride, records.names),
  known: keep(records.known, (device) => !deviceIds.includes(knownDeviceKey(device))),
});

export const revokeDevices = (records: DeviceRecords, deviceIds: readonly string[]): DeviceRecords => ({
  ...records,
  revoked: deviceIds.every((id) => records.revoked.includes(id))
    ? records.revoked
    : [...new Set([...records.revoked, ...deviceIds])],
});
