/*
 * Keeps the session's picture of the pairing group, its peers and the names of devices in step.
 * Groups and peers that arrive are shown through the context and folded into the device records,
 * while a local rename goes the other way, into the records first and then to the relay. The
 * records live in context.devices and are replaced as a whole by one function, which also stores
 * them. A pin board window shows groups and peers too, but writes neither records nor group to
 * storage.
 */
import { deepEqual, type PairingGroupState, type RoomPeer } from "@vantorel/protocol";
import { upsertPairingGroupMember, writePairingGroup } from "../../storage/pairingGroupStore.js";
import { pairingGroupKey } from "../../storage/storageKeys.js";
import { type DeviceRecords, noteGroup, notePeers, writeDeviceRecords } from "../devices/deviceRecords.js";
import {
  groupDeviceNameToAdopt,
  normalizeDeviceNameOverride,
  setDeviceNameOverride,
} from "../devices/deviceRenames.js";
import { type KnownDevice, knownDeviceKey, renamePairedDevice } from "../devices/knownDevices.js";
import { listConnectedDevices } from "../devices/listConnectedDevices.js";
import { enterGroup } from "../document/renamedNotes.js";
import { type SessionContext, send } from "./context.js";
import type { ConnectedDevice, SyncSessionOptions, SyncSessionState } from "./desktopSyncSession.js";

/**
 * Stands in when the window gives no name, or one that normalizes to null.
 */
export const DEFAULT_DEVICE_NAME = "Windows PC";

/** The name that the window gives this computer. */
export const getDeviceName = ({ deviceName }: SyncSessionOptions): string =>
  normalizeDeviceNameOverride(deviceName) ?? DEFAULT_DEVICE_NAME;

/** Takes the next state of what is kept about devices. */
export function changeDevices(context: SessionContext, next: DeviceRecords): void {
  const { environment, window, devices } = context;
  if (window.isBoard) return;
  // Replaced before anything is shown, because the list of devices is built from context.devices.
  // The former records, taken out above, go to the writer beside the new ones.
  context.devices = next;
  writeDeviceRecords(environment.storage, window.code, next, devices);
  context.show({ pendingDeviceRemovalIds: next.removals });
}

/**
 * The list itself doesn't read pendingDeviceRemovalIds. It counts because changeDevices shows it
 * with each new set of records, so a mere change of names or known devices also leads to a new
 * list.
 */
const SOURCES = ["group", "peers", "status", "pendingDeviceRemovalIds"] as const;

/** The change with the list of devices that follows from it. */
export function withConnectedDevices(
  { view, window, devices, isNew }: SessionContext,
  change: Partial<SyncSessionState>,
): Partial<SyncSessionState> {
  if (!SOURCES.some((source) => source in change)) return change;
  const { group, peers, status, connectedDevices: shown } = { ...view, ...change };
  const connectedDevices = listConnectedDevices({
    group,
    peers,
    ownDeviceId: window.deviceId,
    isConnected: status === "connected",
    names: devices.names,
    // Until the relay has told who belongs to the group.
    known: isNew ? devices.known.filter((device) => !devices.revoked.includes(knownDeviceKey(device))) : [],
  });
  // An equal list keeps its old identity, so whoever compares by reference sees no change.
  return { ...change, connectedDevices: deepEqual(connectedDevices, shown) ? shown : connectedDevices };
}

export function receivePeers(context: SessionContext, peers: RoomPeer[]): void {
  context.show({ peers });
  // A phone that is in use again shows that its removal isn't wanted any more.
  if (peers.some(({ deviceKind, appActive }) => deviceKind === "mobile" && appActive))
    context.show({ deviceRemovalError: null });
  changeDevices(context, notePeers(context.devices, peers, context.window.deviceId));
}

/** The room's group; this device is always in the main window's copy of it. */
export function receiveGroup(context: SessionContext, group: PairingGroupState): void {
  const { window, pairing, options } = context;
  // After leaveGroup has set isRemoved, adding this device again would undo its removal, so the
  // group is stored as it came.
  if (window.isBoard || pairing.isRemoved) {
    storeGroup(context, group);
    return;
  }
  const adopted = withThisDevice(context, group);
  storeGroup(context, adopted);
  const name = groupDeviceNameToAdopt(adopted, window.deviceId, pairing.deviceName, context.devices.names);
  if (name !== null) {
    pairing.deviceName = name;
    // The window has to take this name over: followDeviceName compares the option with
    // pairing.deviceName and would otherwise rename the device back.
    options.onCanonicalDeviceName?.(name);
  }
  changeDevices(context, noteGroup(context.devices, adopted, window.deviceId));
}

const withThisDevice = (
  { window, pairing, environment }: SessionContext,
  group: PairingGroupState,
): PairingGroupState =>
  upsertPairingGroupMember(group, window.deviceId, pairing.deviceName, "desktop", environment.clock.now());

export function storeGroup(context: SessionContext, group: PairingGroupState): void {
  const { window, environment } = context;
  context.documents = enterGroup(context.documents, group.groupId);
  context.show({ group });
  if (!window.isBoard) writePairingGroup(environment.storage, pairingGroupKey(window.code), group);
}

/** The window may call this computer otherwise now. */
export function followDeviceName(context: SessionContext): void {
  const { window, pairing, options } = context;
  const name = getDeviceName(options);
  if (window.isBoard || name === pairing.deviceName) return;
  // Set before withThisDevice, which reads the name from the pairing.
  pairing.deviceName = name;
  const { group } = context.view;
  const named = withThisDevice(context, group);
  if (named !== group) storeGroup(context, named);
  nameDevice(context, window.deviceId, name);
}

/** Shown at once; the group gets the name as soon as there is a way. */
export function renameDevice(
  context: SessionContext,
  device: KnownDevice | ConnectedDevice,
  newName: string,
): void {
  const name = normalizeDeviceNameOverride(newName);
  if (name === null) return;
  const { clientId, deviceId, deviceKind, deviceName } = device;
  // Picks four fields, so that nothing else a ConnectedDevice carries gets into the known devices.
  const seen = { clientId, deviceId, deviceKind, deviceName };
  nameDevice(context, knownDeviceKey(device), name, renamePairedDevice(context.devices.known, seen, name));
}

function nameDevice(
  context: SessionContext,
  deviceId: string,
  deviceName: string,
  known: readonly KnownDevice[] = context.devices.known,
): void {
  const names = setDeviceNameOverride(context.devices.names, deviceId, deviceName);
  // The name is kept before it is sent, so it outlasts a missing connection and sendDeviceNames
  // can send it later.
  changeDevices(context, { ...context.devices, names, known });
  send(context, { type: "device:rename", targetDeviceId: deviceId, deviceName });
}

/** Names that were given without a connection. */
export function sendDeviceNames(context: SessionContext): void {
  // Nothing notes which names have gone out, so each call sends them all.
  for (const [targetDeviceId, deviceName] of context.devices.names)
    send(context, { type: "device:rename", targetDeviceId, deviceName });
}
