import type { LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";
import { deepEqualSameKeys } from "../values/equality.js";
import { reconcileUnknownStaleNote } from "./baseless.js";
import { keepDroppedContent } from "./droppedContent.js";
import { type NoteTextBundle, noteTextBundle } from "./noteComparison.js";
import { chooseActiveNote, exchangeLiveNote } from "./noteRoles.js";
import { normalizeTimerOff } from "./timerOff.js";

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
 * the drawings are another: where both sides changed one, a single side's version is taken whole.
 */
export function reconcileStaleNote(base: NuvrelNote, current: NuvrelNote, incoming: NuvrelNote): NuvrelNote {
  if (deepEqualSameKeys(incoming, base)) return current;
  if (deepEqualSameKeys(current, base)) return incoming;
  if (current.id !== base.id || incoming.id !== base.id) {
    // The side that has another note by now replaced this one.
    if (incoming.id === base.id) return current;
    if (current.id === base.id) return incoming;
    return chooseNonDestructiveNote(current, incoming);
  }
  const { richText: _, layout: __, ...fields } = incoming;
  const bundle = mergeChangedValue(
    noteTextBundle(base),
    noteTextBundle(current),
    noteTextBundle(incoming),
    (ours, theirs) => chooseContentBundle(current, incoming, ours, theirs),
  );
  const drawings = mergeChangedValue(base.drawings, current.drawings, incoming.drawings, (ours, theirs) => {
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

/** The current order, then pins that only the incoming side has. A change on one side outlives a deletion. */
export function reconcileStalePins(
  basePins: readonly NuvrelNote[],
  currentPins: readonly NuvrelNote[],
  incomingPins: readonly NuvrelNote[],
): NuvrelNote[] {
  const baseById = new Map(basePins.map((pin) => [pin.id, pin]));
  const incomingById = new Map(incomingPins.map((pin) => [pin.id, pin]));
  const merged: NuvrelNote[] = [];
  const addUnlessDeleted = (pin: NuvrelNote) => {
    const base = baseById.get(pin.id);
    if (!base || !deepEqualSameKeys(pin, base)) merged.push(pin);
  };
  for (const pin of currentPins) {
    const base = baseById.get(pin.id);
    const incoming = incomingById.get(pin.id);
    incomingById.delete(pin.id);
    if (!incoming) addUnlessDeleted(pin);
    else
      merged.push(base ? reconcileStaleNote(base, pin, incoming) : reconcileUnknownStaleNote(pin, incoming));
  }
  for (const pin of incomingById.values()) addUnlessDeleted(pin);
  return merged;
}

/**
 * Merges a submission into the room's document, given the document from which the submission started. What
 * either side wrote and the merged notes have no place for stays as a conflict pin. The version is the
 * submission's; the caller sets the new one.
 */
export function reconcileStaleDocument(
  current: LiveDocument,
  incoming: LiveDocument,
  base: LiveDocument,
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
    );
  }
  if (current.live.id === incoming.live.id && base.live.id !== current.live.id) {
    const exchanged = exchangeLiveNote(base, current.live.id);
    if (exchanged !== base) return reconcileStaleDocument(current, incoming, exchanged);
  }

  const live = ((): NuvrelNote => {
    if (savedByIncoming) return incoming.live;
    if (isSavedByCurrent) return current.live;
    return reconcileStaleNote(base.live, current.live, incoming.live);
  })();
  const incomingPins = isSavedByCurrent ? [...incoming.pins, incoming.live] : incoming.pins;
  let pins = reconcileStalePins(base.pins, current.pins, incomingPins);
  if (savedByIncoming) {
    // What the current side wrote in the live note meanwhile goes into the pin that it has become.
    const origin = [base.live, ...base.pins].find((note) => note.id === current.live.id) ?? current.live;
    const saved = reconcileStaleNote(origin, current.live, savedByIncoming);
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
  return keepDroppedContent(merged, base, [current, incoming]);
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
