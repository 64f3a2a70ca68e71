import { isNoteColor } from "../note/appearance.js";
import { isValidNuvrelNoteForSync } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";
import { createId } from "../values/identifiers.js";
import { hasBoundedNesting, isFiniteNonNegative, isRecord, isWholeNumber } from "../values/primitives.js";
import { rememberEach } from "../values/rememberEach.js";
import { isAutoClearSeconds } from "./autoClear.js";
import type { LiveDocument } from "./types.js";

/** Version of the stored form of notes. */
export const PIN_SCHEMA_VERSION = 1;
/** Saved pins of a document; also the most deletions that a room or a message lists. */
export const MAX_SYNC_PINS = 2000;

export const EMPTY_NOTE = (now: number = Date.now()): NuvrelNote => ({
  id: createId("note", now),
  text: "",
  color: null,
  attachments: [],
  drawings: [],
  createdAt: now,
  updatedAt: now,
});

/** A document whose one empty note is both live and active. */
export function EMPTY_DOCUMENT(now: number = Date.now()): LiveDocument {
  const note = EMPTY_NOTE(now);
  return {
    active: note,
    live: note,
    pins: [],
    defaultColor: "default",
    autoClearSeconds: 0,
    autoClearDeadline: null,
    version: 0,
  };
}

/** What is known to be valid, by identity: pins, and whole lists of them from valid documents. */
export type ValidPins = { has(value: NuvrelNote | readonly NuvrelNote[]): boolean };

/**
 * The saved pins of a valid document, and others that have passed. They are gathered only when a document has another
 * list.
 */
export function trustPins(list: readonly NuvrelNote[] = [], others: readonly NuvrelNote[] = []): ValidPins {
  let pins: ReadonlySet<unknown> | undefined;
  return {
    has(value) {
      if (value === list) return true;
      pins ??= new Set([...list, ...others]);
      return pins.has(value);
    },
  };
}

/** Whether the active note is one of the others is not tested: readers fall back to the live note. */
export const isValidLiveDocument = (value: unknown): value is LiveDocument =>
  isValidChangedDocument(value, new Set());

/** The same for a document of which some saved pins have passed before: a full board costs little then. */
export function isValidChangedDocument(value: unknown, validPins: ValidPins): value is LiveDocument {
  if (!isRecord(value)) return false;
  const { active, live, pins, autoClearSeconds, autoClearDeadline } = value;
  return (
    isValidNuvrelNoteForSync(live) &&
    // Where the live note is open, it is the same object, and this runs with every letter.
    (active === live || isValidNuvrelNoteForSync(active)) &&
    Array.isArray(pins) &&
    (validPins.has(pins) || hasValidPins(pins, validPins)) &&
    !listIds(pins).has(live.id) &&
    isNoteColor(value.defaultColor) &&
    isAutoClearSeconds(autoClearSeconds) &&
    (autoClearDeadline === null || (isFiniteNonNegative(autoClearDeadline) && autoClearSeconds !== 0)) &&
    isWholeNumber(value.version) &&
    // The notes have been tested, so this is about unknown fields only.
    hasBoundedNesting({ ...value, active: null, live: null, pins: null })
  );
}

const listIds = rememberEach((pins: readonly NuvrelNote[]) => new Set(pins.map(({ id }) => id)));

const hasValidPins = (pins: readonly NuvrelNote[], validPins: ValidPins): boolean =>
  pins.length <= MAX_SYNC_PINS &&
  pins.every((pin) => validPins.has(pin) || isValidNuvrelNoteForSync(pin)) &&
  listIds(pins).size === pins.length;

/** The incoming document with the local choice of note kept open, or its live note where that note is gone. */
export function preserveLocalActiveNavigation(local: LiveDocument, incoming: LiveDocument): LiveDocument {
  const openPin =
    local.active.id === local.live.id ? undefined : incoming.pins.find((pin) => pin.id === local.active.id);
  return { ...incoming, active: openPin ?? incoming.live };
}

/** The document with the live note and the default colour back to normal; the same document where they are. */
export function resetLiveNoteColor(document: LiveDocument): LiveDocument {
  if (document.defaultColor === "default" && document.live.color === null) return document;
  const live = { ...document.live, color: null };
  const active = document.active.id === live.id ? live : document.active;
  return { ...document, defaultColor: "default", live, active };
}
