import type { LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { NoteColor, NuvrelNote } from "../note/types.js";
import { allocateConflictPin, allocateUnknownConflictPin } from "./conflictPins.js";
import { isSafeNoteExtension, sameNoteContent, sameNoteVisuals } from "./noteComparison.js";
import { chooseActiveNote, exchangeLiveNote } from "./noteRoles.js";
import { normalizeTimerOff } from "./timerOff.js";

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
    if (!theirs || !resolution?.preserveIncomingConflict) continue;
    const conflictPin = allocateConflictPin(theirs, incomingDefaultColor, findOccupied, deletedPinIds);
    if (conflictPin && !known.has(conflictPin.id)) merged.set(conflictPin.id, conflictPin);
  }
  for (const pin of remaining.values()) if (!merged.has(pin.id)) merged.set(pin.id, pin);
  return [...merged.values()];
}

/**
 * Merges a submission whose starting point is unknown. It can delete nothing, and what it holds differently
 * becomes a conflict pin. The version is the current document's; deleted pins are the caller's to remove.
 */
export function reconcileUnknownStaleDocument(
  current: LiveDocument,
  incoming: LiveDocument,
  deletedPinIds: ReadonlySet<string>,
): LiveDocument {
  const currentIsSaved = incoming.pins.some((pin) => pin.id === current.live.id);
  const incomingIsSaved = current.pins.some((pin) => pin.id === incoming.live.id);
  const incomingIsDeleted = isDeletedLiveNote(current.live, incoming.live, deletedPinIds);
  // The current live note can neither give way to such a note nor lie on the board besides: it stays live.
  if (currentIsSaved && (incomingIsSaved || incomingIsDeleted))
    return reconcileUnknownStaleDocument(current, exchangeLiveNote(incoming, current.live.id), deletedPinIds);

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
  if (resolution.preserveIncomingConflict) {
    const occupied = [current.live, live, ...pins];
    const conflictPin = allocateUnknownConflictPin(
      incoming.live,
      incoming.defaultColor,
      occupied,
      deletedPinIds,
    );
    if (conflictPin && !occupied.includes(conflictPin)) pins.push(conflictPin);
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

/** Whether the incoming live note went to the history: it may not come back under its old id. */
function isDeletedLiveNote(
  current: NuvrelNote,
  incoming: NuvrelNote,
  deletedPinIds: ReadonlySet<string>,
): boolean {
  if (!deletedPinIds.has(incoming.id)) return false;
  return incoming.id !== current.id || (!hasNuvrelNoteContent(current) && hasNuvrelNoteContent(incoming));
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
