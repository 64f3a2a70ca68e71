import { MAX_SYNC_PINS } from "../document/liveDocument.js";
import type { LiveDocument } from "../document/types.js";
import { MAX_SYNC_IDENTIFIER_LENGTH } from "../values/primitives.js";
import { dropOldest } from "./roomDocumentState.js";

/**
 * The deletions with the ids added as the newest. A full list lets its oldest go: refusing would end all editing
 * of a room that has seen 2000 deletions. What is no id is skipped.
 */
export function mergePinTombstonesStrict(
  deletedPinIds: ReadonlySet<string>,
  pinIds: Iterable<string>,
): Set<string> {
  const merged = new Set(deletedPinIds);
  for (const id of pinIds) {
    if (id.length === 0 || id.length > MAX_SYNC_IDENTIFIER_LENGTH) continue;
    merged.delete(id);
    merged.add(id);
  }
  dropOldest(merged, MAX_SYNC_PINS);
  return merged;
}

/** The document without its deleted pins. The live note always stays. */
export function applyPinTombstones(document: LiveDocument, deletedPinIds: ReadonlySet<string>): LiveDocument {
  if (deletedPinIds.size === 0) return document;
  return {
    ...document,
    active: deletedPinIds.has(document.active.id) ? document.live : document.active,
    pins: document.pins.filter((pin) => !deletedPinIds.has(pin.id)),
  };
}
