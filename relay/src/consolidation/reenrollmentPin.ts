import { createHash } from "node:crypto";
import {
  MAX_SYNC_IDENTIFIER_LENGTH,
  MAX_SYNC_PINS,
  type NoteColor,
  type NuvrelNote,
  sameUnknownConflictVariant,
} from "@vantorel/protocol";

const PREFIX = "reenrolled-conflict:";
const HASH_CHARACTERS = 64;
/** What the prefix, a colon and the hash leave of an identifier for the pin's own id. */
const KEPT_ID_CHARACTERS = MAX_SYNC_IDENTIFIER_LENGTH - PREFIX.length - ":".length - HASH_CHARACTERS;

/**
 * The pin under an id that no other room has deleted. The id follows from group and content, so that bringing the
 * same room back twice makes one pin; one that holds the same already is returned. Throws when all ids are taken.
 */
export function allocateFreshReenrollmentPin(
  pin: NuvrelNote,
  defaultColor: NoteColor,
  sourceGroupId: string,
  occupied: readonly NuvrelNote[],
  deletedPinIds: ReadonlySet<string>,
): NuvrelNote {
  const { id, text, richText, attachments, drawings, layout, color } = pin;
  const content = JSON.stringify({
    sourceGroupId,
    id,
    text,
    richText,
    attachments,
    drawings,
    layout,
    color,
  });
  for (let attempt = 0; attempt <= MAX_SYNC_PINS; attempt++) {
    const hash = createHash("sha256").update(`${content}:${attempt}`).digest("hex");
    const fresh = {
      ...pin,
      id: `${PREFIX}${id.slice(0, KEPT_ID_CHARACTERS)}:${hash}`,
      color: color ?? defaultColor,
    };
    if (deletedPinIds.has(fresh.id)) continue;
    const taken = occupied.find((note) => note.id === fresh.id);
    if (!taken) return fresh;
    if (sameUnknownConflictVariant(taken, fresh)) return taken;
  }
  throw new Error("Could not preserve an independent Pin during fresh re-enrollment.");
}
