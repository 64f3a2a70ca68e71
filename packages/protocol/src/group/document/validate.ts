import { isAutoClearSeconds } from "../../document/autoClear.js";
import { fitsInMessage, MAX_SYNC_DOCUMENT_BYTES } from "../../document/documentSize.js";
import { isValidAutoDeletedNoteForSync } from "../../document/history.js";
import { isValidChangedDocument, MAX_SYNC_PINS } from "../../document/liveDocument.js";
import type { AutoDeletedNote, LiveDocument } from "../../document/types.js";
import { isNoteColor, isValidNoteLayoutForSync } from "../../note/appearance.js";
import { isValidDrawingPathForSync } from "../../note/drawing.js";
import { MAX_SYNC_DRAWINGS_PER_NOTE } from "../../note/limits.js";
import { isValidNuvrelNoteForSync } from "../../note/note.js";
import type { DrawingPath } from "../../note/types.js";
import {
  isAbsentOr,
  isBoolean,
  isBoundedIdentifier,
  isFiniteNonNegative,
  isRecord,
  isSha256Hex,
  isWholeNumber,
} from "../../values/primitives.js";
import { rememberEach } from "../../values/rememberEach.js";
import { jsonBytes, recordBytes } from "../delta/json.js";
import { once, type Rule } from "../once.js";
import type { GroupDocumentReplicaState, GroupDocumentView, ReplicatedNote } from "../records.js";
import { GroupDocumentReplicaError } from "./errors.js";
import { isReplicaIdentifier } from "./identities.js";
import { keepNavigation, readView } from "./materialize.js";
import { isIdle } from "./notes.js";
import {
  type CausalClock,
  compareVersion,
  type Dot,
  entryOf,
  hasSeen,
  MAX_GROUP_DOCUMENT_REPLICA_CONCURRENT_VALUES,
} from "./registers.js";
import { idSet, MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES } from "./tombstones.js";

export const MAX_GROUP_DOCUMENT_REPLICA_BYTES = MAX_SYNC_DOCUMENT_BYTES;
export const MAX_GROUP_DOCUMENT_REPLICA_ACTORS = 4096;
const MAX_DRAWING_IDS = 2 * MAX_SYNC_DRAWINGS_PER_NOTE;

/** Of a note's own depth, and of the records around it. */
const MAX_NESTING = 72;

const invalid = (message: string) => new GroupDocumentReplicaError(message);
const overLimit = (message: string) => new GroupDocumentReplicaError(message, "replica_limit");

function check(condition: boolean, message: string): asserts condition {
  if (!condition) throw invalid(message);
}

function checkRegister(register: unknown, clock: CausalClock, isValue: Rule): void {
  check(Array.isArray(register) && register.length > 0, "Invalid causal register.");
  if (register.length > MAX_GROUP_DOCUMENT_REPLICA_CONCURRENT_VALUES)
    throw overLimit("Concurrent value capacity reached.");
  const dots = new Set<string>();
  for (const version of register) {
    check(
      isRecord(version) &&
        isReplicaIdentifier(version.actor) &&
        isWholeNumber(version.counter, entryOf(clock, version.actor) ?? 0) &&
        version.counter > 0 &&
        isValue(version.value),
      "Invalid causal value.",
    );
    if (register.length > 1) dots.add(`${version.counter} ${version.actor}`);
  }
  if (register.length === 1) return;
  check(dots.size === register.length, "Duplicate causal dot.");
  const isOrdered = register.every(
    (version, index) => index === 0 || compareVersion(register[index - 1], version) < 0,
  );
  check(isOrdered, "Unordered causal register.");
}

const isTime = (value: unknown): boolean => isFiniteNonNegative(value, Number.MAX_VALUE);

const isTimer: Rule = (value) =>
  isRecord(value) &&
  isAutoClearSeconds(value.autoClearSeconds) &&
  (value.autoClearDeadline === null || (value.autoClearSeconds !== 0 && isTime(value.autoClearDeadline)));

const isMetadata: Rule = (value) =>
  isRecord(value) && isTime(value.createdAt) && isAbsentOr(value.createdByClientId, isReplicaIdentifier);

export const isContent = once(
  (value) =>
    isRecord(value) &&
    isValidNuvrelNoteForSync({
      id: "note",
      text: value.text,
      ...(value.richText !== undefined && { richText: value.richText }),
      attachments: value.attachments,
      drawings: [],
      color: null,
      createdAt: 0,
      updatedAt: 0,
    }),
);
const isDrawing = once(isValidDrawingPathForSync);
const isHistoryEntry = once(isValidAutoDeletedNoteForSync);

/** Of notes that were tested: under which id, and the newest write of each author, for which it takes a clock. */
const testedNotes = new WeakMap<object, { id: string; newest: readonly Dot[] }>();

/** Of thousands of notes, a letter changes one. */
function isTestedNote(id: string, note: unknown, clock: CausalClock): boolean {
  const tested = isRecord(note) && testedNotes.get(note);
  return tested ? tested.id === id && tested.newest.every((dot) => hasSeen(clock, dot)) : false;
}

function findNewest({ content, color, layout, metadata, pinned, drawings }: ReplicatedNote): Dot[] {
  const newest = new Map<string, number>();
  for (const register of [content, color, layout, metadata, pinned, ...Object.values(drawings)])
    for (const { actor, counter } of register) newest.set(actor, Math.max(counter, newest.get(actor) ?? 0));
  return [...newest].map(([actor, counter]) => ({ actor, counter }));
}

function checkNote(id: string, note: unknown, deletedPinIds: ReadonlySet<string>, clock: CausalClock): void {
  if (isTestedNote(id, note, clock) && !deletedPinIds.has(id)) return;
  check(
    isReplicaIdentifier(id) &&
      !deletedPinIds.has(id) &&
      isRecord(note) &&
      isSha256Hex(note.origin) &&
      isTime(note.updatedAt) &&
      isRecord(note.drawings),
    "Invalid replicated note.",
  );
  const drawings = Object.entries(note.drawings);
  if (drawings.length > MAX_DRAWING_IDS) throw overLimit("Drawing identity capacity reached.");
  checkRegister(note.content, clock, (value) => isBoundedIdentifier(id) && isContent(value));
  checkRegister(note.color, clock, (value) => value === null || isNoteColor(value));
  checkRegister(note.layout, clock, (value) => value === null || isValidNoteLayoutForSync(value));
  checkRegister(note.metadata, clock, isMetadata);
  checkRegister(note.pinned, clock, isBoolean);
  for (const [drawingId, register] of drawings) {
    check(isReplicaIdentifier(drawingId), "Invalid drawing identity.");
    checkRegister(
      register,
      clock,
      (value) => value === null || (isDrawing(value) && (value as DrawingPath).id === drawingId),
    );
  }
  testedNotes.set(note, { id, newest: findNewest(note as unknown as ReplicatedNote) });
}

/** Sorted lists, as all of ours are, need no set. */
const isDistinct = (ids: readonly string[]): boolean =>
  ids.every((id, index) => index === 0 || ids[index - 1]! < id) || new Set(ids).size === ids.length;

const isTestedIdList = once(
  (value) => Array.isArray(value) && value.every(isReplicaIdentifier) && isDistinct(value),
);
const isIdList = (value: unknown): value is string[] => isTestedIdList(value);

const isKnownIdle = rememberEach(isIdle);

/** Empty notes that nothing shows don't count. The notes aren't tested yet. */
function countNotes(notes: readonly [string, unknown][]): number {
  if (notes.length <= MAX_SYNC_PINS + 1) return notes.length;
  try {
    return notes.filter(([, note]) => !isKnownIdle(note as ReplicatedNote)).length;
  } catch {
    throw invalid("Invalid replicated note.");
  }
}

function checkState(value: unknown): asserts value is GroupDocumentReplicaState {
  check(
    isRecord(value) &&
      value.schemaVersion === 1 &&
      isReplicaIdentifier(value.groupId) &&
      isRecord(value.clock) &&
      isRecord(value.notes) &&
      isRecord(value.history) &&
      isWholeNumber(value.documentVersion),
    "Invalid replica header.",
  );
  const clock = value.clock as Record<string, number>;
  const notes = Object.entries(value.notes);
  const history = Object.entries(value.history);
  if (
    Object.keys(clock).length > MAX_GROUP_DOCUMENT_REPLICA_ACTORS ||
    countNotes(notes) > MAX_SYNC_PINS + 1 ||
    history.length > MAX_SYNC_PINS
  )
    throw overLimit("Replica identity capacity reached.");
  const isEntry = ([actor, counter]: [string, number]) =>
    isReplicaIdentifier(actor) && isWholeNumber(counter) && counter > 0;
  check(Object.entries(clock).every(isEntry), "Invalid causal clock.");
  const { deletedPinIds, deletedHistoryIds, importedPinIds } = value;
  for (const ids of [deletedPinIds, deletedHistoryIds]) {
    check(isIdList(ids), "Invalid tombstones.");
    if (ids.length > MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES) throw overLimit("Tombstone capacity reached.");
  }
  check(
    isAbsentOr(importedPinIds, (ids) => isIdList(ids) && ids.length <= MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES),
    "Invalid imported Pin identities.",
  );
  checkRegister(value.liveId, clock, isReplicaIdentifier);
  checkRegister(value.defaultColor, clock, isNoteColor);
  checkRegister(value.timer, clock, isTimer);
  const deletedPins = idSet(deletedPinIds as string[]);
  for (const [id, note] of notes) checkNote(id, note, deletedPins, clock);
  const deletedHistory = idSet(deletedHistoryIds as string[]);
  for (const [id, register] of history) {
    check(isReplicaIdentifier(id) && !deletedHistory.has(id), "Invalid history identity.");
    checkRegister(register, clock, (entry) => isHistoryEntry(entry) && (entry as AutoDeletedNote).id === id);
  }
}

/** Of a control character. All others take three at most. */
const MAX_CHARACTER_BYTES = 6;

/**
 * More bytes than the value's JSON text takes; infinitely many where it is nested too deeply. To write the text instead
 * takes three times as long.
 */
function estimateBytes(value: unknown, levels: number): number {
  if (typeof value === "string") return value.length * MAX_CHARACTER_BYTES + 2;
  if (typeof value !== "object" || value === null) return 25;
  if (levels === 0) return Number.POSITIVE_INFINITY;
  let bytes = 2;
  if (Array.isArray(value)) for (const item of value) bytes += 1 + estimateBytes(item, levels - 1);
  else
    for (const key in value)
      bytes +=
        key.length * MAX_CHARACTER_BYTES +
        4 +
        estimateBytes((value as Record<string, unknown>)[key], levels - 1);
  return bytes;
}

/** Notes lie two levels below the state. */
const estimateNote = rememberEach((note: ReplicatedNote) => estimateBytes(note, MAX_NESTING - 2));

/** The bytes of the state's JSON text. Its long parts are written once: a letter changes one of them. */
export const stateBytes = (state: GroupDocumentReplicaState): number =>
  jsonBytes({ ...state, notes: {}, history: {} }) -
  2 * EMPTY_RECORD_BYTES +
  recordBytes(state.notes) +
  recordBytes(state.history);
const EMPTY_RECORD_BYTES = 2;

function checkSize(state: GroupDocumentReplicaState): void {
  let estimate = estimateBytes({ ...state, notes: {} }, MAX_NESTING);
  for (const id in state.notes)
    estimate += id.length * MAX_CHARACTER_BYTES + 4 + estimateNote(state.notes[id]!);
  // Unknown fields travel along; one that can be read but never written again would silence the group.
  check(estimate !== Number.POSITIVE_INFINITY, "Invalid replica header.");
  if (estimate <= MAX_GROUP_DOCUMENT_REPLICA_BYTES) return;
  if (stateBytes(state) > MAX_GROUP_DOCUMENT_REPLICA_BYTES) throw overLimit("Replica byte capacity reached.");
}

/** Those that have passed. Notes are shown as the same objects until they change. */
const shownPins = new WeakSet<object>();

/** Most steps of an edit ask for the state that the step before has tested. A state is never altered, only replaced. */
const validStates = new WeakSet<object>();

/** The document of a valid state. Throws for any other value, and for one that could not be sent. */
export function assertState(value: unknown): GroupDocumentView {
  if (isKnownState(value)) return readView(value);
  checkState(value);
  checkSize(value);
  const view = readView(value);
  if (!isValidChangedDocument(view.document, shownPins))
    throw overLimit("The merged document exceeds its safety limits.");
  for (const pin of view.document.pins) shownPins.add(pin);
  // Members whose phones and windows can't be told of the document would have nothing of it.
  if (!fitsInMessage(view.document)) throw overLimit("Replica byte capacity reached.");
  validStates.add(value);
  return view;
}

const isKnownState = (value: unknown): value is GroupDocumentReplicaState =>
  isRecord(value) && validStates.has(value);

export function isGroupDocumentReplicaState(value: unknown): value is GroupDocumentReplicaState {
  if (isKnownState(value)) return true;
  try {
    assertState(value);
    return true;
  } catch {
    return false;
  }
}

/** The document that the members see, with the note kept open that is open in `navigation`. */
export const materializeGroupDocumentReplica = (
  state: GroupDocumentReplicaState,
  navigation?: LiveDocument,
): GroupDocumentView => keepNavigation(assertState(state), navigation);
