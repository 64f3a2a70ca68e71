import { MAX_SYNC_PINS } from "../document/liveDocument.js";
import type { LiveDocument } from "../document/types.js";
import type { NuvrelNote } from "../note/types.js";
import { MAX_SYNC_IDENTIFIER_LENGTH } from "../values/primitives.js";
import { dropOldest } from "./roomDocumentState.js";

/**
 * The deletions with the ids added as the newest. A full list lets its oldest go: refusing would end all editing
 * of a room that has seen 2000 deletions. What is no id is skipped. The same set where there is nothing to add.
 */
export function mergePinTombstonesStrict(
  deletedPinIds: ReadonlySet<string>,
  pinIds: Iterable<string>,
): ReadonlySet<string> {
  const added = [...pinIds].filter((id) => id.length > 0 && id.length <= MAX_SYNC_IDENTIFIER_LENGTH);
  if (added.length === 0 && deletedPinIds.size <= MAX_SYNC_PINS) return deletedPinIds;
  const merged = new Set(deletedPinIds);
  for (const id of added) {
    merged.delete(id);
    merged.add(id);
  }
  dropOldest(merged, MAX_SYNC_PINS);
  return merged;
}

/** The document without its deleted pins, the same one when it has none of them. The live note always stays. */
export function applyPinTombstones(document: LiveDocument, deletedPinIds: ReadonlySet<string>): LiveDocument {
  const isDeleted = ({ id }: NuvrelNote) => deletedPinIds.has(id);
  const { active, live, pins } = document;
  const shown = isDeleted(active) ? live : active;
  if (deletedPinIds.size === 0 || (shown === active && !pins.some(isDeleted))) return document;
  return { ...document, active: shown, pins: pins.filter((pin) => !isDeleted(pin)) };
}
