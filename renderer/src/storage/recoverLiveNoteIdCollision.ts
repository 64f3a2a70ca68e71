import {
  hasNuvrelNoteContent,
  isRecord,
  isValidLiveDocument,
  isValidNuvrelNoteForSync,
  sha256HexOfText,
} from "@vantorel/protocol";

/**
 * A stored document whose empty live note has the id of a saved pin is no valid document. Such a note gets another id,
 * the same in both windows and at every start. Anything else is returned as it is.
 */
export function recoverLiveNoteIdCollision(value: unknown): unknown {
  if (!isRecord(value) || isValidLiveDocument(value)) return value;
  const { active, live, pins } = value;
  if (!isValidNuvrelNoteForSync(live) || hasNuvrelNoteContent(live)) return value;
  if (!Array.isArray(pins) || !pins.every(isValidNuvrelNoteForSync)) return value;
  if (!pins.some(({ id }) => id === live.id)) return value;

  const id = `recovered-live:${sha256HexOfText(live.id)}`;
  // An open note of that id that holds something is the saved pin.
  const isOpen = isValidNuvrelNoteForSync(active) && active.id === live.id && !hasNuvrelNoteContent(active);
  const recovered = { ...value, live: { ...live, id }, active: isOpen ? { ...active, id } : active };
  return isValidLiveDocument(recovered) ? recovered : value;
}
