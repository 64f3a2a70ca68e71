import type { LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";
import { deepEqualSameKeys } from "../values/equality.js";
import { rememberEach } from "../values/rememberEach.js";

/** No device makes these any more, but stored documents still hold some. */
const SCOPE_CONFLICT_PREFIX = "scope-conflict:";
const GENERATED_CONFLICT_PREFIXES = ["legacy-conflict:", "relocated-conflict:", SCOPE_CONFLICT_PREFIX];

/** A document without needless conflict pins; the same document when it held none. */
export interface HealedDocument {
  document: LiveDocument;
  removedPinIds: string[];
}

/** Hardly any board does, and this is asked with each letter. */
const hasConflictPins = rememberEach((pins: readonly NuvrelNote[]) => pins.some(isGeneratedConflictPin));

/** Removes conflict pins that hold nothing. */
export function healGeneratedEmptyConflictPins(document: LiveDocument): HealedDocument {
  if (!hasConflictPins(document.pins)) return { document, removedPinIds: [] };
  const removed = new Set(
    document.pins
      .filter((pin) => isGeneratedConflictPin(pin) && !hasNuvrelNoteContent(pin))
      .map(({ id }) => id),
  );
  if (removed.size === 0) return { document, removedPinIds: [] };
  return {
    document: {
      ...document,
      active: removed.has(document.active.id) ? document.live : document.active,
      pins: document.pins.filter((pin) => !removed.has(pin.id)),
    },
    removedPinIds: [...removed],
  };
}

function isGeneratedConflictPin({ id }: NuvrelNote): boolean {
  return GENERATED_CONFLICT_PREFIXES.some((prefix) => id.startsWith(prefix));
}

/** Removes "scope-conflict:" pins that repeat another note, which is opened in place of an open one. */
export function healScopeConflictPins(document: LiveDocument): HealedDocument {
  const isScopeConflict = (pin: NuvrelNote) => pin.id.startsWith(SCOPE_CONFLICT_PREFIX);
  if (!hasConflictPins(document.pins)) return { document, removedPinIds: [] };
  const known = [...document.pins.filter((pin) => !isScopeConflict(pin)), document.live];
  const replacements = new Map<string, NuvrelNote>();
  for (const pin of document.pins) {
    if (!isScopeConflict(pin)) continue;
    const same = known.find((note) => sameNoteExceptIdAndRelayOwnedCreator(note, pin));
    if (same) replacements.set(pin.id, same);
    else known.push(pin);
  }
  if (replacements.size === 0) return { document, removedPinIds: [] };
  return {
    document: {
      ...document,
      active: replacements.get(document.active.id) ?? document.active,
      pins: document.pins.filter((pin) => !replacements.has(pin.id)),
    },
    removedPinIds: [...replacements.keys()],
  };
}

export function sameNoteExceptIdAndRelayOwnedCreator(left: NuvrelNote, right: NuvrelNote): boolean {
  // Tells nearly all notes apart before anything is copied: every conflict pin meets every other note here.
  if (left.updatedAt !== right.updatedAt || left.text !== right.text) return false;
  const { id: _, createdByClientId: __, ...leftFields } = left;
  const { id: ___, createdByClientId: ____, ...rightFields } = right;
  return deepEqualSameKeys(leftFields, rightFields);
}
