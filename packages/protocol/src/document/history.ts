import { cloneNuvrelNote, isValidNuvrelNoteForSync } from "../note/note.js";
import type { NoteColor, NuvrelNote } from "../note/types.js";
import { compareStableIdentifiers, createDerivedId, createId } from "../values/identifiers.js";
import {
  hasBoundedNesting,
  isBoundedIdentifier,
  isFiniteNonNegative,
  isRecord,
} from "../values/primitives.js";
import { isAutoClearSeconds } from "./autoClear.js";
import { MAX_SYNC_PINS } from "./liveDocument.js";
import type { AutoDeletedNote, LiveDocument } from "./types.js";

/** Entries that a room keeps. */
export const MAX_AUTO_DELETED_NOTES = 10;

/** Half of the history. The other half is for what somebody deletes to make room for them: it would push them out. */
export const MAX_LEFT_OUT = MAX_AUTO_DELETED_NOTES / 2;

/** With which the ids of notes begin that had no place on a full board. */
export const HOMELESS_PREFIX = "conflict:";

const nameDeletion = ({ id }: NuvrelNote, deletedAt: number): string =>
  createDerivedId("manual-delete:", id, deletedAt);

/** The history entry of a note that the user deletes, in the colour that it showed. */
export const createManualDeleteHistoryEntry = (
  note: NuvrelNote,
  defaultColor: NoteColor,
  now: number = Date.now(),
): AutoDeletedNote => ({
  id: nameDeletion(note, now),
  note: { ...cloneNuvrelNote(note), color: note.color ?? defaultColor },
  deletedAt: now,
  autoClearSeconds: 0,
  deletionReason: "manual",
});

export function isValidAutoDeletedNoteForSync(value: unknown): value is AutoDeletedNote {
  if (!isRecord(value)) return false;
  const { autoClearSeconds, deletionReason } = value;
  return (
    isBoundedIdentifier(value.id) &&
    isValidNuvrelNoteForSync(value.note) &&
    isFiniteNonNegative(value.deletedAt) &&
    isAutoClearSeconds(autoClearSeconds) &&
    (deletionReason === undefined || deletionReason === "timer" || deletionReason === "manual") &&
    // Only a deletion by hand has no interval.
    (deletionReason === "manual") === (autoClearSeconds === 0) &&
    hasBoundedNesting({ ...value, note: null })
  );
}

/** Whether a stored value is an entry. Stored ones may have longer ids than those that clients send. */
export function isAutoDeletedNote(value: unknown): value is AutoDeletedNote {
  if (!isRecord(value)) return false;
  const { id, note, deletedAt, autoClearSeconds, deletionReason } = value;
  return (
    typeof id === "string" &&
    id !== "" &&
    Number.isFinite(deletedAt) &&
    isAutoClearSeconds(autoClearSeconds) &&
    (autoClearSeconds === 0
      ? deletionReason === "manual"
      : deletionReason === undefined || deletionReason === "timer") &&
    isValidNuvrelNoteForSync(note)
  );
}

/** Newest first, also among pins that were deleted together, and in the same order on every device. */
export const compareHistoryEntries = (left: AutoDeletedNote, right: AutoDeletedNote): number =>
  right.deletedAt - left.deletedAt ||
  right.note.updatedAt - left.note.updatedAt ||
  compareStableIdentifiers(left.id, right.id);

/** A time for what has been nowhere else: it comes first, and whatever was deleted at once before it can't take its place. */
export const findNextDeletion = (history: readonly AutoDeletedNote[], now: number): number =>
  // Nobody takes a later time than that, and a member may have claimed it.
  Math.min(Number.MAX_SAFE_INTEGER, Math.max(now, ...history.map(({ deletedAt }) => deletedAt + 1)));

/** Who has brought such a note back and then deletes it wants nothing more of it: the id of that entry ends with its time. */
const isHomeless = ({ id, note, deletedAt }: AutoDeletedNote): boolean =>
  note.id.startsWith(HOMELESS_PREFIX) && id !== nameDeletion(note, deletedAt);

/** As many entries as a history holds, of a list that begins with the newest. What had no place on a full board has no other home. */
export function cutHistory(entries: AutoDeletedNote[]): AutoDeletedNote[] {
  if (entries.length <= MAX_AUTO_DELETED_NOTES) return entries;
  const homeless = entries.filter(isHomeless);
  const kept = new Set(homeless.slice(0, MAX_LEFT_OUT));
  for (const entry of entries) if (kept.size < MAX_AUTO_DELETED_NOTES) kept.add(entry);
  return entries.filter((entry) => kept.has(entry));
}

/**
 * The newest entries of all lists, newest first. Of one id the latest stays, of equally late ones the first. Of too many of one time,
 * those of the first list stay, and of each list the same on every device.
 */
export function mergeAutoDeletedNotes(...lists: readonly (readonly AutoDeletedNote[])[]): AutoDeletedNote[] {
  const latest = new Map<string, AutoDeletedNote>();
  for (const entry of lists.flatMap((list) => list.toSorted(compareHistoryEntries))) {
    const known = latest.get(entry.id);
    if (!known || entry.deletedAt > known.deletedAt) latest.set(entry.id, entry);
  }
  return cutHistory([...latest.values()].sort((left, right) => right.deletedAt - left.deletedAt));
}

/** The list without an entry, or null when it holds none of that id. */
export function deleteAutoDeletedHistoryEntry(
  history: readonly AutoDeletedNote[],
  historyId: string,
): AutoDeletedNote[] | null {
  const kept = history.filter((entry) => entry.id !== historyId);
  return kept.length === history.length ? null : kept;
}

/** The document with the entry's note as first saved pin, under the wanted id or its own where that is free. */
export function restoreAutoDeletedHistoryEntry(
  document: LiveDocument,
  entry: AutoDeletedNote,
  wantedId?: string,
  now: number = Date.now(),
): LiveDocument {
  const candidate = wantedId ?? entry.note.id;
  const isOccupied = [document.active, document.live, ...document.pins].some((note) => note.id === candidate);
  const restored: NuvrelNote = {
    ...cloneNuvrelNote(entry.note),
    id: isOccupied ? createId("note", now) : candidate,
    updatedAt: now,
  };
  return { ...document, active: document.live, pins: [restored, ...document.pins] };
}

/** What restoring an entry leaves behind. */
export interface HistoryRestoration {
  document: LiveDocument;
  autoDeletedNotes: AutoDeletedNote[];
  restoredNote: NuvrelNote;
}

/** Null when the history holds no such entry, or the board no room for it: the entry then stays. */
export function restoreAutoDeletedHistory(
  document: LiveDocument,
  history: readonly AutoDeletedNote[],
  historyId: string,
  wantedId?: string,
  now: number = Date.now(),
): HistoryRestoration | null {
  const entry = history.find((candidate) => candidate.id === historyId);
  if (!entry || document.pins.length >= MAX_SYNC_PINS) return null;
  const restored = restoreAutoDeletedHistoryEntry(document, entry, wantedId, now);
  return {
    document: restored,
    autoDeletedNotes: history.filter((candidate) => candidate.id !== historyId),
    restoredNote: restored.pins[0]!,
  };
}
