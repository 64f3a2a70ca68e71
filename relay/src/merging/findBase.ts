import {
  type AutoDeletedNote,
  applyPinTombstones,
  composeRenames,
  createNoteFinder,
  type DocumentUpdateMessage,
  findNote,
  findOfflineTimerOffRecovery,
  type LiveDocument,
  mergePinTombstonesStrict,
  NO_RENAMES,
  type NoteRenames,
  type NuvrelNote,
  normalizeTimerOff,
  renameKeys,
  renameNotes,
} from "@vantorel/protocol";
import { findNoteRenames, findUnreadNotes } from "./noteRenames.js";
import type { BaseLetters, MergingInput, MergingRoom } from "./submissions.js";
import { followNote, renameTexts, type TextHistory } from "./textHistory.js";

/** A submission and what it started from. All documents call each note by the same id. */
export interface StartedSubmission {
  current: LiveDocument;
  /** Without the pins that count as deleted. */
  submitted: LiveDocument;
  /** With them, as the client sent it. */
  incoming: LiveDocument;
  base?: LiveDocument;
  /** The base is what the client submitted last, so it surely knows all that it has typed. */
  isContinued: boolean;
  /** The live note of the base, where the client saves it and the timer has cleared it. */
  savedId: string | undefined;
  baseLetters: BaseLetters;
  textHistory: TextHistory;
  /** The ids that notes get with this submission. */
  renames: NoteRenames;
  /** Notes that the client knows by another id until it has the answer. */
  clientRenames: NoteRenames;
  /** All deletions of the room, with those of this submission. */
  deletedPinIds: ReadonlySet<string>;
  /** What the timer had cleared while the client, offline, had switched it off. */
  recovered: AutoDeletedNote | null;
}

/**
 * Finds what the client started from: what it submitted last, if nobody has answered that yet, else the base that it
 * sent, else the room's own document of that version.
 */
export function findBase({
  room,
  message,
  last,
  moved = NO_RENAMES,
  joined = NO_RENAMES,
}: MergingInput): StartedSubmission {
  const unanswered = last?.document.version === message.document.version ? last : undefined;
  const ownIds = unanswered?.renames ?? NO_RENAMES;
  const sent = renameNotes(normalizeTimerOff(message.document), ownIds);
  const { baseDocument, unknownBase } = message;
  // A member of the group may have it from there, where versions are counted apart. What the room lacks of it may be nowhere else.
  const isUnknown = unknownBase || (baseDocument && baseDocument.version > room.document.version);
  const sentBase =
    baseDocument && !isUnknown ? renameNotes(normalizeTimerOff(baseDocument), ownIds) : undefined;
  const startedFrom =
    unanswered?.document ?? sentBase ?? (isUnknown ? undefined : room.documentHistory.get(sent.version));

  const deletedPinIds = findDeletions(room, message, startedFrom, moved);
  // What the client began with, though what it started from lacks it.
  const forgotten = unanswered && sentBase ? findForgottenNotes(unanswered.document, sentBase, sent) : [];
  const restored = startedFrom ? findRestoredPins(room, startedFrom, sent) : [];
  const missing = [...forgotten, ...restored];
  const known =
    startedFrom && missing.length > 0
      ? { ...startedFrom, pins: [...missing, ...startedFrom.pins] }
      : startedFrom;

  const recovered = sentBase && known ? findOfflineTimerOffRecovery(room, sent, known) : null;
  const renames: NoteRenames = recovered ? NO_RENAMES : findNoteRenames(room, sent, known, deletedPinIds);
  const base = known && renameNotes(known, renames);
  const incoming = renameNotes(sent, renames);
  const submitted = applyPinTombstones(incoming, deletedPinIds);
  const dropped = base ? findDroppedPins(room, base, submitted) : [];
  const allDeleted = dropped.length > 0 ? mergePinTombstonesStrict(deletedPinIds, dropped) : deletedPinIds;
  const unread = base ? findUnreadNotes(room, room.document, incoming, base, allDeleted) : NO_RENAMES;
  const roomRenames = unread.size > 0 ? new Map([...unread, ...renames]) : renames;
  const current = renameNotes(room.document, roomRenames);
  const textHistory = renameTexts(room.textHistory, room.document, roomRenames, room.document.version + 1);
  const originVersion = unanswered?.originVersion ?? base?.version ?? -1;
  // What is still as it was in that version has the letters that it had there. One from the history has others.
  const origin = room.documentHistory.get(originVersion);
  const changed = forgotten.filter(({ id, text }) => !origin || findNote(origin, id)?.text !== text);
  const unknown = [...changed, ...restored];
  const own = [...(unanswered?.letters ?? []), ...unknown.map(({ id }) => [id, null] as const)];
  const clientRenames = composeRenames(composeRenames(joined, ownIds), renames);
  // In that version the notes had the ids by which the client still calls them.
  const renamed = [...composeRenames(moved, clientRenames)].flatMap(([formerId, id]) => {
    const { letters } = followNote(room.textHistory, formerId, originVersion);
    return letters ? [[id, letters] as const] : [];
  });
  return {
    current,
    submitted,
    incoming,
    base,
    isContinued: unanswered !== undefined,
    savedId: startedFrom && isSavedWhileCleared(room, startedFrom, sent) ? base?.live.id : undefined,
    baseLetters: {
      letters: new Map([...renamed, ...renameKeys(new Map(own), renames)]),
      originVersion,
    },
    textHistory,
    renames: roomRenames,
    clientRenames,
    deletedPinIds: allDeleted,
    recovered,
  };
}

/** Who saves the live note wants to keep it, and may do so in the moment when the timer clears it. */
function isSavedWhileCleared(
  { autoDeletedNotes }: MergingRoom,
  { autoClearDeadline, live }: LiveDocument,
  { pins }: LiveDocument,
): boolean {
  const isCleared = autoDeletedNotes.some(
    ({ note, deletedAt, deletionReason }) =>
      note.id === live.id &&
      deletionReason !== "manual" &&
      autoClearDeadline !== null &&
      deletedAt >= autoClearDeadline,
  );
  return isCleared && pins.some(({ id }) => id === live.id);
}

/** Who restores a pin has it at once, and may write in it before the relay's answer has come. */
const findRestoredPins = (
  { protectedRestoredPins, documentHistory }: MergingRoom,
  startedFrom: LiveDocument,
  sent: LiveDocument,
): NuvrelNote[] =>
  [...protectedRestoredPins].flatMap(([id, version]) => {
    // They are protected for as long as they are saved, but only the last versions are known: so it's hardly ever looked for.
    const restored = documentHistory.get(version)?.pins.find((pin) => pin.id === id);
    return restored && findNote(sent, id) && !findNote(startedFrom, id) ? [restored] : [];
  });

/**
 * Notes that the last submission lacks though the client still has them. Either they have left the history for good, and with that what
 * the room remembers (`rooms/forgetDeletedNotes.ts`), and somebody may have brought one back; or one window has deleted a pin while its
 * other one was writing there.
 */
function findForgottenNotes(
  last: LiveDocument,
  { live, pins }: LiveDocument,
  sent: LiveDocument,
): NuvrelNote[] {
  const [findLast, findSent] = [createNoteFinder(last), createNoteFinder(sent)];
  return [live, ...pins].filter(({ id }, place) => !findLast(id, place) && findSent(id, place));
}

/**
 * All deletions of the room, with those that the message decides. Clients repeat all that they know, so one that is older than
 * the restoration of the pin from the history is no decision against it. Nor is one against a pin that has another id by now,
 * unless the client started from that pin: it may have stayed since, as somebody was writing there.
 */
function findDeletions(
  room: MergingRoom,
  { document, deletedPinIds = [] }: DocumentUpdateMessage,
  startedFrom: LiveDocument | undefined,
  moved: NoteRenames,
): ReadonlySet<string> {
  const decided = deletedPinIds.map((id) => {
    const present = room.deletedPinIds.has(id) ? undefined : moved.get(id);
    return present !== undefined && startedFrom && findNote(startedFrom, present) ? present : id;
  });
  return mergePinTombstonesStrict(
    room.deletedPinIds,
    decided.filter((id) => (room.protectedRestoredPins.get(id) ?? 0) <= document.version),
  );
}

/** The pins that the client had and has no more: it has deleted them. */
function findDroppedPins(
  { protectedRestoredPins }: MergingRoom,
  base: LiveDocument,
  submitted: LiveDocument,
): string[] {
  if (base.pins === submitted.pins) return [];
  const kept = new Set([submitted.live.id, ...submitted.pins.map((pin) => pin.id)]);
  return base.pins.map(({ id }) => id).filter((id) => !kept.has(id) && !protectedRestoredPins.has(id));
}
