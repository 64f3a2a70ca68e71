import { MAX_SYNC_PINS } from "../document/liveDocument.js";
import type { NoteColor, NuvrelNote } from "../note/types.js";
import { deepEqualSameKeys } from "../values/equality.js";
import { IncrementalSha256 } from "../values/incrementalSha256.js";
import { MAX_SYNC_IDENTIFIER_LENGTH } from "../values/primitives.js";

const CONFLICT_PIN_PREFIX = "legacy-conflict:";
const SHORT_HASH_CHARACTERS = 16;
const HASH_CHARACTERS = 64;
/** What the prefix, a colon and a whole hash leave of an identifier for the note's own id. */
const KEPT_ID_CHARACTERS =
  MAX_SYNC_IDENTIFIER_LENGTH - CONFLICT_PIN_PREFIX.length - ":".length - HASH_CHARACTERS;

const NOTHING_DELETED: ReadonlySet<string> = new Set();

/**
 * The saved pin under which a note survives that lost against another version: a new one, or the one that holds
 * the same already. Null when the note or this copy of it was deleted. Throws when every id is taken.
 */
export function allocateUnknownConflictPin(
  note: NuvrelNote,
  defaultColor: NoteColor,
  occupied: Iterable<NuvrelNote>,
  deletedPinIds: ReadonlySet<string> = NOTHING_DELETED,
): NuvrelNote | null {
  if (deletedPinIds.has(note.id)) return null;
  const byId = new Map<string, NuvrelNote>();
  for (const other of occupied) byId.set(other.id, other);
  return allocateConflictPin(note, defaultColor, (id) => byId.get(id), deletedPinIds);
}

/**
 * As `allocateUnknownConflictPin`, for callers that keep an index of the occupied notes themselves and know that
 * the note still counts. Null only when this copy of it was deleted.
 */
export function allocateConflictPin(
  note: NuvrelNote,
  defaultColor: NoteColor,
  findOccupied: (id: string) => NuvrelNote | undefined,
  deletedPinIds: ReadonlySet<string> = NOTHING_DELETED,
): NuvrelNote | null {
  const template = { ...note, color: note.color ?? defaultColor };
  for (const id of conflictPinIds(note)) {
    if (deletedPinIds.has(id)) return null;
    const taken = findOccupied(id);
    if (!taken) return { ...template, id };
    if (sameUnknownConflictVariant(taken, template)) return taken;
  }
  throw new Error("Could not allocate a collision-free conflict Pin identity.");
}

/** Whether two notes are the same version, whoever wrote it and whenever it was touched last. */
export function sameUnknownConflictVariant(left: NuvrelNote, right: NuvrelNote): boolean {
  const ignored = { id: "", updatedAt: 0, createdByClientId: "" };
  return deepEqualSameKeys({ ...left, ...ignored }, { ...right, ...ignored });
}

/** The ids follow from the content, so that the same stale document submitted twice leaves one conflict pin. */
function* conflictPinIds(note: NuvrelNote): Generator<string> {
  const { id, text, richText, attachments, drawings, layout, color } = note;
  const encoder = new TextEncoder();
  const payload = encoder.encode(
    JSON.stringify({ id, text, richText, attachments, drawings, layout, color }),
  );
  const hash = (ending: string) =>
    new IncrementalSha256().update(payload).update(encoder.encode(ending)).digestHex();

  if (CONFLICT_PIN_PREFIX.length + id.length + 1 + SHORT_HASH_CHARACTERS <= MAX_SYNC_IDENTIFIER_LENGTH)
    yield `${CONFLICT_PIN_PREFIX}${id}:${hash("").slice(0, SHORT_HASH_CHARACTERS)}`;
  for (let attempt = 0; attempt <= MAX_SYNC_PINS; attempt++)
    yield `${CONFLICT_PIN_PREFIX}${id.slice(0, KEPT_ID_CHARACTERS)}:${hash(`:${attempt}`)}`;
}

/** The start of the id of the note that a conflict pin was made from; null for any other pin. */
export function conflictPinSource(pinId: string): string | null {
  if (!pinId.startsWith(CONFLICT_PIN_PREFIX)) return null;
  return conflictSourceKey(pinId.slice(CONFLICT_PIN_PREFIX.length, pinId.lastIndexOf(":")));
}

/** The part of a note's id that every conflict pin made from it keeps. */
export const conflictSourceKey = (noteId: string): string => noteId.slice(0, KEPT_ID_CHARACTERS);
