import type { PairingGroupState, RelayMessage, RoomPeer } from "@vantorel/protocol";
import {
  removePairingGroupMember,
  upsertPairingGroupMember,
  writePairingGroup,
} from "../../storage/pairingGroupStore.js";
import { pairingGroupKey } from "../../storage/storageKeys.js";
import { normalizeDeviceNameOverride } from "../devices/deviceRenames.js";
import type { SessionContext } from "./context.js";
import type { SyncSessionOptions } from "./desktopSyncSession.js";

const REMOVED = "Device disconnected. Your Pins are still saved here. Restart Vantorel to finish.";

export function receivePeers(context: SessionContext, peers: RoomPeer[]): void {
  context.show({ peers });
  // A phone that is in use again shows that its removal isn't wanted any more.
  if (peers.some(({ deviceKind, appActive }) => deviceKind === "mobile" && appActive))
    context.show({ deviceRemovalError: null });
}

/** The room's group; this device is always in the main window's copy of it. */
export function receiveGroup(context: SessionContext, group: PairingGroupState): void {
  const { window, options, environment } = context;
  const adopted = window.isBoard
    ? group
    : upsertPairingGroupMember(
        group,
        window.deviceId,
        getDeviceName(options),
        "desktop",
        environment.clock.now(),
      );
  storeGroup(context, adopted);
}

export const DEFAULT_DEVICE_NAME = "Windows PC";

/** How this computer is called in its group. */
export const getDeviceName = ({ deviceName }: SyncSessionOptions): string =>
  normalizeDeviceNameOverride(deviceName) ?? DEFAULT_DEVICE_NAME;

function storeGroup(context: SessionContext, group: PairingGroupState): void {
  const { window, environment } = context;
  context.show({ group });
  if (!window.isBoard) writePairingGroup(environment.storage, pairingGroupKey(window.code), group);
}

export function receiveRemoval(
  context: SessionContext,
  { targetDeviceId, targetClientId }: Extract<RelayMessage, { type: "device:removed" }>,
): void {
  const { window, view } = context;
  storeGroup(context, removePairingGroupMember(view.group, targetDeviceId));
  context.show({ deviceRemovalRevision: view.deviceRemovalRevision + 1 });
  if (targetDeviceId === window.deviceId || targetClientId === window.clientId) leaveRoom(context);
}

/** This desktop is no member of its room any more. Its pins stay here. */
export function leaveRoom(context: SessionContext): void {
  context.connection?.drop(true);
  context.show({ status: "error", error: REMOVED, deviceRemovalError: REMOVED });
}

/** The relay wants something first before it removes a device. */
export const failDeviceRemoval = (context: SessionContext, message: string): void =>
  context.show({ deviceRemovalError: message });
