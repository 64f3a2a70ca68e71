import { isValidAutoDeletedNoteForSync } from "../../document/history.js";
import { isValidLiveDocument } from "../../document/liveDocument.js";
import type { AutoDeletedNote, LiveDocument } from "../../document/types.js";
import { hasNuvrelNoteContent } from "../../note/note.js";
import type { NuvrelNote } from "../../note/types.js";
import { digest } from "../../values/canonicalJson.js";
import { deepEqualSameKeys } from "../../values/equality.js";
import { isRecord, isWholeNumber } from "../../values/primitives.js";
import type { CausalRegister, GroupDocumentReplicaState, ReplicatedNote } from "../records.js";
import { alignReplicaAliases, repairLegacyOrigins } from "./aliases.js";
import { GroupDocumentReplicaError } from "./errors.js";
import {
  groupDocumentActor,
  IMPORTED_HISTORY_PREFIX,
  IMPORTED_NOTE_PREFIX,
  isImportedHistoryId,
  isReplicaIdentifier,
  scopedHash,
  stableImportedOrigin,
} from "./identities.js";
import { readView } from "./materialize.js";
import {
  isIdle,
  isPinned,
  keepDrawings,
  keepImportedPins,
  newNote,
  noteContent,
  noteMetadata,
} from "./notes.js";
import { type CausalClock, entryOf, hasSeen, replace, sortedMap, winner, write } from "./registers.js";
import { keepHistoryTombstones, keepTombstones, sortedIds } from "./tombstones.js";
import { assertState, MAX_GROUP_DOCUMENT_REPLICA_ACTORS } from "./validate.js";

type State = GroupDocumentReplicaState;

const MAX_ACTOR_ID_LENGTH = 1024;

const isHistory = (value: unknown): value is AutoDeletedNote[] =>
  Array.isArray(value) && value.every(isValidAutoDeletedNoteForSync);
const isIdList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(isReplicaIdentifier);

/** The first state of a group. Whoever makes it from the same room makes the same one. */
export function createGroupDocumentReplica(
  groupId: string,
  document: LiveDocument,
  history: readonly AutoDeletedNote[] = [],
  deletedPinIds: readonly string[] = [],
): State {
  if (
    !isReplicaIdentifier(groupId) ||
    !isValidLiveDocument(document) ||
    !isHistory(history) ||
    !isIdList(deletedPinIds)
  )
    throw new GroupDocumentReplicaError("Invalid group bootstrap.");
  const deleted = new Set(deletedPinIds);
  const actor = `seed:${digest([groupId, document, history, sortedIds(deleted)])}`;
  const dot = { actor, counter: 1 };
  const { live, pins, defaultColor, autoClearSeconds, autoClearDeadline, version } = document;
  const state: State = {
    schemaVersion: 1,
    groupId,
    clock: { [actor]: 1 },
    liveId: write(dot, live.id),
    defaultColor: write(dot, defaultColor),
    timer: write(dot, { autoClearSeconds, autoClearDeadline }),
    notes: sortedMap(
      [live, ...pins]
        .filter(({ id }) => !deleted.has(id))
        .map((note) => [note.id, newNote(groupId, note, note.id !== live.id, dot)]),
    ),
    history: sortedMap(history.map((entry) => [entry.id, write(dot, entry)])),
    deletedPinIds: keepTombstones(deleted),
    deletedHistoryIds: [],
    importedPinIds: [],
    documentVersion: version,
  };
  assertState(state);
  return state;
}

/**
 * What the author of an edit had seen. Clock, history and the document before the edit must come from the same state:
 * whatever is newer than the clock counts as unknown to the author, and stays.
 */
export interface ObservedGroupDocument {
  readonly beforeHistory?: readonly AutoDeletedNote[];
  readonly beforeClock?: CausalClock;
  readonly deletedHistoryIds?: readonly string[];
}

/** The ids that clients use, as the state has them: it may hold their notes under imported ones. */
function inputIds(state: State): { noteId(id: string): string; historyId(id: string): string } {
  const deletedPins = new Set(state.deletedPinIds);
  const deletedHistory = new Set(state.deletedHistoryIds);
  return {
    noteId(id) {
      if (Object.hasOwn(state.notes, id) || stableImportedOrigin(id) !== undefined) return id;
      const hash = scopedHash(state.groupId, id);
      const imported = IMPORTED_NOTE_PREFIX + hash;
      return entryOf(state.notes, imported)?.origin === hash || deletedPins.has(imported) ? imported : id;
    },
    historyId(id) {
      if (Object.hasOwn(state.history, id) || isImportedHistoryId(id)) return id;
      const imported = IMPORTED_HISTORY_PREFIX + scopedHash(state.groupId, id);
      return Object.hasOwn(state.history, imported) || deletedHistory.has(imported) ? imported : id;
    },
  };
}

function isObservedClock(value: unknown, clock: CausalClock): value is CausalClock {
  if (!isRecord(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_GROUP_DOCUMENT_REPLICA_ACTORS &&
    entries.every(
      ([actor, counter]) =>
        isReplicaIdentifier(actor) && isWholeNumber(counter, entryOf(clock, actor) ?? 0) && counter > 0,
    )
  );
}

/** A note that gains its first content is as old as that. */
function datedMetadata(after: NuvrelNote, before: NuvrelNote | undefined, known: ReplicatedNote | undefined) {
  const metadata = noteMetadata(after);
  if (metadata.createdAt !== 0 || !hasNuvrelNoteContent(after)) return metadata;
  const createdAt = known ? winner(known.metadata).createdAt : 0;
  if (createdAt > 0) return { ...metadata, createdAt };
  return before && hasNuvrelNoteContent(before) ? metadata : { ...metadata, createdAt: after.updatedAt };
}

/**
 * The state after one edit of the local member: what is different between the two documents is written, and nothing
 * else. Throws when the edit is malformed or would pass a bound; the state then stays as it is.
 */
export function updateGroupDocumentReplica(
  state: State,
  actorId: string,
  before: LiveDocument,
  after: LiveDocument,
  history?: readonly AutoDeletedNote[],
  deletedPinIds: readonly string[] = [],
  observed: ObservedGroupDocument = {},
): State {
  const { beforeHistory, beforeClock, deletedHistoryIds = [] } = observed;
  assertState(state);
  if (
    typeof actorId !== "string" ||
    actorId.length === 0 ||
    actorId.length > MAX_ACTOR_ID_LENGTH ||
    !isValidLiveDocument(before) ||
    !isValidLiveDocument(after) ||
    !(history === undefined || isHistory(history)) ||
    !(beforeHistory === undefined || isHistory(beforeHistory)) ||
    !isIdList(deletedPinIds) ||
    !isIdList(deletedHistoryIds)
  )
    throw new GroupDocumentReplicaError("Invalid local document change.");
  if (beforeClock !== undefined && !isObservedClock(beforeClock, state.clock))
    throw new GroupDocumentReplicaError("Invalid observed causal clock.");
  const updated = writeEdit(state, actorId, before, after, history, deletedPinIds, observed);
  assertState(updated);
  return updated;
}

/** The same for an edit that is known to be well-formed. Whether its outcome keeps the bounds is still to be tested. */
export function writeEdit(
  state: State,
  actorId: string,
  before: LiveDocument,
  after: LiveDocument,
  history: readonly AutoDeletedNote[] | undefined,
  deletedPinIds: readonly string[],
  { beforeHistory, beforeClock, deletedHistoryIds = [] }: ObservedGroupDocument,
): State {
  const shownHistory = readView(state).history;
  const ids = inputIds(state);
  const current = repairLegacyOrigins(state);
  const actor = groupDocumentActor(state.groupId, actorId);
  const dot = { actor, counter: (entryOf(state.clock, actor) ?? 0) + 1 };
  if (!isWholeNumber(dot.counter))
    throw new GroupDocumentReplicaError("The actor counter cannot advance safely.", "replica_limit");

  let isChanged = false;
  const put = <Value>(register: CausalRegister<Value>, value: Value): CausalRegister<Value> => {
    isChanged = true;
    return replace(register, dot, value, beforeClock);
  };
  const putChange = <Value>(register: CausalRegister<Value>, was: Value, is: Value): CausalRegister<Value> =>
    deepEqualSameKeys(was, is) ? register : put(register, is);
  /** The ids deleted now beside those that were; the state keeps as many of them as it can. */
  const bury = (keep: typeof keepTombstones, known: readonly string[], ...deleted: readonly string[][]) => {
    const buried = new Set([...known, ...deleted.flat()]);
    const kept = keep(buried);
    isChanged ||= kept.length !== known.length || kept.some((id, index) => id !== known[index]);
    return { buried, kept };
  };

  const beforePins = indexNotes(before.pins, ids.noteId);
  const beforeNotes = new Map([...beforePins, ...indexNotes([before.live], ids.noteId)]);
  const afterPins = indexNotes(after.pins, ids.noteId);
  const afterNotes = new Map([...indexNotes([after.live], ids.noteId), ...afterPins]);
  const [beforeLiveId, afterLiveId] = [ids.noteId(before.live.id), ids.noteId(after.live.id)];

  const pinTombstones = bury(
    keepTombstones,
    current.deletedPinIds,
    deletedPinIds.map(ids.noteId),
    [...beforePins.keys()].filter((id) => !afterNotes.has(id)),
  );
  const notes = new Map(Object.entries(current.notes));
  for (const id of notes.keys()) {
    if (!pinTombstones.buried.has(id)) continue;
    notes.delete(id);
    // Also where the list has no place for its id.
    isChanged = true;
  }
  for (const [id, note] of afterNotes) {
    if (pinTombstones.buried.has(id)) continue;
    const known = notes.get(id);
    const was = beforeNotes.get(id);
    const isMoved = beforePins.has(id) !== afterPins.has(id);
    if (known && was && !isMoved && note.updatedAt <= known.updatedAt && deepEqualSameKeys(was, note))
      continue;
    const metadata = datedMetadata(note, was, known);
    if (!known) {
      notes.set(id, newNote(state.groupId, { ...note, ...metadata, id }, id !== afterLiveId, dot));
      isChanged = true;
      continue;
    }
    const drawings = new Map(Object.entries(known.drawings));
    const [wasDrawn, isDrawn] = [indexDrawings(was), indexDrawings(note)];
    for (const drawingId of sortedIds([...(was ? wasDrawn : drawings).keys(), ...isDrawn.keys()])) {
      const [old, now] = [wasDrawn.get(drawingId) ?? null, isDrawn.get(drawingId) ?? null];
      const register = drawings.get(drawingId) ?? [];
      const written = was ? putChange(register, old, now) : put(register, now);
      if (written !== register) drawings.set(drawingId, written);
    }
    const wasValue = <Value>(read: (note: NuvrelNote) => Value) => (was ? read(was) : undefined);
    const field = <Value>(register: CausalRegister<Value>, old: Value | undefined, now: Value) =>
      old === undefined ? put(register, now) : putChange(register, old, now);
    notes.set(id, {
      ...known,
      content: field(known.content, wasValue(noteContent), noteContent(note)),
      color: field(
        known.color,
        wasValue((old) => old.color),
        note.color,
      ),
      layout: field(
        known.layout,
        wasValue((old) => old.layout ?? null),
        note.layout ?? null,
      ),
      metadata: field(known.metadata, wasValue(noteMetadata), metadata),
      pinned: isMoved ? put(known.pinned, afterPins.has(id)) : known.pinned,
      drawings: keepDrawings(sortedMap(drawings)),
      updatedAt: Math.max(known.updatedAt, note.updatedAt),
    });
  }

  const shownLive = notes.get(winner(current.liveId));
  const needsLive =
    beforeLiveId !== afterLiveId ||
    !shownLive ||
    isPinned(shownLive) ||
    // The author writes in a live note that was on the screen alone, while another member chose a stored one.
    (notes.has(afterLiveId) && !Object.hasOwn(current.notes, afterLiveId));
  const importedPinIds = new Set(current.importedPinIds);
  if (needsLive) {
    // Members who chose live notes at the same time see all but one of them as pins. They stay that, and one that is
    // empty becomes a pin when it turns out that somebody was writing in it.
    for (const { value: id } of current.liveId) {
      const note = notes.get(id);
      if (!note || id === afterLiveId || isPinned(note)) continue;
      if (afterPins.has(id)) notes.set(id, { ...note, pinned: put(note.pinned, true) });
      else if (isIdle(note) || !beforeNotes.has(id)) importedPinIds.add(id);
    }
  }
  const timerOf = ({ autoClearSeconds, autoClearDeadline }: LiveDocument) => ({
    autoClearSeconds,
    autoClearDeadline,
  });

  const registers = new Map(Object.entries(current.history));
  const isSeen = (id: string) =>
    !beforeClock || (registers.get(id) ?? []).every((version) => hasSeen(beforeClock, version));
  const mapEntry = (entry: AutoDeletedNote): AutoDeletedNote => ({
    ...entry,
    id: ids.historyId(entry.id),
    note: { ...entry.note, id: ids.noteId(entry.note.id) },
  });
  const entries = history?.map(mapEntry);
  const listed = new Set(entries?.map(({ id }) => id));
  const shownIds = new Set(shownHistory.map(({ id }) => id));
  const leftOut = entries
    ? [
        ...(beforeHistory ? beforeHistory.map(({ id }) => ids.historyId(id)) : [...shownIds].filter(isSeen)),
        // Too old to be shown. The caller can't list them, and they would pile up.
        ...[...registers.keys()].filter((id) => !shownIds.has(id) && isSeen(id)),
      ].filter((id) => !listed.has(id))
    : [];
  const historyTombstones = bury(
    keepHistoryTombstones,
    current.deletedHistoryIds,
    deletedHistoryIds.map(ids.historyId),
    leftOut,
  );
  for (const entry of entries ?? []) {
    if (historyTombstones.buried.has(entry.id)) continue;
    const shown = shownHistory.find(({ id }) => id === entry.id);
    if (!shown || !deepEqualSameKeys(shown, entry))
      registers.set(entry.id, put(registers.get(entry.id) ?? [], entry));
  }
  for (const id of historyTombstones.buried) if (registers.delete(id)) isChanged = true;

  const updatedNotes = sortedMap(notes);
  const updated: State = {
    ...current,
    liveId: needsLive ? put(current.liveId, afterLiveId) : current.liveId,
    defaultColor: putChange(current.defaultColor, before.defaultColor, after.defaultColor),
    timer: putChange(current.timer, timerOf(before), timerOf(after)),
    notes: updatedNotes,
    history: sortedMap(registers),
    deletedPinIds: pinTombstones.kept,
    deletedHistoryIds: historyTombstones.kept,
    importedPinIds: keepImportedPins(importedPinIds, updatedNotes, pinTombstones.buried),
    documentVersion: Math.max(current.documentVersion, after.version),
  };
  const clock = isChanged
    ? sortedMap(Object.entries({ ...current.clock, [actor]: dot.counter }))
    : current.clock;
  return alignReplicaAliases([{ ...updated, clock }])[0]!;
}

const indexNotes = (notes: readonly NuvrelNote[], mapId: (id: string) => string): Map<string, NuvrelNote> =>
  new Map(notes.map((note) => [mapId(note.id), note]));

const indexDrawings = (note: NuvrelNote | undefined): Map<string, NuvrelNote["drawings"][number]> =>
  new Map(note?.drawings.map((drawing) => [drawing.id, drawing]));
