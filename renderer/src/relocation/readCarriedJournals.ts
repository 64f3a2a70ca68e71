import type { DocumentJournal } from "../storage/documentJournal.js";
import { DOCUMENT_PINS_PREFIX } from "../storage/storageKeys.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import type { RoomRelocationCleanup } from "./cleanupMarker.js";
import { followImport, readClientJournals } from "./importedRoomView.js";

/** The old room's journals as the move took them; null for one that is gone or can't be read any more. */
export function readCarriedJournals(
  storage: WindowStorage,
  { sourceJournals = {}, previousCode, clientIds, sourceImport }: RoomRelocationCleanup,
): Map<string, DocumentJournal | null> {
  const view: WindowStorage = {
    length: 0,
    key: () => null,
    // Pins lie under keys of their own, and these never change.
    getItem: (key) =>
      sourceJournals[key] ?? (key.startsWith(DOCUMENT_PINS_PREFIX) ? storage.getItem(key) : null),
    setItem: () => {},
    removeItem: () => {},
  };
  return readClientJournals(view, previousCode, clientIds, followImport(sourceImport));
}
