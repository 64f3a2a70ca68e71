import { isRecord, isSixDigits } from "@vantorel/protocol";
import type { DesktopSavedSession } from "../../bridge/desktopBridge.js";
import type { StandaloneRoom } from "../../relocation/relocation.js";
import { DEVICE_ID_KEY, HAS_PAIRED_DEVICE_KEY, PAIRING_CODE_KEY } from "../../storage/storageKeys.js";
import type { WindowStorage } from "../../storage/windowStorage.js";

const MAX_DEVICE_ID_LENGTH = 256;

const isSavedSession = (value: unknown): value is DesktopSavedSession =>
  isRecord(value) &&
  value.version === 1 &&
  typeof value.deviceId === "string" &&
  value.deviceId !== "" &&
  value.deviceId.length <= MAX_DEVICE_ID_LENGTH &&
  isSixDigits(value.roomCode) &&
  typeof value.paired === "boolean";

/**
 * Brings the window's storage in line with the group that the main process has saved, so that the window begins as the
 * device and in the room that this desktop really has. Throws when that can't be done.
 */
export function restoreSavedConnection(
  storage: WindowStorage,
  session: unknown,
  standalone?: StandaloneRoom,
): void {
  if (session === null) return;
  if (!isSavedSession(session)) throw new Error("The saved connection could not be validated.");
  const { deviceId, roomCode, paired } = session;
  const wanted = [
    [DEVICE_ID_KEY, deviceId],
    [PAIRING_CODE_KEY, roomCode],
    [HAS_PAIRED_DEVICE_KEY, String(paired)],
  ] as const;
  const [storedId, storedCode, storedPaired] = wanted.map(([key]) => storage.getItem(key));

  // A desktop that has left its group stays in its own room, though what was saved still names the group's.
  const livesAlone =
    !paired &&
    storedId === deviceId &&
    (standalone?.isStandaloneRoomIntact(storage) ||
      standalone?.finishStandaloneRelocationCode(storage, deviceId, roomCode));
  const isSame = storedId === deviceId && storedCode === roomCode && (!paired || storedPaired === "true");
  if (livesAlone || isSame) return;

  const isAnother = storedId && storedCode && storedId !== deviceId && storedCode !== roomCode;
  if (isAnother && storedPaired === "true")
    throw new Error("The saved connection settings do not match this device.");
  const isElsewhere = storedId === deviceId && isSixDigits(storedCode) && storedCode !== roomCode;
  if (isElsewhere && standalone?.noteLeftRoom(storage, deviceId, storedCode, roomCode) === false) return;
  for (const [key, text] of wanted) storage.setItem(key, text);
  if (wanted.some(([key, text]) => storage.getItem(key) !== text))
    throw new Error("The saved connection settings could not be verified.");
}
