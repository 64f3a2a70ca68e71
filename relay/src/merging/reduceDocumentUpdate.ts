import {
  AUTO_CLEAR_IDLE_MS,
  applyCreatorOwnership,
  applyOfflineTimerOffRecovery,
  applyPinTombstones,
  type DocumentUpdateMessage,
  deepEqualSameKeys,
  findNote,
  getAutoClearSeconds,
  healGeneratedEmptyConflictPins,
  healScopeConflictPins,
  isValidChangedDocument,
  type LiveDocument,
  MAX_SYNC_PINS,
  mergePinTombstonesStrict,
  type NoteJoins,
  type NuvrelNote,
  type RoomDocumentState,
  reconcileProtectedRestoredPins,
  reconcileStaleDocument,
  reconcileUnknownStaleDocument,
  startJoinedTimer,
  trustPins,
} from "@vantorel/protocol";
import { joinContinuedNotes } from "./continuedNotes.js";
import { archiveHomelessContent, dropKeptPins } from "./deletedPins.js";
import { findBase, type StartedSubmission } from "./findBase.js";
import { fitIntoRoom } from "./fitIntoRoom.js";
import { JoinedTexts, type SettledSubmission, type WritingPlace } from "./joinedTexts.js";
import type { MergingInput, MergingRoom } from "./submissions.js";
import { ALONE, authorOf } from "./textHistory.js";

/** What a submission changes in the room. The history is the room's list itself, unless an entry was taken back or added. */
type SettledRoom = Pick<
  RoomDocumentState,
  "document" | "deletedPinIds" | "protectedRestoredPins" | "autoDeletedNotes"
>;

/** What the room becomes when it takes a submission. */
export interface DocumentUpdate extends SettledRoom, SettledSubmission {
  /** The sender wrote in the note that it has open. */
  isTextEdit: boolean;
  /** Something of it found no place on a full board. */
  isBoardFull: boolean;
}

/** Tells the sender why the room didn't take a document, and what to do. */
export const BOARD_IS_FULL = "The pin board is full. Delete some pins to sync your latest changes.";

/**
 * Merges a submitted document into the room's. Changes nothing; a refusal is a text for the sender. Throws when the merged
 * document exceeds the limits.
 */
export function reduceDocumentUpdate(
  input: MergingInput,
  now: number,
  computer = ALONE,
  place?: WritingPlace,
): DocumentUpdate | { refusal: string } {
  const { room, message } = input;
  const start = findBase(input);
  const texts = new JoinedTexts(start, authorOf(computer, start.base && message.clientId), place);
  const sides = [start.current, start.submitted];
  const merged = startJoinedTimer(mergeSubmission(room, start, texts, now), sides, now);
  const settled = settleDocument(room, message, start, merged, texts, now);
  if (settled.document.pins.length > MAX_SYNC_PINS) return { refusal: BOARD_IS_FULL };
  // All but joined pins have been tested on their way in.
  if (!isValidChangedDocument(settled.document, trustPins(room.document.pins, message.document.pins)))
    throw new Error("Lossless document reconciliation exceeds safe synchronization bounds.");
  return {
    ...settled,
    ...texts.settle(settled.document),
    isBoardFull: texts.homeless.length > 0,
    isTextEdit: isTextEdit(start.current, start.submitted.active),
  };
}

/** What both the room and the client have written. */
function mergeSubmission(
  room: MergingRoom,
  { current, submitted, base, deletedPinIds, recovered }: StartedSubmission,
  joins: NoteJoins,
  now: number,
): LiveDocument {
  // Deleted pins may still be there: text that the merge put into one of them would go with it.
  const remaining = applyPinTombstones(current, deletedPinIds);
  if (!base)
    return reconcileUnknownStaleDocument(
      ...joinContinuedNotes(remaining, submitted),
      deletedPinIds,
      room.autoDeletedNotes,
    );
  const merged = deepEqualSameKeys(base, remaining)
    ? submitted
    : reconcileStaleDocument(remaining, submitted, base, joins);
  return recovered ? applyOfflineTimerOffRecovery(current, merged, submitted, base, recovered, now) : merged;
}

/** The merged document with what the room knows better than any client: creators, deletions, the clock. */
function settleDocument(
  room: MergingRoom,
  message: DocumentUpdateMessage,
  { current, incoming, base, deletedPinIds, recovered, renames }: StartedSubmission,
  merged: LiveDocument,
  { homeless, leaveOut }: JoinedTexts,
  now: number,
): SettledRoom {
  let next = applyCreatorOwnership(current, merged, message.clientId);
  next = applyPinTombstones(next, deletedPinIds);
  const { pins, protectedRestoredPins } = reconcileProtectedRestoredPins(room, next, deletedPinIds);
  if (pins !== next.pins) next = { ...next, pins };

  const scopeHealed = healScopeConflictPins(next);
  const healed = healGeneratedEmptyConflictPins(scopeHealed.document);
  for (const id of [...scopeHealed.removedPinIds, ...healed.removedPinIds]) protectedRestoredPins.delete(id);
  if (healed.removedPinIds.length > 0)
    deletedPinIds = mergePinTombstonesStrict(deletedPinIds, healed.removedPinIds);
  next = fitIntoRoom(healed.document, current, leaveOut);

  const change = { current, incoming, base, next, deletedPinIds, homeless };
  const history = dropKeptPins(archiveHomelessContent(room, change, now), renames, change);
  // The live note, when it was saved and found no place: others would keep it where nobody sees it.
  const isLiveGone = homeless.length > 0 && !findNote(next, current.live.id);
  return {
    document: {
      ...stampActiveNote(next, now),
      ...readDeadline(next, message, now),
      version: room.document.version + 1,
    },
    deletedPinIds: isLiveGone ? mergePinTombstonesStrict(deletedPinIds, [current.live.id]) : deletedPinIds,
    protectedRestoredPins,
    autoDeletedNotes: recovered ? history.filter((entry) => entry !== recovered) : history,
  };
}

function isTextEdit(current: LiveDocument, active: NuvrelNote): boolean {
  const known = findNote(current, active.id);
  return (
    known !== undefined && (known.text !== active.text || !deepEqualSameKeys(known.richText, active.richText))
  );
}

function stampActiveNote(document: LiveDocument, now: number): LiveDocument {
  const active = { ...document.active, updatedAt: now };
  if (document.live.id === active.id) return { ...document, active, live: active };
  return { ...document, active, pins: document.pins.map((pin) => (pin.id === active.id ? active : pin)) };
}

/** A client that names its interval leaves the clock to the relay. */
function readDeadline(
  document: LiveDocument,
  { autoClearIntervalMs }: DocumentUpdateMessage,
  now: number,
): Pick<LiveDocument, "autoClearDeadline"> {
  const isRunning =
    document.autoClearDeadline !== null && autoClearIntervalMs === getAutoClearSeconds(document) * 1000;
  return {
    autoClearDeadline: isRunning
      ? now + AUTO_CLEAR_IDLE_MS + autoClearIntervalMs
      : document.autoClearDeadline,
  };
}
