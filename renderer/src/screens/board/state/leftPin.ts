import type { NuvrelNote } from "@vantorel/protocol";
import { leavingMapping, mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import { keepSessionRecord, readSessionRecord } from "../../../storage/sessionRecord.js";
import { OPEN_PIN_KEY } from "../../../storage/storageKeys.js";

/**
 * The page is loaded anew when the window moves to another room, and whoever was writing in a pin goes on there. Null: none
 * was open.
 */
export function keepOpenPin(id: string | null, groupId: string): void {
  // A desktop that has left its group has the pin under another id.
  const ids = id !== null && [id, mapGroupDocumentImportedId(leavingMapping(groupId), id)];
  keepSessionRecord(OPEN_PIN_KEY, ids ? ids.join("\n") : null);
}

/** The pin that was open before the page was loaded anew, by the id that it has now. */
export function findLeftPin(pins: readonly NuvrelNote[]): string | undefined {
  const ids = readSessionRecord(OPEN_PIN_KEY)?.split("\n");
  return pins.find(({ id }) => ids?.includes(id))?.id;
}
