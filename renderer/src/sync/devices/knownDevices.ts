import type { DeviceKind } from "@vantorel/protocol";

/** A device that this desktop has seen, so that it can be shown before the group is known. */
export interface KnownDevice {
  clientId: string;
  deviceId: string;
  deviceKind: DeviceKind;
  deviceName: string;
  nameOverride: boolean;
}
