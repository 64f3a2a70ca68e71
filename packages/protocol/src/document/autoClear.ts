import { cloneNuvrelNote, hasNuvrelNoteContent, hasPendingAttachmentUpload } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";
import { createDerivedId } from "../values/identifiers.js";
import { replaceNote } from "./replaceNote.js";
import type { AutoClearSeconds, AutoDeletedNote, LiveDocument } from "./types.js";

/** Intervals that the user can choose, in seconds; 0 is off. */
export const AUTO_CLEAR_OPTIONS: readonly AutoClearSeconds[] = Object.freeze([0, 15, 30, 60] as const);
/** Idle grace before the interval begins to run. */
export const AUTO_CLEAR_IDLE_MS = 5000;

export const isAutoClearSeconds = (value: unknown): value is AutoClearSeconds =>
  (AUTO_CLEAR_OPTIONS as readonly unknown[]).includes(value);

/** The value when it is one of the options, else 0. */
export const normalizeAutoClearSeconds = (value: unknown): AutoClearSeconds =>
  isAutoClearSeconds(value) ? value : 0;

export const getAutoClearSeconds = (document: LiveDocument): AutoClearSeconds =>
  normalizeAutoClearSeconds(document.autoClearSeconds);

/** The option after this one, beginning again after the last. */
export const nextAutoClearOption = (seconds: number): AutoClearSeconds =>
  AUTO_CLEAR_OPTIONS[(AUTO_CLEAR_OPTIONS as readonly number[]).indexOf(seconds) + 1] ?? 0;

/** The document with its timer fields in agreement: off means no deadline, and a deadline is a finite time. */
export function normalizeTimerOff(document: LiveDocument): LiveDocument {
  const { autoClearSeconds, autoClearDeadline } = document;
  if (getAutoClearSeconds(document) === 0) {
    const isOff = autoClearSeconds === 0 && autoClearDeadline === null;
    return isOff ? document : { ...document, autoClearSeconds: 0, autoClearDeadline: null };
  }
  const hasUsableDeadline = autoClearDeadline === null || Number.isFinite(autoClearDeadline);
  return hasUsableDeadline ? document : { ...document, autoClearDeadline: null };
}

/** When a note that changes now will be cleared, or null while it is empty, uploading or the timer is off. */
export function computeAutoClearDeadline(
  seconds: number,
  note: NuvrelNote,
  now: number = Date.now(),
): number | null {
  const runs = seconds > 0 && hasNuvrelNoteContent(note) && !hasPendingAttachmentUpload(note);
  return runs ? now + AUTO_CLEAR_IDLE_MS + seconds * 1000 : null;
}

/**
 * Starts the timer where none of the joined documents could: one had it switched off, another nothing to clear yet or an
 * upload under way. Who could have set a deadline and didn't is drawing; for him the time stands still.
 */
export function startJoinedTimer(
  joined: LiveDocument,
  sides: readonly LiveDocument[],
  now: number = Date.now(),
): LiveDocument {
  if (joined.autoClearDeadline !== null) return joined;
  const findDeadline = (document: LiveDocument) =>
    computeAutoClearDeadline(getAutoClearSeconds(document), document.active, now);
  const autoClearDeadline = findDeadline(joined);
  const isPaused = (side: LiveDocument) => side.autoClearDeadline === null && findDeadline(side) !== null;
  return autoClearDeadline === null || sides.some(isPaused) ? joined : { ...joined, autoClearDeadline };
}

/** The same on every device, so that a note cleared in two places enters the history once. */
export const createAutoDeleteEntryId = (noteId: string, deadline: number): string =>
  createDerivedId("auto-delete:", noteId, deadline);

/** A document after its deadline, and what was cleared, if anything was. */
export interface AutoClearExpiry {
  document: LiveDocument;
  historyEntry: AutoDeletedNote | null;
}

/**
 * Clears the active note at its deadline. Null while there is nothing to do yet: another deadline is in force,
 * it lies ahead, or an attachment is still uploading. The version is left to the caller.
 */
export function expireAutoClear(
  document: LiveDocument,
  expectedDeadline: number,
  now: number = Date.now(),
): AutoClearExpiry | null {
  const { active } = document;
  if (!Number.isFinite(expectedDeadline) || document.autoClearDeadline !== expectedDeadline) return null;
  if (hasPendingAttachmentUpload(active) || now < expectedDeadline) return null;

  const autoClearSeconds = getAutoClearSeconds(document);
  if (autoClearSeconds === 0 || !hasNuvrelNoteContent(active)) {
    return { document: { ...document, autoClearDeadline: null }, historyEntry: null };
  }
  const cleared = clearNote(active, active.id === document.live.id, now);
  return {
    document: { ...replaceNote(document, cleared), autoClearDeadline: null },
    historyEntry: {
      id: createAutoDeleteEntryId(active.id, expectedDeadline),
      note: { ...cloneNuvrelNote(active), color: active.color ?? document.defaultColor },
      deletedAt: now,
      autoClearSeconds,
      deletionReason: "timer",
    },
  };
}

/** An emptied live note belongs to nobody until someone writes in it; a saved pin keeps its creator. */
function clearNote(note: NuvrelNote, isLive: boolean, now: number): NuvrelNote {
  const { richText: _, createdByClientId, ...kept } = note;
  const cleared = { ...kept, text: "", attachments: [], drawings: [], updatedAt: now };
  return isLive || createdByClientId === undefined ? cleared : { ...cleared, createdByClientId };
}
