import type { LiveDocument } from "../document/types.js";
import type { NuvrelNote } from "../note/types.js";
import type { RoomDocumentState } from "./roomDocumentState.js";

/** The saved pins to store, and which restored ones stay protected. */
export interface ProtectedPinsResult {
  pins: NuvrelNote[];
  protectedRestoredPins: Map<string, number>;
}

/**
 * Keeps pins that were restored from the history when a change merely lacks them, as documents from before the
 * restoration do. Only a message that names such a pin as deleted removes it.
 */
export function reconcileProtectedRestoredPins(
  room: Pick<RoomDocumentState, "document" | "protectedRestoredPins">,
  next: LiveDocument,
  explicitlyDeleted: ReadonlySet<string>,
): ProtectedPinsResult {
  if (room.protectedRestoredPins.size === 0) return { pins: next.pins, protectedRestoredPins: new Map() };

  // A restored pin may also have become the live note.
  const shownNext = new Set([next.live, ...next.pins].map((note) => note.id));
  const savedNow = new Set(room.document.pins.map((pin) => pin.id));
  const protectedRestoredPins = new Map(
    [...room.protectedRestoredPins].filter(([id]) => savedNow.has(id) && !explicitlyDeleted.has(id)),
  );
  const retained = room.document.pins.filter(
    (pin) => protectedRestoredPins.has(pin.id) && !shownNext.has(pin.id),
  );
  return { pins: retained.length === 0 ? next.pins : [...retained, ...next.pins], protectedRestoredPins };
}
