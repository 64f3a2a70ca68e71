/*
 * Keeps the stage of pairing beyond the life of the page. usePairing starts its reducer with
 * readStoredCourse and calls storeCourse from an effect whenever one of the stored values changes.
 * Two flags lie in the window's storage, the other two in session records. forgetPairing clears
 * what belongs to a group before the page is loaded again.
 */
import { openWindowStorage } from "../../storage/keptStorage.js";
import { keepSessionRecord, readSessionRecord } from "../../storage/sessionRecord.js";
import {
  DEVICE_REMOVED_KEY,
  EDITOR_ENTERED_KEY,
  HAS_PAIRED_DEVICE_KEY,
  LOCAL_ONLY_VIEW_KEY,
  PAIRED_DEVICES_KEY,
  PAIRING_CODE_KEY,
} from "../../storage/storageKeys.js";
import { readStorageKey, removeStorageKey, writeStorageKey } from "../../storage/windowStorage.js";
import { openPairingCourse, type PairingCourse } from "./pairingCourse.js";

const isSet = (key: string): boolean => readStorageKey(openWindowStorage(), key) === "true";

function keepFlag(key: string, value: boolean): void {
  // A missing key and any text but "true" count as false. So the "false" that
  // restoreSavedConnection writes for an unpaired desktop stays as it is when the value is false.
  if (value === isSet(key)) return;
  if (value) writeStorageKey(openWindowStorage(), key, "true");
  else removeStorageKey(openWindowStorage(), key);
}

/** How far this desktop was when the window was open last. */
export const readStoredCourse = (): PairingCourse =>
  openPairingCourse({
    isEditorEntered: readSessionRecord(EDITOR_ENTERED_KEY) === "true",
    isLocalOnly: isSet(LOCAL_ONLY_VIEW_KEY),
    isRemembered: isSet(HAS_PAIRED_DEVICE_KEY),
    isRemoved: readSessionRecord(DEVICE_REMOVED_KEY) === "true",
  });

export function storeCourse({
  isLocalOnly,
  isRemembered,
  isRemoved,
  view,
}: Pick<PairingCourse, "isLocalOnly" | "isRemembered" | "isRemoved" | "view">): void {
  keepFlag(LOCAL_ONLY_VIEW_KEY, isLocalOnly);
  keepFlag(HAS_PAIRED_DEVICE_KEY, isRemembered);
  keepSessionRecord(DEVICE_REMOVED_KEY, isRemoved ? "true" : null);
  markEditorEnteredThisWindow(view === "editor");
}

const markEditorEnteredThisWindow = (isEntered: boolean): void =>
  keepSessionRecord(EDITOR_ENTERED_KEY, isEntered ? "true" : null);

/** This desktop has left its group: nothing of that counts any more. `code`: that of the group's room. */
export function forgetPairing(code: string): void {
  const storage = openWindowStorage();
  for (const key of [LOCAL_ONLY_VIEW_KEY, HAS_PAIRED_DEVICE_KEY, PAIRED_DEVICES_KEY])
    removeStorageKey(storage, key);
  // The code goes only while it is still that of the group's room; another one stored since then
  // stays.
  if (readStorageKey(storage, PAIRING_CODE_KEY) === code) removeStorageKey(storage, PAIRING_CODE_KEY);
}
