import { isAbsentOr, isRecord } from "../values/primitives.js";
import type { DeviceKind, PairingGroupState } from "./types.js";

/** The local desktop included. */
export const MAX_GROUP_DEVICES = 5;
/** A relay looks up and stores each removed device that a hello names: so it takes those of the last years only. */
export const MAX_REVOKED_DEVICE_IDS_PER_HELLO = 256;
export const MAX_DEVICE_NAME_LENGTH = 40;

export const isDeviceKind = (value: unknown): value is DeviceKind =>
  value === "desktop" || value === "mobile";

/** The name without the white space around it, or null when that leaves none or more than 40 code units. */
export function normalizeDeviceName(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const name = value.trim();
  return name.length > 0 && name.length <= MAX_DEVICE_NAME_LENGTH ? name : null;
}

export const createPairingGroupState = (groupId: string): PairingGroupState => ({
  schemaVersion: 1,
  groupId,
  revision: 0,
  members: [],
});

/** Group and device ids are any text that is not empty: records stored long ago hold longer ones. */
const isGroupIdentifier = (value: unknown): value is string => typeof value === "string" && value !== "";

export function isValidPairingGroupState(value: unknown): value is PairingGroupState {
  return (
    isRecord(value) &&
    value.schemaVersion === 1 &&
    isGroupIdentifier(value.groupId) &&
    Number.isInteger(value.revision) &&
    (value.revision as number) >= 0 &&
    Array.isArray(value.members) &&
    value.members.length <= MAX_GROUP_DEVICES &&
    value.members.every(isValidMember) &&
    new Set(value.members.map((member) => member.deviceId)).size === value.members.length
  );
}

const isValidMember = (value: unknown): boolean =>
  isRecord(value) &&
  isGroupIdentifier(value.deviceId) &&
  isDeviceKind(value.deviceKind) &&
  normalizeDeviceName(value.deviceName) !== null &&
  Number.isFinite(value.pairedAt) &&
  isAbsentOr(value.groupJoinedAt, Number.isFinite);
