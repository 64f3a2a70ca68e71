import {
  type AutoDeletedNote,
  applyPinTombstones,
  type DocumentUpdateMessage,
  findNote,
  findOfflineTimerOffRecovery,
  type LiveDocument,
  mergePinTombstonesStrict,
  type NuvrelNote,
  normalizeTimerOff,
  type RoomDocumentState,
  type WrittenText,
} from "@vantorel/protocol";
import { findNoteRenames, findSameLiveNote, type NoteRenames, renameNotes } from "./reusedNoteIds.js";
import { findOrigin, findWritten, type Submission } from "./submissions.js";
import type { TextHistory, TextOrigin } from "./textHistory.js";

/** The part of a room that a submission is merged into. */
export interface MergingRoom extends Readonly<RoomDocumentState> {
  readonly textHistory: TextHistory;
}

/** A submission and what it started from. All documents call each note by the same id. */
export interface StartedSubmission {
  current: LiveDocument;
  submitted: LiveDocument;
  /** As the client sent it, deleted pins included. */
  incoming: LiveDocument;
  base?: LiveDocument;
  /** What the client gave as its base; it may have submitted more since. */
  sentBase?: LiveDocument;
  /** The version of the room's document from which the base has its texts, but for those that `originOf` knows better. */
  originVersion?: number;
  originOf(noteId: string): TextOrigin | undefined;
  /** Of all other notes, `originOf` has nothing but the version, and `writtenOf` nothing at all. */
  toldNoteIds: ReadonlySet<string>;
  /** What the client has written of that note of the base. */
  writtenOf(note: NuvrelNote): WrittenText;
  renames: NoteRenames;
  /** The deletions that the message decides. */
  decidedDeletions: ReadonlySet<string>;
  /** All deletions of the room, with those of this submission. */
  deletedPinIds: Set<string>;
  /** What the timer had cleared while the client, offline, had switched it off. */
  recovered: AutoDeletedNote | null;
}

/**
 * Finds what the client started from: what it submitted last, if nobody has answered that yet, else the base that it
 * sent, else the room's own document of that version.
 */
export function findBase(
  room: MergingRoom,
  message: DocumentUpdateMessage,
  last: Submission | undefined,
): StartedSubmission {
  const decidedDeletions = findDecidedDeletions(room, message);
  let deletedPinIds = mergePinTombstonesStrict(room.deletedPinIds, decidedDeletions);
  const goesOn = last?.document.version === message.document.version;
  const sent = renameNotes(normalizeTimerOff(message.document), (goesOn && last.renames) || new Map());
  const sentBase = message.baseDocument && normalizeTimerOff(message.baseDocument);
  const startedFrom =
    (goesOn ? last.document : sentBase) ??
    (message.unknownBase ? undefined : room.documentHistory.get(sent.version));
  const missing = new Map([
    ...(goesOn && sentBase ? findForgottenNotes(last.document, sentBase, deletedPinIds) : []),
    ...(startedFrom ? findRestoredPins(room, startedFrom, sent) : []),
  ]);
  const known =
    startedFrom && missing.size > 0
      ? { ...startedFrom, pins: [...Array.from(missing.values(), ({ note }) => note), ...startedFrom.pins] }
      : startedFrom;

  const recovered = sentBase ? findOfflineTimerOffRecovery(room, sent, sentBase) : null;
  const renames: NoteRenames = recovered
    ? new Map()
    : new Map([...findSameLiveNote(room, sent, known), ...findNoteRenames(room, sent, known, deletedPinIds)]);
  const base = known && renameNotes(known, renames);
  const incoming = renameNotes(sent, renames);
  const submitted = applyPinTombstones(incoming, deletedPinIds);
  const missingOrigins = new Map(Array.from(missing, ([id, { origin }]) => [renames.get(id) ?? id, origin]));
  if (base) {
    const dropped = findDroppedPins(room, base, submitted, decidedDeletions);
    if (dropped.length > 0) deletedPinIds = mergePinTombstonesStrict(deletedPinIds, dropped);
  }
  return {
    current: renameNotes(room.document, renames),
    submitted,
    incoming,
    base,
    sentBase: sentBase && renameNotes(sentBase, renames),
    originVersion: goesOn ? last.originVersion : base?.version,
    originOf(noteId) {
      if (missingOrigins.has(noteId)) return missingOrigins.get(noteId);
      return goesOn ? findOrigin(last, noteId) : base && { version: base.version };
    },
    toldNoteIds: new Set([
      ...missingOrigins.keys(),
      ...((goesOn && last.origins.keys()) || []),
      ...(last?.written.keys() ?? []),
    ]),
    writtenOf(note) {
      if (goesOn) return last.written.get(note.id) ?? [];
      return base ? findWritten(room.textHistory, last, note, base.version) : [];
    },
    renames: new Map([
      ...Array.from((goesOn && last.renames) || [], ([from, to]) => [from, renames.get(to) ?? to] as const),
      ...renames,
    ]),
    decidedDeletions,
    deletedPinIds,
    recovered,
  };
}

/** By its id, a note that the client began with, though what it started from lacks it. Some have no known origin. */
type MissingNote = [noteId: string, { note: NuvrelNote; origin?: TextOrigin }];

/**
 * Who restores a pin has it at once, and may write in it before the relay's answer has come. So what the client started
 * from lacks the pin that it began with: the restored one.
 */
function findRestoredPins(
  { protectedRestoredPins, documentHistory }: MergingRoom,
  startedFrom: LiveDocument,
  sent: LiveDocument,
): MissingNote[] {
  return [...protectedRestoredPins].flatMap(([id, version]) => {
    const isMissing = findNote(sent, id) && !findNote(startedFrom, id);
    const note = isMissing && documentHistory.get(version)?.pins.find((pin) => pin.id === id);
    return note ? [[id, { note, origin: { version } }]] : [];
  });
}

/**
 * Notes that count as deleted, so that the last submission was taken without them. Yet the client still has them, and
 * somebody else may have brought one back: then it goes on from its own copy.
 */
const findForgottenNotes = (
  last: LiveDocument,
  { live, pins }: LiveDocument,
  deletedPinIds: ReadonlySet<string>,
): MissingNote[] =>
  [live, ...pins]
    .filter(({ id }) => deletedPinIds.has(id) && !findNote(last, id))
    .map((note) => [note.id, { note }]);

/**
 * The deletions that the message decides. Clients repeat all deletions they know, so one that is older than the
 * restoration of the pin from the history is no decision against it. One that the room has noted since is.
 */
function findDecidedDeletions(
  room: MergingRoom,
  { document, deletedPinIds = [] }: DocumentUpdateMessage,
): Set<string> {
  const restored = room.protectedRestoredPins;
  const deletedAgain = [...restored.keys()].filter((id) => room.deletedPinIds.has(id));
  return new Set([
    ...deletedPinIds.filter((id) => (restored.get(id) ?? 0) <= document.version),
    ...deletedAgain,
  ]);
}

/** The pins that the client had and has no more: it has deleted them. */
function findDroppedPins(
  { protectedRestoredPins }: MergingRoom,
  base: LiveDocument,
  submitted: LiveDocument,
  decidedDeletions: ReadonlySet<string>,
): string[] {
  if (base.pins === submitted.pins) return [];
  const kept = new Set([submitted.live.id, ...submitted.pins.map((pin) => pin.id)]);
  return base.pins
    .map((pin) => pin.id)
    .filter((id) => !kept.has(id) && (decidedDeletions.has(id) || !protectedRestoredPins.has(id)));
}
