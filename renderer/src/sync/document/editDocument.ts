import {
  type AutoDeletedNote,
  createId,
  deepEqualSameKeys,
  expireAutoClear,
  findNewNoteId,
  findNote,
  fitsInMessage,
  isValidChangedDocument,
  isValidLiveDocument,
  type LiveDocument,
  type NuvrelNote,
  normalizeTimerOff,
  preserveLocalActiveNavigation,
  renameNotes,
} from "@vantorel/protocol";
import { unionTombstones } from "../../storage/tombstones.js";
import { continueOutbox } from "./continueOutbox.js";
import { findRemovedPinIds, noteDeletedLive } from "./deletedPins.js";
import { type DocumentState, NO_KEPT_TEXTS } from "./documentState.js";

/**
 * What the user's change makes of the state. Null when the changed document breaks a limit: neither the relay nor the
 * next start of this window would take it.
 */
export function editDocument(
  state: DocumentState,
  changed: LiveDocument,
  now: number = Date.now(),
): DocumentState | null {
  const previous = state.document;
  if (changed === previous) return state;
  const document = normalizeTimerOff(renameDeletedPins(state, changed));
  if (!isValidChange(previous, document)) return null;
  if (!fitsInMessage(document) && fitsInMessage(previous)) return null;
  const revision = Math.max(state.revision + 1, now);
  const removedPinIds = findRemovedPinIds(previous, document);
  return {
    ...state,
    document,
    keptTexts: NO_KEPT_TEXTS,
    outbox: noteDeletedLive(continueOutbox(state, document), removedPinIds),
    deletedPinIds: unionTombstones(state.deletedPinIds, removedPinIds),
    revision,
    firstRevision: state.outbox ? state.firstRevision : revision,
    awaitsPrimary: state.outbox ? state.awaitsPrimary : state.followsPrimary,
  };
}

/**
 * Gives a pin that is new on the board another id when its own counts as deleted: everybody would drop it. That happens
 * to a live pin that is saved after the timer has cleared it, and to a deleted pin that an undo brings back.
 */
function renameDeletedPins({ document, deletedPinIds }: DocumentState, changed: LiveDocument): LiveDocument {
  if (changed.pins === document.pins || deletedPinIds.length === 0) return changed;
  const known = new Set(document.pins.map(({ id }) => id));
  const deleted = new Set(deletedPinIds);
  const reused = changed.pins.filter(({ id }) => deleted.has(id) && !known.has(id));
  return reused.reduce((renamed, pin) => renameNote(renamed, pin.id, deleted), changed);
}

function renameNote(document: LiveDocument, noteId: string, deleted: ReadonlySet<string>): LiveDocument {
  const taken = new Set([document.active, document.live, ...document.pins].map((note) => note.id));
  const id = findNewNoteId(noteId, (candidate) => !taken.has(candidate) && !deleted.has(candidate));
  return renameNotes(document, new Map([[noteId, id]]));
}

/** A letter in the live note costs the same however many pins there are. */
function isValidChange(previous: LiveDocument, next: LiveDocument): boolean {
  const isSameBoard = next.pins === previous.pins && next.live.id === previous.live.id;
  return isSameBoard
    ? isValidLiveDocument({ ...next, pins: [] })
    : isValidChangedDocument(next, new Set(previous.pins));
}

/** Whether the note holds something that the relay may not have. */
function isUnsent({ outbox }: DocumentState, note: NuvrelNote): boolean {
  if (!outbox) return false;
  const before = outbox.baseDocument && findNote(outbox.baseDocument, note.id);
  return !deepEqualSameKeys(before, note);
}

/** What a note that was cleared leaves behind. */
export interface ClearedNote {
  state: DocumentState;
  /** For the history; null when the note was empty. */
  entry: AutoDeletedNote | null;
}

/**
 * Clears the live note whose time has run out while no relay does it; a saved pin that is open stays. Null when nothing is
 * due at that deadline. The note's id counts as deleted from then on, so what is written next gets another one.
 */
export function clearDueNote(state: DocumentState, deadline: number, now: number): ClearedNote | null {
  const { live } = state.document;
  const expiry = expireAutoClear({ ...state.document, active: live }, deadline, Math.max(now, deadline));
  if (!expiry) return null;
  const { historyEntry } = expiry;
  const document = preserveLocalActiveNavigation(state.document, expiry.document);
  if (!historyEntry) {
    const next = editDocument(state, document, now);
    return next && { state: next, entry: null };
  }
  // The relay clears the note as it knows it, under an id that follows from note and deadline.
  const entry = isUnsent(state, live) ? { ...historyEntry, id: createId("auto-delete", now) } : historyEntry;
  const deletedPinIds = unionTombstones(state.deletedPinIds, [entry.note.id]);
  const cleared = renameNote(document, entry.note.id, new Set(deletedPinIds));
  const next = editDocument({ ...state, deletedPinIds }, cleared, now);
  return next && { state: next, entry };
}
