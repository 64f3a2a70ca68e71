import { normalizeTimerOff } from "../document/autoClear.js";
import type { AutoDeletedNote, LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { NoteColor, NuvrelNote } from "../note/types.js";
import { allocateConflictPin } from "./conflictPins.js";
import { addsContent } from "./droppedContent.js";
import { isSafeNoteExtension, sameNoteContent, sameNoteVisuals } from "./noteComparison.js";
import { chooseActiveNote, exchangeLiveNote } from "./noteRoles.js";

/** Which of two versions of a note stays when nobody knows what they both started from. */
export interface UnknownNoteResolution {
  note: NuvrelNote;
  winner: "current" | "incoming";
  /** The incoming version holds something of its own and must survive as a conflict pin. */
  preserveIncomingConflict: boolean;
}

/** Content wins over emptiness and an addition over what it adds to; else the current version stays. */
export function resolveUnknownNote(current: NuvrelNote, incoming: NuvrelNote): UnknownNoteResolution {
  const keepCurrent = (preserveIncomingConflict: boolean): UnknownNoteResolution => ({
    note: current,
    winner: "current",
    preserveIncomingConflict,
  });
  const takeIncoming: UnknownNoteResolution = {
    note: incoming,
    winner: "incoming",
    preserveIncomingConflict: false,
  };
  const incomingHasContent = hasNuvrelNoteContent(incoming);
  if (!hasNuvrelNoteContent(current)) return incomingHasContent ? takeIncoming : keepCurrent(false);
  if (!incomingHasContent) return keepCurrent(false);
  if (sameNoteContent(current, incoming)) return keepCurrent(!sameNoteVisuals(current, incoming));
  if (isSafeNoteExtension(current, incoming)) return takeIncoming;
  return keepCurrent(!isSafeNoteExtension(incoming, current));
}

export const reconcileUnknownStaleNote = (current: NuvrelNote, incoming: NuvrelNote): NuvrelNote =>
  resolveUnknownNote(current, incoming).note;

/**
 * All pins of both lists: the current order, each conflict pin after its pin, then what only the incoming list
 * holds. `elsewhere` are notes outside the lists whose ids no conflict pin may take.
 */
export function reconcileUnknownStalePins(
  currentPins: readonly NuvrelNote[],
  incomingPins: readonly NuvrelNote[],
  incomingDefaultColor: NoteColor,
  deletedPinIds: ReadonlySet<string>,
  elsewhere: readonly NuvrelNote[] = [],
): NuvrelNote[] {
  const known = new Map([...elsewhere, ...currentPins].map((note) => [note.id, note]));
  const remaining = new Map(incomingPins.map((pin) => [pin.id, pin]));
  const merged = new Map<string, NuvrelNote>();
  const findOccupied = (id: string) => merged.get(id) ?? remaining.get(id) ?? known.get(id);

  for (const pin of currentPins) {
    const theirs = remaining.get(pin.id);
    remaining.delete(pin.id);
    const resolution = theirs && resolveUnknownNote(pin, theirs);
    merged.set(pin.id, resolution?.note ?? pin);
    if (!theirs || !resolution?.preserveIncomingConflict || deletedPinIds.has(pin.id)) continue;
    const conflictPin = allocateConflictPin(theirs, incomingDefaultColor, findOccupied, deletedPinIds);
    if (conflictPin && !known.has(conflictPin.id)) merged.set(conflictPin.id, conflictPin);
  }
  for (const pin of remaining.values()) if (!merged.has(pin.id)) merged.set(pin.id, pin);
  return [...merged.values()];
}

/**
 * Merges a submission whose starting point is unknown. It can delete nothing, and what it holds differently
 * becomes a conflict pin. The version is the current document's; deleted pins are the caller's to remove. With the
 * room's `history`, text is kept that someone wrote in a live note whose id counts as deleted.
 */
export function reconcileUnknownStaleDocument(
  current: LiveDocument,
  incoming: LiveDocument,
  deletedPinIds: ReadonlySet<string>,
  history?: readonly AutoDeletedNote[],
): LiveDocument {
  const currentIsSaved = incoming.pins.some((pin) => pin.id === current.live.id);
  const incomingIsSaved = current.pins.some((pin) => pin.id === incoming.live.id);
  const isOldCopy =
    deletedPinIds.has(incoming.live.id) && isCopyOfDeleted(current.live, incoming.live, history);
  const wasEmptied = !hasNuvrelNoteContent(current.live) && hasNuvrelNoteContent(incoming.live);
  const incomingIsDeleted = isOldCopy && (incoming.live.id !== current.live.id || wasEmptied);
  // The current live note can neither give way to such a note nor lie on the board besides: it stays live.
  if (currentIsSaved && (incomingIsSaved || incomingIsDeleted)) {
    const exchanged = exchangeLiveNote(incoming, current.live.id);
    return reconcileUnknownStaleDocument(current, exchanged, deletedPinIds, history);
  }

  const resolution = ((): UnknownNoteResolution => {
    if (incomingIsDeleted || incomingIsSaved)
      return { note: current.live, winner: "current", preserveIncomingConflict: false };
    if (currentIsSaved) return { note: incoming.live, winner: "incoming", preserveIncomingConflict: false };
    return recoverVisuals(current, incoming) ?? resolveUnknownNote(current.live, incoming.live);
  })();
  const live = resolution.note;

  const pins = reconcileUnknownStalePins(
    currentIsSaved ? [...current.pins, current.live] : current.pins,
    incomingIsSaved ? [...incoming.pins, incoming.live] : incoming.pins,
    incoming.defaultColor,
    deletedPinIds,
    [current.live, live],
  );
  if (resolution.preserveIncomingConflict && !isOldCopy) {
    const occupied = new Map([current.live, live, ...pins].map((note) => [note.id, note]));
    const findOccupied = (id: string) => occupied.get(id);
    const conflictPin = allocateConflictPin(
      incoming.live,
      incoming.defaultColor,
      findOccupied,
      deletedPinIds,
    );
    if (conflictPin && !occupied.has(conflictPin.id)) pins.push(conflictPin);
  }

  const candidate = reconcileUnknownStaleNote(current.active, incoming.active);
  const isTimerOff = current.autoClearSeconds === 0 || incoming.autoClearSeconds === 0;
  return normalizeTimerOff({
    ...current,
    active: chooseActiveNote(current, incoming, candidate, { live, pins }),
    live,
    pins,
    autoClearSeconds: isTimerOff ? 0 : current.autoClearSeconds,
    defaultColor: resolution.winner === "incoming" ? incoming.defaultColor : current.defaultColor,
  });
}

/**
 * Whether a live note whose id counts as deleted holds only what was deleted. The timer deletes a live note by
 * emptying it, and people go on writing in it under the same id.
 */
function isCopyOfDeleted(
  current: NuvrelNote,
  incoming: NuvrelNote,
  history: readonly AutoDeletedNote[] | undefined,
): boolean {
  if (!history) return true;
  const archived = history.filter(({ note }) => note.id === incoming.id);
  if (archived.length > 0)
    return archived.some(
      ({ note, deletedAt }) =>
        sameNoteContent(note, incoming) ||
        (incoming.updatedAt <= deletedAt && !addsContent(incoming, [note])),
    );
  // The history has forgotten it. Only an emptied note tells when that was.
  if (incoming.id !== current.id) return true;
  return !hasNuvrelNoteContent(current) && incoming.updatedAt <= current.updatedAt;
}

/** A client that is ahead and changed only the look of the live note has its look taken over. */
function recoverVisuals(current: LiveDocument, incoming: LiveDocument): UnknownNoteResolution | null {
  const [ours, theirs] = [current.live, incoming.live];
  const isRecovery =
    incoming.version > current.version &&
    ours.id === theirs.id &&
    sameNoteContent(ours, theirs) &&
    !sameNoteVisuals(ours, theirs);
  if (!isRecovery) return null;
  const { layout: _, ...kept } = ours;
  const updatedAt = Math.max(ours.updatedAt, theirs.updatedAt);
  const note: NuvrelNote = { ...kept, color: theirs.color, updatedAt };
  if (theirs.layout !== undefined) note.layout = theirs.layout;
  return { note, winner: "incoming", preserveIncomingConflict: false };
}
