import {
  AUTO_CLEAR_IDLE_MS,
  type AutoDeletedNote,
  applyCreatorOwnership,
  applyOfflineTimerOffRecovery,
  applyPinTombstones,
  type DocumentUpdateMessage,
  deepEqualSameKeys,
  findOfflineTimerOffRecovery,
  getAutoClearSeconds,
  healGeneratedEmptyConflictPins,
  healScopeConflictPins,
  isValidLiveDocument,
  type LiveDocument,
  mergePinTombstonesStrict,
  type NuvrelNote,
  normalizeTimerOff,
  type RoomDocumentState,
  reconcileProtectedRestoredPins,
  reconcileStaleDocument,
  reconcileUnknownStaleDocument,
} from "@vantorel/protocol";
import { createNoteJoins, type Submitter } from "./createNoteJoins.js";
import { archiveUnseenContent } from "./deletedPins.js";
import { findNoteRenames, renameNotes } from "./reusedNoteIds.js";
import { findWrittenText, type WrittenText } from "./writingPlaces.js";

/** What the room becomes when it takes a submission. */
export interface DocumentUpdate {
  document: LiveDocument;
  deletedPinIds: Set<string>;
  protectedRestoredPins: Map<string, number>;
  /** The submission as it was merged: the base of this client's next one. */
  submitted: LiveDocument;
  /** The sender wrote in the note that it has open. */
  isTextEdit: boolean;
  /** What the sender changed in the text of that note. */
  written?: WrittenText;
  /** The room's list itself, unless an entry was taken back or added. */
  autoDeletedNotes: AutoDeletedNote[];
}

/**
 * Merges a submitted document into the room's. Changes nothing; a refusal is a text for the sender. Throws when the
 * merged document exceeds the limits.
 */
export function reduceDocumentUpdate(
  room: Readonly<RoomDocumentState>,
  message: DocumentUpdateMessage,
  submitter: Submitter,
  now: number,
): DocumentUpdate | { refusal: string } {
  const { baseDocument, unknownBase } = message;
  const { lastSubmitted } = submitter;
  if (baseDocument && baseDocument.version > room.document.version)
    return { refusal: "Document base version is invalid." };

  const { version } = room.document;
  const explicit = findDecidedDeletions(room, message);
  const sent = normalizeTimerOff(message.document);
  const sentBase = baseDocument && normalizeTimerOff(baseDocument);
  const knownBase =
    (lastSubmitted?.version === sent.version ? lastSubmitted : undefined) ??
    sentBase ??
    (unknownBase ? undefined : room.documentHistory.get(sent.version));

  let deletedPinIds = mergePinTombstonesStrict(room.deletedPinIds, explicit);
  const recovered = sentBase ? findOfflineTimerOffRecovery(room, sent, sentBase) : null;
  const renames = recovered
    ? new Map<string, string>()
    : findNoteRenames(room, sent, knownBase, deletedPinIds);
  const current = renameNotes(room.document, renames);
  const base = knownBase && renameNotes(knownBase, renames);
  const incoming = renameNotes(sent, renames);
  const submitted = applyPinTombstones(incoming, deletedPinIds);

  if (base) {
    const kept = new Set([submitted.live.id, ...submitted.pins.map((pin) => pin.id)]);
    const dropped = base.pins
      .map((pin) => pin.id)
      .filter((id) => !kept.has(id) && (explicit.has(id) || !room.protectedRestoredPins.has(id)));
    if (dropped.length > 0) deletedPinIds = mergePinTombstonesStrict(deletedPinIds, dropped);
  }

  // Deleted pins may still be there: text that the merge put into one of them would go with it.
  const remaining = applyPinTombstones(current, deletedPinIds);
  let written: WrittenText | undefined;
  const joins = createNoteJoins(submitter, base, submitted, (change) => {
    if (change.noteId === submitted.active.id) written = change;
  });
  let next = submitted;
  if (base) {
    if (!deepEqualSameKeys(base, remaining)) next = reconcileStaleDocument(remaining, submitted, base, joins);
  } else if (unknownBase || submitted.version !== version)
    next = reconcileUnknownStaleDocument(remaining, submitted, deletedPinIds, room.autoDeletedNotes);
  if (recovered && sentBase)
    next = applyOfflineTimerOffRecovery(current, next, submitted, sentBase, recovered, now);
  next = applyCreatorOwnership(current, next, message.clientId);
  next = applyPinTombstones(next, deletedPinIds);
  const { pins, protectedRestoredPins } = reconcileProtectedRestoredPins(room, next, explicit);
  if (pins !== next.pins) next = { ...next, pins };

  const scopeHealed = healScopeConflictPins(next);
  const healed = healGeneratedEmptyConflictPins(scopeHealed.document);
  for (const id of [...scopeHealed.removedPinIds, ...healed.removedPinIds]) protectedRestoredPins.delete(id);
  if (healed.removedPinIds.length > 0)
    deletedPinIds = mergePinTombstonesStrict(deletedPinIds, healed.removedPinIds);
  next = healed.document;

  const bases = [base, sentBase && renameNotes(sentBase, renames)].filter(
    (document) => document !== undefined,
  );
  const history = archiveUnseenContent(room, { current, incoming, bases, next, deletedPinIds }, now);
  if (!isValidLiveDocument(next))
    throw new Error("Lossless document reconciliation exceeds safe synchronization bounds.");
  return {
    document: { ...stampActiveNote(next, now), ...readDeadline(next, message, now), version: version + 1 },
    deletedPinIds,
    protectedRestoredPins,
    submitted,
    isTextEdit: isTextEdit(current, submitted.active),
    written: written ?? findWrittenText(room.document, next, submitted.active),
    autoDeletedNotes: recovered ? history.filter((entry) => entry !== recovered) : history,
  };
}

/**
 * The deletions that the message decides. Clients repeat all deletions they know, so one that is older than the
 * restoration of the pin from the history is no decision against it. One that the room has noted since is.
 */
function findDecidedDeletions(
  room: Readonly<RoomDocumentState>,
  { document, deletedPinIds = [] }: DocumentUpdateMessage,
): Set<string> {
  const restored = room.protectedRestoredPins;
  const deletedAgain = [...restored.keys()].filter((id) => room.deletedPinIds.has(id));
  return new Set([
    ...deletedPinIds.filter((id) => (restored.get(id) ?? 0) <= document.version),
    ...deletedAgain,
  ]);
}

function isTextEdit({ live, pins }: LiveDocument, active: NuvrelNote): boolean {
  const known = [live, ...pins].find((note) => note.id === active.id);
  return (
    known !== undefined && (known.text !== active.text || !deepEqualSameKeys(known.richText, active.richText))
  );
}

function stampActiveNote(document: LiveDocument, now: number): LiveDocument {
  const active = { ...document.active, updatedAt: now };
  const stamp = (note: NuvrelNote) => (note.id === active.id ? active : note);
  return { ...document, active, live: stamp(document.live), pins: document.pins.map(stamp) };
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
