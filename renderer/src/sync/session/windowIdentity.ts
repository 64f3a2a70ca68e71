import { createId, createRoomCode, isSixDigits } from "@vantorel/protocol";
import { DEVICE_ID_KEY, PAIRING_CODE_KEY, PIN_BOARD_CLIENT_ID_KEY } from "../../storage/storageKeys.js";
import { readStorageKey, type WindowStorage, writeStorageKey } from "../../storage/windowStorage.js";
import type { SyncSessionOptions } from "./desktopSyncSession.js";

/** Who a window is in its room. */
export interface WindowIdentity {
  readonly code: string;
  /** The main window goes by the id of its device. */
  readonly clientId: string;
  readonly deviceId: string;
  /** The pin board's client id, known to both windows. */
  readonly boardId: string;
  readonly isBoard: boolean;
}

/** What is stored, or made now and stored for both windows. */
export function resolveWindowIdentity(
  storage: WindowStorage,
  { roomCode, auxiliary = false }: SyncSessionOptions,
): WindowIdentity {
  const deviceId = resolveDesktopClientId(storage, DEVICE_ID_KEY, "desktop");
  const boardId = resolveDesktopClientId(storage, PIN_BOARD_CLIENT_ID_KEY, "desktop-view");
  return {
    code: roomCode ?? resolveRoomCode(storage),
    clientId: auxiliary ? boardId : deviceId,
    deviceId,
    boardId,
    isBoard: auxiliary,
  };
}

const resolveDesktopClientId = (storage: WindowStorage, key: string, prefix: string): string =>
  readStorageKey(storage, key) || create(storage, key, createId(prefix));

function resolveRoomCode(storage: WindowStorage): string {
  const stored = readStorageKey(storage, PAIRING_CODE_KEY);
  return isSixDigits(stored) ? stored : create(storage, PAIRING_CODE_KEY, createRoomCode());
}

function create(storage: WindowStorage, key: string, text: string): string {
  writeStorageKey(storage, key, text);
  return text;
}
