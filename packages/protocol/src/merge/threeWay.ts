import { normalizeTimerOff } from "../document/autoClear.js";
import { findNote } from "../document/findNote.js";
import type { LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { DrawingPath, NuvrelNote } from "../note/types.js";
import { deepEqualSameKeys } from "../values/equality.js";
import { reconcileUnknownStaleNote } from "./baseless.js";
import { type DroppedContentOptions, keepDroppedContent } from "./droppedContent.js";
import { type NoteTextBundle, noteTextBundle } from "./noteComparison.js";
import { chooseActiveNote, exchangeLiveNote } from "./noteRoles.js";

/** The value of the side that changed it; where both did and differ, what `resolve` answers. */
export function mergeChangedValue<T>(
  base: T,
  current: T,
  incoming: T,
  resolve: (current: T, incoming: T) => T,
): T {
  if (deepEqualSameKeys(incoming, base)) return current;
  if (deepEqualSameKeys(current, base) || deepEqualSameKeys(current, incoming)) return incoming;
  return resolve(current, incoming);
}

/** The same for each field of a record by itself; where both sides changed one, the incoming value. */
export function mergeChangedFields<T extends object>(base: T, current: T, incoming: T): T {
  return mergeChangedValue(base, current, incoming, () => {
    const merged = { ...current, ...incoming };
    for (const field of Object.keys(merged) as (keyof T)[]) {
      const value = mergeChangedValue(base[field], current[field], incoming[field], chooseIncoming);
      // An absent field and one without a value are not the same document.
      if (value === undefined) delete merged[field];
      else merged[field] = value;
    }
    return merged;
  });
}

/**
 * One list out of two that started from the same one: the current order, then what only the incoming side has. A
 * change on one side outlives a deletion on the other. `merge` decides about what both sides have.
 */
export function mergeChangedList<T extends { id: string }>(
  base: readonly T[],
  current: readonly T[],
  incoming: readonly T[],
  merge: (base: T | undefined, current: T, incoming: T) => T,
): T[] {
  const baseById = new Map(base.map((item) => [item.id, item]));
  const incomingById = new Map(incoming.map((item) => [item.id, item]));
  const merged: T[] = [];
  const addUnlessDeleted = (item: T) => {
    const known = baseById.get(item.id);
    if (!known || !deepEqualSameKeys(item, known)) merged.push(item);
  };
  for (const item of current) {
    const theirs = incomingById.get(item.id);
    incomingById.delete(item.id);
    if (theirs) merged.push(merge(baseById.get(item.id), item, theirs));
    else addUnlessDeleted(item);
  }
  for (const item of incomingById.values()) addUnlessDeleted(item);
  return merged;
}

/** How to keep what both sides did in one note. An answer of null leaves one side's version whole. */
export interface NoteJoins extends DroppedContentOptions {
  joinTexts(notes: NoteVersions): NoteTextBundle | null;
  joinDrawings(notes: NoteVersions): DrawingPath[] | null;
  /** The note that the incoming side has saved while the other cleared it: all that it has counts as written since. */
  readonly savedId?: string | undefined;
  /** Notes whose incoming text has lost before. It does so again, so the conflict pin that has it grows with it. */
  readonly lostIds?: ReadonlySet<string>;
}

export type NoteVersions = Record<"base" | "current" | "incoming", NuvrelNote>;

const chooseIncoming = <T>(_current: T, incoming: T): T => incoming;

/** One of two changed versions of a note: content before emptiness, then the later one, then the incoming. */
export function chooseNonDestructiveNote(current: NuvrelNote, incoming: NuvrelNote): NuvrelNote {
  const hasContent = hasNuvrelNoteContent(current);
  if (hasContent !== hasNuvrelNoteContent(incoming)) return hasContent ? current : incoming;
  return current.updatedAt > incoming.updatedAt ? current : incoming;
}

/** One of two changed texts: any text or attachment before none, then the later note's, then the incoming. */
export function chooseContentBundle(
  current: NuvrelNote,
  incoming: NuvrelNote,
  currentBundle: NoteTextBundle,
  incomingBundle: NoteTextBundle,
): NoteTextBundle {
  const isFilled = (bundle: NoteTextBundle) => bundle.text !== "" || bundle.attachments.length > 0;
  if (isFilled(currentBundle) !== isFilled(incomingBundle))
    return isFilled(currentBundle) ? currentBundle : incomingBundle;
  return current.updatedAt > incoming.updatedAt ? currentBundle : incomingBundle;
}

/**
 * One note out of two that started from the same base. Text with its formatting and attachments is one value,
 * the drawings are another: where both sides changed one and `joins` doesn't keep both, a single side's version is
 * taken whole.
 */
export function reconcileStaleNote(
  base: NuvrelNote,
  current: NuvrelNote,
  incoming: NuvrelNote,
  joins?: NoteJoins,
): NuvrelNote {
  const isSaved = joins?.savedId === base.id;
  if (!isSaved && deepEqualSameKeys(incoming, base)) return current;
  if (deepEqualSameKeys(current, base)) return incoming;
  if (current.id !== base.id || incoming.id !== base.id) {
    // The side that has another note by now replaced this one.
    if (incoming.id === base.id) return current;
    if (current.id === base.id) return incoming;
    return chooseNonDestructiveNote(current, incoming);
  }
  const { richText: _, layout: __, ...fields } = incoming;
  const before = isSaved ? emptyNote(base) : base;
  const bundle = mergeTexts({ base, current, incoming }, before, joins);
  const drawings = mergeChangedValue(before.drawings, current.drawings, incoming.drawings, (ours, theirs) => {
    const joined = joins?.joinDrawings({ base: before, current, incoming });
    if (joined) return joined;
    if (ours.length > 0 !== theirs.length > 0) return ours.length > 0 ? ours : theirs;
    return current.updatedAt > incoming.updatedAt ? ours : theirs;
  });
  const layout = mergeChangedValue(base.layout, current.layout, incoming.layout, chooseIncoming);
  const merged: NuvrelNote = {
    ...fields,
    ...bundle,
    drawings,
    color: mergeChangedValue(base.color, current.color, incoming.color, chooseIncoming),
    createdAt: Math.min(base.createdAt, current.createdAt, incoming.createdAt),
    updatedAt: Math.max(current.updatedAt, incoming.updatedAt),
  };
  // An absent field and one without a value are not the same document.
  if (layout !== undefined) merged.layout = layout;
  return merged;
}

function mergeTexts(notes: NoteVersions, start: NuvrelNote, joins: NoteJoins | undefined): NoteTextBundle {
  const { base, current, incoming } = notes;
  const [before, ours, theirs] = [start, current, incoming].map(noteTextBundle) as [
    NoteTextBundle,
    NoteTextBundle,
    NoteTextBundle,
  ];
  const isChangedByBoth =
    start !== base || (!deepEqualSameKeys(ours, before) && !deepEqualSameKeys(theirs, before));
  // Two who write the same letter write two.
  const joined = isChangedByBoth ? joins?.joinTexts(notes) : null;
  return (
    joined ??
    mergeChangedValue(before, ours, theirs, () =>
      joins?.lostIds?.has(base.id) ? ours : chooseContentBundle(current, incoming, ours, theirs),
    )
  );
}

/** The current order, then pins that only the incoming side has. A change on one side outlives a deletion. */
export const reconcileStalePins = (
  basePins: readonly NuvrelNote[],
  currentPins: NuvrelNote[],
  incomingPins: readonly NuvrelNote[],
  joins?: NoteJoins,
): NuvrelNote[] =>
  incomingPins === basePins
    ? currentPins
    : mergeChangedList(basePins, currentPins, incomingPins, (base, current, incoming) =>
        base
          ? reconcileStaleNote(base, current, incoming, joins)
          : reconcileUnknownStaleNote(current, incoming),
      );

/**
 * Merges a submission into the room's document, given the document from which the submission started. What
 * either side wrote and the merged notes have no place for stays as a conflict pin. The version is the
 * submission's; the caller sets the new one.
 */
export function reconcileStaleDocument(
  current: LiveDocument,
  incoming: LiveDocument,
  base: LiveDocument,
  joins?: NoteJoins,
): LiveDocument {
  const savedByIncoming = incoming.pins.find((pin) => pin.id === current.live.id);
  const isSavedByCurrent = current.pins.some((pin) => pin.id === incoming.live.id);
  if (savedByIncoming && isSavedByCurrent) {
    // One side exchanged its live note with a pin. Seen from its choice, each note has the same place on both.
    const liveId = base.live.id === current.live.id ? incoming.live.id : current.live.id;
    return reconcileStaleDocument(
      exchangeLiveNote(current, liveId),
      exchangeLiveNote(incoming, liveId),
      base,
      joins,
    );
  }
  if (current.live.id === incoming.live.id && base.live.id !== current.live.id) {
    const exchanged = exchangeLiveNote(base, current.live.id);
    if (exchanged !== base) return reconcileStaleDocument(current, incoming, exchanged, joins);
  }

  // Both saved the live note and have written in the same new one since.
  const isNewOnBoth = current.live.id === incoming.live.id && base.live.id !== current.live.id;
  const baseLive = joins && isNewOnBoth ? emptyNote(current.live) : base.live;
  const joinedIds = new Set<string>();
  const watchedJoins = joins && {
    ...joins,
    joinTexts(notes: NoteVersions) {
      const joined = joins.joinTexts(notes);
      if (joined) joinedIds.add(notes.base.id);
      return joined;
    },
  };
  const live = ((): NuvrelNote => {
    if (savedByIncoming) return incoming.live;
    if (isSavedByCurrent) return current.live;
    return reconcileStaleNote(baseLive, current.live, incoming.live, watchedJoins);
  })();
  const incomingPins = isSavedByCurrent ? [...incoming.pins, incoming.live] : incoming.pins;
  const isSavedSinceBase = joins !== undefined && isSavedByCurrent && base.live.id === incoming.live.id;
  const isSavedByBoth = [current, incoming].every(({ pins }) => pins.some(({ id }) => id === base.live.id));
  const basePins = isSavedSinceBase || isSavedByBoth ? [...base.pins, base.live] : base.pins;
  let pins = reconcileStalePins(basePins, current.pins, incomingPins, watchedJoins);
  if (savedByIncoming) {
    // What the current side wrote in the live note meanwhile goes into the pin that it has become.
    const origin = findNote(base, current.live.id) ?? current.live;
    const saved = reconcileStaleNote(origin, current.live, savedByIncoming, watchedJoins);
    const isListed = pins.some((pin) => pin.id === saved.id);
    pins = isListed ? pins.map((pin) => (pin.id === saved.id ? saved : pin)) : [...pins, saved];
  }

  const candidate = reconcileStaleNote(base.active, current.active, incoming.active);
  const merged = normalizeTimerOff({
    ...incoming,
    ...mergeTimer(base, current, incoming),
    active: chooseActiveNote(current, incoming, candidate, { live, pins }),
    live,
    pins,
    defaultColor: mergeChangedValue(
      base.defaultColor,
      current.defaultColor,
      incoming.defaultColor,
      chooseIncoming,
    ),
  });
  return keepDroppedContent(merged, base, [current, incoming], joinedIds, joins);
}

/** The note as it was before anybody wrote in it. */
function emptyNote({ richText: _, ...note }: NuvrelNote): NuvrelNote {
  return { ...note, text: "", attachments: [], drawings: [] };
}

type Timer = Pick<LiveDocument, "autoClearSeconds" | "autoClearDeadline">;

/** Interval and deadline belong together. Where both sides changed them, off wins, then the incoming side. */
function mergeTimer(base: Timer, current: Timer, incoming: Timer): Timer {
  const isChanged = (timer: Timer) =>
    timer.autoClearSeconds !== base.autoClearSeconds || timer.autoClearDeadline !== base.autoClearDeadline;
  const isTurnedOff = isChanged(current) && current.autoClearSeconds === 0;
  const { autoClearSeconds, autoClearDeadline } = isChanged(incoming) && !isTurnedOff ? incoming : current;
  return { autoClearSeconds, autoClearDeadline };
}
