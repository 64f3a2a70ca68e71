import {
  healGeneratedEmptyConflictPins,
  mergePinTombstonesStrict,
  rememberDocumentVersion,
} from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";

/**
 * Removes the needless conflict pins that earlier versions have stored. The disk is told of that like of any other change: what it
 * is told next means the pins that it has.
 */
export function healStoredRooms(rooms: ReadonlyMap<string, RelayRoom>): void {
  for (const room of rooms.values()) {
    const { document, removedPinIds } = healGeneratedEmptyConflictPins(room.document);
    if (removedPinIds.length === 0) continue;
    const isLeft = ([id]: [string, number]) => !removedPinIds.includes(id);
    Object.assign(room, {
      document,
      deletedPinIds: mergePinTombstonesStrict(room.deletedPinIds, removedPinIds),
      protectedRestoredPins: new Map([...room.protectedRestoredPins].filter(isLeft)),
    });
    rememberDocumentVersion(room);
  }
}
