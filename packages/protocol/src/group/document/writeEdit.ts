import type { AutoDeletedNote, LiveDocument } from "../../document/types.js";
import { hasNuvrelNoteContent } from "../../note/note.js";
import type { NuvrelNote } from "../../note/types.js";
import { deepEqualSameKeys, hasSameItems } from "../../values/equality.js";
import { isWholeNumber } from "../../values/primitives.js";
import type { CausalRegister, GroupDocumentReplicaState, ReplicatedNote } from "../records.js";
import { alignReplicaAliases, hasSameIds, repairLegacyOrigins } from "./aliases.js";
import { GroupDocumentReplicaError } from "./errors.js";
import {
  groupDocumentActor,
  IMPORTED_HISTORY_PREFIX,
  IMPORTED_NOTE_PREFIX,
  isImportedHistoryId,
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
import {
  type CausalClock,
  type Dot,
  entryOf,
  hasSeen,
  keepKnown,
  replace,
  replaceEntries,
  sortedMap,
  winner,
} from "./registers.js";
import { idSet, keepHistoryTombstones, keepTombstones, sortedIds } from "./tombstones.js";

type State = GroupDocumentReplicaState;

/**
 * What the author of an edit had seen. Clock, history and the document before the edit must come from the same state:
 * whatever is newer than the clock counts as unknown to the author, and stays.
 */
export interface ObservedGroupDocument {
  readonly beforeHistory?: readonly AutoDeletedNote[];
  readonly beforeClock?: CausalClock;
  readonly deletedHistoryIds?: readonly string[];
}

/**
 * The state after an edit that is known to be well-formed: what is different between the two documents is written, and
 * nothing else. Whether the outcome keeps the bounds is still to be tested.
 */
export function writeEdit(
  state: State,
  actorId: string,
  before: LiveDocument,
  after: LiveDocument,
  history: readonly AutoDeletedNote[] | undefined,
  deletedPinIds: readonly string[],
  observed: ObservedGroupDocument,
): State {
  const current = repairLegacyOrigins(state);
  const ids = inputIds(state);
  const actor = groupDocumentActor(state.groupId, actorId);
  const pen = new Pen({ actor, counter: (entryOf(state.clock, actor) ?? 0) + 1 }, observed.beforeClock);
  const edit: Edit = { current, pen, from: indexNotes(before, ids), to: indexNotes(after, ids) };

  const pins = bury(pen, keepTombstones, current.deletedPinIds, [
    ...deletedPinIds.map(ids.noteId),
    ...[...edit.from.pins.keys()].filter((id) => !findNote(edit.to, id)),
  ]);
  const changed = writeNotes(edit, pins);
  const { liveId, formerLiveIds } = writeLiveId(edit, changed);
  const notes = replaceEntries(current.notes, changed);
  const past = writeHistory(edit, ids, history, observed);
  const updated: State = {
    ...current,
    liveId,
    defaultColor: pen.putChange(current.defaultColor, before.defaultColor, after.defaultColor),
    timer: pen.putChange(current.timer, timerOf(before), timerOf(after)),
    notes,
    history: past.history,
    deletedPinIds: pins.kept,
    deletedHistoryIds: past.deletedIds,
    importedPinIds: keepKnown(
      keepImportedPins(formerLiveIds, notes, pins.buried),
      current.importedPinIds ?? [],
    ),
    // Each room counts its own versions, and may be far behind the group.
    documentVersion: Math.max(current.documentVersion + Number(pen.hasWritten), after.version),
    // Last, when it is known whether anything was written.
    clock: pen.hasWritten
      ? replaceEntries(current.clock, new Map([[actor, pen.dot.counter]]))
      : current.clock,
  };
  return current === state && hasSameIds(updated, state) ? updated : alignReplicaAliases([updated])[0]!;
}

/** Writes the values of one edit: all under the same number, and each in place of what the author had seen. */
class Pen {
  hasWritten = false;

  constructor(
    readonly dot: Dot,
    readonly seen: CausalClock | undefined,
  ) {
    if (!isWholeNumber(dot.counter))
      throw new GroupDocumentReplicaError("The actor counter cannot advance safely.", "replica_limit");
  }

  put<Value>(register: CausalRegister<Value>, value: Value): CausalRegister<Value> {
    this.hasWritten = true;
    return replace(register, this.dot, value, this.seen);
  }

  putChange<Value>(register: CausalRegister<Value>, was: Value, is: Value): CausalRegister<Value> {
    return deepEqualSameKeys(was, is) ? register : this.put(register, is);
  }
}

/** The notes of a document by the ids that the state has for them. */
interface NoteIndex {
  readonly liveId: string;
  readonly live: NuvrelNote;
  readonly pins: ReadonlyMap<string, NuvrelNote>;
}

interface Edit {
  readonly current: State;
  readonly pen: Pen;
  /** What the author had before him, and what he has made of it. */
  readonly from: NoteIndex;
  readonly to: NoteIndex;
}

/** The ids that clients use, as the state has them: it may hold their notes under imported ones. */
function inputIds(state: State) {
  const [deletedPins, deletedHistory] = [idSet(state.deletedPinIds), idSet(state.deletedHistoryIds)];
  return {
    noteId(id: string): string {
      if (Object.hasOwn(state.notes, id) || stableImportedOrigin(id) !== undefined) return id;
      const hash = scopedHash(state.groupId, id);
      const imported = IMPORTED_NOTE_PREFIX + hash;
      return entryOf(state.notes, imported)?.origin === hash || deletedPins.has(imported) ? imported : id;
    },
    historyId(id: string): string {
      if (Object.hasOwn(state.history, id) || isImportedHistoryId(id)) return id;
      const imported = IMPORTED_HISTORY_PREFIX + scopedHash(state.groupId, id);
      return Object.hasOwn(state.history, imported) || deletedHistory.has(imported) ? imported : id;
    },
  };
}
type InputIds = ReturnType<typeof inputIds>;

const indexNotes = ({ live, pins }: LiveDocument, { noteId }: InputIds): NoteIndex => ({
  liveId: noteId(live.id),
  live,
  pins: new Map(pins.map((note) => [noteId(note.id), note])),
});

const findNote = ({ liveId, live, pins }: NoteIndex, id: string): NuvrelNote | undefined =>
  id === liveId ? live : pins.get(id);

interface Burial {
  /** Of all that are deleted, also where the state has no place for their ids. */
  readonly buried: ReadonlySet<string>;
  readonly added: readonly string[];
  /** What the state remembers of them. */
  readonly kept: readonly string[];
}

function bury(
  pen: Pen,
  keep: (ids: Iterable<string>) => string[],
  known: readonly string[],
  deleted: readonly string[],
): Burial {
  const knownIds = idSet(known);
  const added = deleted.filter((id) => !knownIds.has(id));
  if (added.length === 0) return { buried: knownIds, added, kept: known };
  const buried = new Set([...known, ...added]);
  const kept = keep(buried);
  if (!hasSameItems(kept, known)) pen.hasWritten = true;
  return { buried, added, kept };
}

/** The notes that are different after the edit; those without a value are gone. */
function writeNotes(edit: Edit, { buried, added }: Burial): Map<string, ReplicatedNote | undefined> {
  const { current, pen, from, to } = edit;
  const changed = new Map<string, ReplicatedNote | undefined>();
  for (const id of added) if (Object.hasOwn(current.notes, id)) changed.set(id, undefined);
  if (changed.size > 0) pen.hasWritten = true;
  const write = (id: string, note: NuvrelNote) => {
    if (buried.has(id)) return;
    const known = entryOf(current.notes, id);
    const was = findNote(from, id);
    const isMoved = from.pins.has(id) !== to.pins.has(id);
    if (known && was && !isMoved && note.updatedAt <= known.updatedAt && deepEqualSameKeys(was, note)) return;
    changed.set(id, writeNote(edit, id, { known, was, note, isMoved }));
  };
  if (!to.pins.has(to.liveId)) write(to.liveId, to.live);
  for (const [id, note] of to.pins) write(id, note);
  return changed;
}

interface NoteEdit {
  /** As the state has it, if at all. */
  readonly known: ReplicatedNote | undefined;
  readonly was: NuvrelNote | undefined;
  readonly note: NuvrelNote;
  /** Saved as a pin, or opened as the live note. */
  readonly isMoved: boolean;
}

function writeNote(
  { current, pen, to }: Edit,
  id: string,
  { known, was, note, isMoved }: NoteEdit,
): ReplicatedNote {
  const metadata = datedMetadata(note, was, known);
  if (!known) {
    pen.hasWritten = true;
    return newNote(current.groupId, { ...note, ...metadata, id }, id !== to.liveId, pen.dot);
  }
  /** Where the author hadn't seen the note, all of it is his. */
  const put = <Value>(
    register: CausalRegister<Value>,
    read: (note: NuvrelNote) => Value,
    value = read(note),
  ) => (was ? pen.putChange(register, read(was), value) : pen.put(register, value));
  return {
    ...known,
    content: put(known.content, noteContent),
    color: put(known.color, ({ color }) => color),
    layout: put(known.layout, ({ layout }) => layout ?? null),
    metadata: put(known.metadata, noteMetadata, metadata),
    pinned: isMoved ? pen.put(known.pinned, to.pins.has(id)) : known.pinned,
    drawings: writeDrawings(pen, known.drawings, was, note),
    updatedAt: Math.max(known.updatedAt, note.updatedAt),
  };
}

/** A note that gains its first content is as old as that. */
function datedMetadata(after: NuvrelNote, before: NuvrelNote | undefined, known: ReplicatedNote | undefined) {
  const metadata = noteMetadata(after);
  if (metadata.createdAt !== 0 || !hasNuvrelNoteContent(after)) return metadata;
  const createdAt = known ? winner(known.metadata).createdAt : 0;
  if (createdAt > 0) return { ...metadata, createdAt };
  return before && hasNuvrelNoteContent(before) ? metadata : { ...metadata, createdAt: after.updatedAt };
}

function writeDrawings(
  pen: Pen,
  known: ReplicatedNote["drawings"],
  was: NuvrelNote | undefined,
  { drawings }: NuvrelNote,
): ReplicatedNote["drawings"] {
  if (was && deepEqualSameKeys(was.drawings, drawings)) return known;
  const index = (list: NuvrelNote["drawings"] = []) => new Map(list.map((drawing) => [drawing.id, drawing]));
  const [old, now] = [index(was?.drawings), index(drawings)];
  const written = new Map(Object.entries(known));
  for (const id of sortedIds([...(was ? old : written).keys(), ...now.keys()])) {
    const [before, after] = [old.get(id) ?? null, now.get(id) ?? null];
    const register = written.get(id) ?? [];
    const next = was ? pen.putChange(register, before, after) : pen.put(register, after);
    if (next !== register) written.set(id, next);
  }
  return keepDrawings(sortedMap(written));
}

/** Which note is the live one, and which were before and stay pins while there is something in them. */
function writeLiveId(
  { current, pen, from, to }: Edit,
  changed: Map<string, ReplicatedNote | undefined>,
): { liveId: State["liveId"]; formerLiveIds: Iterable<string> } {
  const formerLiveIds = new Set(current.importedPinIds);
  const find = (id: string) => (changed.has(id) ? changed.get(id) : entryOf(current.notes, id));
  const shown = find(winner(current.liveId));
  const isChosen =
    from.liveId !== to.liveId ||
    !shown ||
    isPinned(shown) ||
    // The author writes in a live note that was on the screen alone, while another member chose a stored one.
    (find(to.liveId) && !Object.hasOwn(current.notes, to.liveId));
  if (!isChosen) return { liveId: current.liveId, formerLiveIds };
  // Members who chose live notes at the same time see all but one of them as pins. They stay that, and one that is
  // empty becomes a pin when it turns out that somebody was writing in it.
  for (const { value: id } of current.liveId) {
    const note = find(id);
    if (!note || id === to.liveId || isPinned(note)) continue;
    if (to.pins.has(id)) changed.set(id, { ...note, pinned: pen.put(note.pinned, true) });
    else if (isIdle(note) || !findNote(from, id)) formerLiveIds.add(id);
  }
  return { liveId: pen.put(current.liveId, to.liveId), formerLiveIds };
}

const timerOf = ({ autoClearSeconds, autoClearDeadline }: LiveDocument) => ({
  autoClearSeconds,
  autoClearDeadline,
});

function writeHistory(
  { current, pen }: Edit,
  ids: InputIds,
  history: readonly AutoDeletedNote[] | undefined,
  { beforeHistory, beforeClock, deletedHistoryIds = [] }: ObservedGroupDocument,
): { history: State["history"]; deletedIds: readonly string[] } {
  const shown = readView(current).history;
  const isSame = (entries: readonly AutoDeletedNote[] = shown) => hasSameItems(entries, shown);
  // Who types a letter leaves the history as it is.
  if (deletedHistoryIds.length === 0 && isSame(history) && isSame(beforeHistory))
    return { history: current.history, deletedIds: current.deletedHistoryIds };

  const registers = new Map(Object.entries(current.history));
  const isSeen = (id: string) =>
    !beforeClock || (registers.get(id) ?? []).every((version) => hasSeen(beforeClock, version));
  const entries = history?.map((entry) => ({
    ...entry,
    id: ids.historyId(entry.id),
    note: { ...entry.note, id: ids.noteId(entry.note.id) },
  }));
  const listed = new Set(entries?.map(({ id }) => id));
  const shownIds = new Set(shown.map(({ id }) => id));
  const leftOut = entries
    ? [
        ...(beforeHistory ? beforeHistory.map(({ id }) => ids.historyId(id)) : [...shownIds].filter(isSeen)),
        // Too old to be shown. The caller can't list them, and they would pile up.
        ...[...registers.keys()].filter((id) => !shownIds.has(id) && isSeen(id)),
      ].filter((id) => !listed.has(id))
    : [];
  const { buried, added, kept } = bury(pen, keepHistoryTombstones, current.deletedHistoryIds, [
    ...deletedHistoryIds.map(ids.historyId),
    ...leftOut,
  ]);
  for (const entry of entries ?? []) {
    if (buried.has(entry.id)) continue;
    const known = shown.find(({ id }) => id === entry.id);
    if (!known || !deepEqualSameKeys(known, entry))
      registers.set(entry.id, pen.put(registers.get(entry.id) ?? [], entry));
  }
  for (const id of added) if (registers.delete(id)) pen.hasWritten = true;
  return { history: sortedMap(registers), deletedIds: kept };
}
