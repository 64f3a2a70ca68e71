/*
 * Judges from window storage whether this desktop lives alone in a room, and updates the stored
 * marks when that changes or a move was cut off. The standalone marker counts only together with
 * the stored device id, a group of one desktop and a readable journal. The same check guards the
 * switch to a new room code after an unfinished move. All state lies in the storage; nothing is
 * kept between calls.
 */
import { isBoundedIdentifier, isRecord, isSixDigits, isValidPairingGroupState } from "@vantorel/protocol";
import { readDocumentJournal } from "../storage/journalRecord.js";
import {
  DEVICE_ID_KEY,
  documentJournalKey,
  PAIRING_CODE_KEY,
  pairingGroupKey,
  ROOM_RELOCATION_CLEANUP_KEY,
  STANDALONE_ROOM_KEY,
} from "../storage/storageKeys.js";
import { parseJson, readStorageKey, type WindowStorage, writeStorageKey } from "../storage/windowStorage.js";
import {
  clientJournalKeys,
  parseRoomRelocationCleanup,
  type RoomRelocationCleanup,
} from "./cleanupMarker.js";
import type { RoomRelocation, StandaloneRoom } from "./relocation.js";

/** Says that this desktop lives alone in a room. */
interface StandaloneRoomMarker {
  schemaVersion: 1;
  code: string;
  deviceId: string;
}

const isMarker = (value: unknown): value is StandaloneRoomMarker =>
  isRecord(value) &&
  value.schemaVersion === 1 &&
  isSixDigits(value.code) &&
  isBoundedIdentifier(value.deviceId) &&
  value.deviceId.trim() !== "";

/** Whether all that the marker promises is there, for a desktop whose room code is `code`. */
function isIntact(storage: WindowStorage, code: string | null): boolean {
  try {
    const marker = parseJson(storage.getItem(STANDALONE_ROOM_KEY));
    // A null `code` can't match, since isMarker asks for six digits.
    if (!isMarker(marker) || marker.code !== code) return false;
    const { deviceId } = marker;
    const group = parseJson(storage.getItem(pairingGroupKey(code)));
    if (storage.getItem(DEVICE_ID_KEY) !== deviceId || !isValidPairingGroupState(group)) return false;
    // An empty member list leaves `member` undefined and fails below; a desktop with a phone fails
    // too, as `others` then has length 1.
    const [member, ...others] = group.members;
    return (
      others.length === 0 &&
      member?.deviceId === deviceId &&
      member.deviceKind === "desktop" &&
      readDocumentJournal(storage, documentJournalKey(code, deviceId)) !== null
    );
  } catch {
    return false;
  }
}

export const standaloneRoom: StandaloneRoom = {
  isStandaloneRoomIntact(storage) {
    try {
      return isIntact(storage, storage.getItem(PAIRING_CODE_KEY));
    } catch {
      // The room code is read outside isIntact and its catch, so a storage that throws has to be
      // caught here too.
      return false;
    }
  },

  finishStandaloneRelocationCode(storage, deviceId, previousCode) {
    const marker = parseRoomRelocationCleanup(storage.getItem(ROOM_RELOCATION_CLEANUP_KEY));
    // Say 111111 is left for 222222: the stored code is still 111111, while the marker, group and
    // journal of 222222 are there already. After the switch, a second call finds 222222 and
    // returns false.
    const isUnfinished =
      marker?.previousCode === previousCode &&
      storage.getItem(PAIRING_CODE_KEY) === previousCode &&
      storage.getItem(DEVICE_ID_KEY) === deviceId &&
      marker.clientIds.includes(deviceId) &&
      isIntact(storage, marker.canonicalCode);
    if (!isUnfinished) return false;
    storage.setItem(PAIRING_CODE_KEY, marker.canonicalCode);
    // Read back, because true promises the caller that the new code is stored.
    if (storage.getItem(PAIRING_CODE_KEY) !== marker.canonicalCode)
      throw new Error("The saved removal could not be finished.");
    return true;
  },

  noteLeftRoom(storage, deviceId, previousCode, canonicalCode) {
    const journalKeys = clientJournalKeys(previousCode, deviceId);
    if (journalKeys.every((key) => readStorageKey(storage, key) === null)) return true;
    // An earlier marker for the same old room is replaced, but its clients and assets are carried
    // over; the Set drops a repeated deviceId.
    const earlier = parseRoomRelocationCleanup(readStorageKey(storage, ROOM_RELOCATION_CLEANUP_KEY));
    // There may be something left in a third room. The window sees to that first.
    if (earlier && earlier.previousCode !== previousCode) return false;
    // Names nothing as carried, so that all of it counts as written since.
    const marker: RoomRelocationCleanup = {
      schemaVersion: 1,
      previousCode,
      canonicalCode,
      clientIds: [...new Set([deviceId, ...(earlier?.clientIds ?? [])])],
      assetIds: earlier?.assetIds ?? [],
    };
    return writeStorageKey(storage, ROOM_RELOCATION_CLEANUP_KEY, JSON.stringify(marker));
  },
};

/**
 * True means that no marker is stored any more, also when there was none to begin with.
 */
export const clearStandaloneRoomMarker: RoomRelocation["clearStandaloneRoomMarker"] = (
  storage,
  code,
  deviceId,
  { members },
) => {
  const isDesktop = members.some((member) => member.deviceId === deviceId && member.deviceKind === "desktop");
  const hasPhone = members.some(({ deviceKind }) => deviceKind === "mobile");
  if (!isSixDigits(code) || deviceId.trim() === "" || !isDesktop || !hasPhone) return false;
  try {
    const text = storage.getItem(STANDALONE_ROOM_KEY);
    if (text === null) return true;
    const marker = parseJson(text);
    const isHere = storage.getItem(PAIRING_CODE_KEY) === code && storage.getItem(DEVICE_ID_KEY) === deviceId;
    // A marker that is unreadable, or belongs to another room or device, stays as it is.
    if (!isMarker(marker) || marker.code !== code || marker.deviceId !== deviceId || !isHere) return false;
    storage.removeItem(STANDALONE_ROOM_KEY);
    return storage.getItem(STANDALONE_ROOM_KEY) === null;
  } catch {
    return false;
  }
};
