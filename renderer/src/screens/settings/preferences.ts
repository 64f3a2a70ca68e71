import { isRecord } from "@vantorel/protocol";
import { DESKTOP_PREFERENCES_KEY } from "../../storage/storageKeys.js";
import {
  parseJson,
  readStorageKey,
  type WindowStorage,
  writeStorageKey,
} from "../../storage/windowStorage.js";
import { normalizeDeviceNameOverride } from "../../sync/devices/deviceRenames.js";
import { DEFAULT_DEVICE_NAME } from "../../sync/session/devices.js";

/** What the user prefers on this desktop. It stays here. */
export interface DesktopPreferences {
  /** The name that the other devices see. */
  deviceName: string;
  /** Someone chose the name. Otherwise it follows the computer's own at every start. */
  deviceNameCustomized: boolean;
  spellCheck: boolean;
  alwaysOnTop: boolean;
  pinBoardView: "list" | "grid";
}

const SCHEMA_VERSION = 1;

/** The name as it may be given, or the fallback for one that says nothing. */
export const clampDeviceName = (value: unknown, fallback: string = DEFAULT_DEVICE_NAME): string =>
  normalizeDeviceNameOverride(value) ?? fallback;

const booleanOr = (value: unknown, fallback: boolean): boolean =>
  typeof value === "boolean" ? value : fallback;
const viewOr = (value: unknown, fallback: DesktopPreferences["pinBoardView"]) =>
  value === "grid" || value === "list" ? value : fallback;

/** The stored preferences; whatever is missing or broken in them is as on a new computer of that name. */
export function parseDesktopPreferences(
  text: string | null,
  hostName: string = DEFAULT_DEVICE_NAME,
): DesktopPreferences {
  const ownName = clampDeviceName(hostName);
  const value = parseJson(text);
  const stored = isRecord(value) && value.schemaVersion === SCHEMA_VERSION ? value : {};
  const storedName = clampDeviceName(stored.deviceName);
  // Earlier versions didn't say who chose the name.
  const deviceNameCustomized = booleanOr(stored.deviceNameCustomized, storedName !== DEFAULT_DEVICE_NAME);
  return {
    deviceName: deviceNameCustomized ? storedName : ownName,
    deviceNameCustomized,
    spellCheck: booleanOr(stored.spellCheck, true),
    alwaysOnTop: booleanOr(stored.alwaysOnTop, false),
    pinBoardView: viewOr(stored.pinBoardView, "list"),
  };
}

/** The preferences after a change. Whoever gives a name has chosen it, also when it is the same. */
export function applyDesktopPreferencesPatch(
  preferences: DesktopPreferences,
  patch: Partial<DesktopPreferences>,
): DesktopPreferences {
  const isNamed = patch.deviceName !== undefined;
  return {
    deviceName: clampDeviceName(patch.deviceName, preferences.deviceName),
    deviceNameCustomized: isNamed || booleanOr(patch.deviceNameCustomized, preferences.deviceNameCustomized),
    spellCheck: booleanOr(patch.spellCheck, preferences.spellCheck),
    alwaysOnTop: booleanOr(patch.alwaysOnTop, preferences.alwaysOnTop),
    pinBoardView: viewOr(patch.pinBoardView, preferences.pinBoardView),
  };
}

export const loadDesktopPreferences = (storage: WindowStorage, hostName?: string): DesktopPreferences =>
  parseDesktopPreferences(readStorageKey(storage, DESKTOP_PREFERENCES_KEY), hostName);

/** Whether they were stored. Otherwise they hold as long as the window is open. */
export const saveDesktopPreferences = (storage: WindowStorage, preferences: DesktopPreferences): boolean =>
  writeStorageKey(
    storage,
    DESKTOP_PREFERENCES_KEY,
    JSON.stringify({ schemaVersion: SCHEMA_VERSION, ...preferences }),
  );

/** What becomes of a name when its field is left: a blank one, and one that nobody touched, changes nothing. */
export function resolveDeviceNameCommit(
  fieldText: string,
  currentName: string,
  isEdited: boolean,
): { deviceName: string; shouldCommit: boolean } {
  const deviceName = isEdited ? clampDeviceName(fieldText, currentName) : currentName;
  return { deviceName, shouldCommit: deviceName !== currentName };
}
