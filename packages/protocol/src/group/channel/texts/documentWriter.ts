import { findNextDeletion, MAX_AUTO_DELETED_NOTES, MAX_LEFT_OUT } from "../../../document/history.js";
import { MAX_SYNC_PINS } from "../../../document/liveDocument.js";
import type { AutoDeletedNote } from "../../../document/types.js";
import { gatherNotes } from "../../../editing/gatherNotes.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { hasNuvrelNoteContent } from "../../../note/note.js";
import type { DrawingPath, NuvrelNote } from "../../../note/types.js";
import { withLetters } from "../../../texts/letters.js";
import { digest } from "../../../values/canonicalJson.js";
import { createDerivedId } from "../../../values/identifiers.js";
import { historyOrigin } from "../../document/identities.js";
import { allHistory, latestEntry, readView, selectedGroupDocumentTimer } from "../../document/materialize.js";
import {
  findLiveIds,
  isIdle,
  isPinned,
  keepDrawings,
  keepImportedPins,
  newNote,
  noteContent,
} from "../../document/notes.js";
import {
  type CausalClock,
  type Dot,
  entryOf,
  hasSeen,
  replaceEntries,
  sortedMap,
  winner,
  write,
} from "../../document/registers.js";
import { idSet, keepHistoryTombstones, keepTombstones } from "../../document/tombstones.js";
import type { GroupDocumentReplicaState, ReplicatedNote, TextVersion } from "../../records.js";
import { EMPTY_TEXT, type LetteredText } from "./letteredText.js";

type State = GroupDocumentReplicaState;

/** What several have written in a note, and the versions that can't be joined with that. */
export interface JoinedContent {
  readonly joined: LetteredText;
  readonly apart: readonly LetteredText[];
}

/** A note that is gone, the id of the one in which it goes on, and what was written in either. */
export interface ContinuedNote {
  readonly former: NuvrelNote;
  readonly id: string;
  readonly text: LetteredText;
}

const CONFLICT_PREFIX = "group-conflict:";
const HISTORY_PREFIX = "manual-delete:";

/** By the id of the note that they hold: of thousands, hardly two have the same. */
function listByNote(entries: readonly AutoDeletedNote[]): Map<string, AutoDeletedNote[]> {
  const byNote = new Map<string, AutoDeletedNote[]>();
  for (const entry of entries) {
    const known = byNote.get(entry.note.id);
    if (known) known.push(entry);
    else byNote.set(entry.note.id, [entry]);
  }
  return byNote;
}

/** Writes what this computer adds to a document by itself, all of it as one write. */
export class DocumentWriter {
  #document: State;
  readonly #dot: Dot;

  /** Goes on with a write of the same author when `before` is the document as it was before that. */
  constructor(
    document: State,
    readonly actor: string,
    before = document,
  ) {
    const counter = entryOf(document.clock, actor) ?? 0;
    const isWritten = counter > (entryOf(before.clock, actor) ?? 0);
    this.#document = document;
    this.#dot = { actor, counter: isWritten ? counter : counter + 1 };
  }

  /** With all that was written; the very same when that was nothing. */
  get document(): State {
    return this.#document;
  }

  writeText(id: string, joined: LetteredText, apart: readonly LetteredText[] = []): void {
    this.writeTexts(new Map([[id, { joined, apart }]]));
  }

  /**
   * By note id, the text in place of all versions. Those that can't stand there go on as pins, and what has no place on a full board in
   * the history. A member may bring thousands, so all are one change.
   */
  writeTexts(texts: ReadonlyMap<string, JoinedContent>): void {
    if (texts.size === 0) return;
    const { groupId, notes } = this.#document;
    const written = new Map<string, ReplicatedNote>();
    const pins = new Map<string, NuvrelNote>();
    for (const [id, { joined, apart }] of texts) {
      const note = notes[id]!;
      for (const text of apart) {
        const pin = this.#createConflictPin(note, text);
        pins.set(pin.id, pin);
      }
      const { value, letters, formatted } = joined;
      const version = withLetters<TextVersion>({ ...this.#dot, value }, note.origin, letters, formatted);
      written.set(id, { ...note, content: [version] });
    }
    // Others may have added it already, or somebody has read and deleted it.
    const deleted = idSet(this.#document.deletedPinIds);
    const added = [...pins.values()].filter(({ id }) => !Object.hasOwn(notes, id) && !deleted.has(id));
    const count = added.length === 0 ? 0 : readView(this.#document).document.pins.length;
    const homeless = added.splice(Math.max(0, MAX_SYNC_PINS - count));
    for (const pin of added) written.set(pin.id, newNote(groupId, pin, true, this.#dot));
    this.#put({ notes: replaceEntries(notes, written) });
    // Nobody sees more entries than that.
    this.addHistory(...(gatherNotes(homeless, MAX_LEFT_OUT) ?? homeless.slice(0, MAX_AUTO_DELETED_NOTES)));
  }

  /** Every computer derives the same id for it. */
  #createConflictPin(note: ReplicatedNote, { value }: LetteredText): NuvrelNote {
    return {
      id: CONFLICT_PREFIX + digest([note.origin, value.text, value.attachments]),
      text: value.text,
      attachments: [...value.attachments],
      ...(value.richText && { richText: value.richText }),
      drawings: [],
      color: winner(note.color) ?? winner(this.#document.defaultColor),
      ...winner(note.metadata),
      updatedAt: note.updatedAt,
    };
  }

  continueNote(former: NuvrelNote, id: string, text: LetteredText): void {
    this.continueNotes([{ former, id, text }]);
  }

  /**
   * Goes on with notes that are gone in others. The history gives up what is still there. Somebody may bring thousands back, so all are
   * one change.
   */
  continueNotes(continued: readonly ContinuedNote[]): void {
    if (continued.length === 0) return;
    const { groupId, notes } = this.#document;
    const liveId = readView(this.#document).document.live.id;
    const written = new Map<string, ReplicatedNote>();
    for (const { former, id } of continued) {
      const note =
        entryOf(notes, id) ?? newNote(groupId, { ...former, id, drawings: [] }, id !== liveId, this.#dot);
      const drawings = former.drawings.filter((drawing) => !Object.hasOwn(note.drawings, drawing.id));
      written.set(id, {
        ...note,
        drawings: this.#addDrawings(note, drawings),
        updatedAt: Math.max(note.updatedAt, former.updatedAt),
      });
    }
    this.#put({ notes: replaceEntries(notes, written) });
    this.writeTexts(new Map(continued.map(({ id, text }) => [id, { joined: text, apart: [] }])));
    if (written.has(liveId) && !Object.hasOwn(notes, liveId)) this.#put({ liveId: write(this.#dot, liveId) });
    for (const { former } of continued) this.dropNote(former.id);
    this.#dropHistoryOf(
      continued.map(({ former, text: { value } }) => ({
        ...former,
        ...value,
        attachments: [...value.attachments],
      })),
    );
  }

  /**
   * Gives notes the content back that they had. What stands there by now goes on as pins. Who is still writing that has seen the former
   * letters go, so these are new ones.
   */
  putBack(changed: ReadonlyMap<NuvrelNote, readonly LetteredText[]>): void {
    if (changed.size === 0) return;
    this.writeTexts(new Map(Array.from(changed, ([{ id }, apart]) => [id, { joined: EMPTY_TEXT, apart }])));
    const { notes } = this.#document;
    const written = new Map<string, ReplicatedNote>();
    for (const former of changed.keys()) {
      const note = notes[former.id]!;
      written.set(former.id, {
        ...note,
        content: write(this.#dot, noteContent(former)),
        drawings: this.#addDrawings(note, former.drawings),
      });
    }
    this.#put({ notes: replaceEntries(notes, written) });
    this.#dropHistoryOf([...changed.keys()]);
  }

  #addDrawings({ drawings }: ReplicatedNote, added: readonly DrawingPath[]): ReplicatedNote["drawings"] {
    const written = added.map((drawing) => [drawing.id, write(this.#dot, drawing)] as const);
    return keepDrawings(sortedMap([...Object.entries(drawings), ...written]));
  }

  /** Deletes a note that has nothing of its own any more. */
  dropNote(id: string): void {
    const { deletedPinIds, notes } = this.#document;
    if (!Object.hasOwn(notes, id)) return;
    this.#put({
      notes: replaceEntries(notes, new Map([[id, undefined]])),
      deletedPinIds: keepTombstones([...deletedPinIds, id]),
    });
  }

  /**
   * An empty live note gives way to the written one of a group that joins this one. That brings its colour and timer along, and
   * its time begins anew. `seen` is what the others had seen: a note that they know may long be a pin of theirs, and stays one.
   */
  fillLiveNote(joining: State, seen: CausalClock): void {
    const { deletedPinIds, notes } = this.#document;
    const { id } = readView(joining).document.live;
    const note = entryOf(notes, id);
    const isWritten = note !== undefined && !isPinned(note) && !isIdle(note);
    const isNew = joining.liveId.some((version) => !hasSeen(seen, version));
    if (!isWritten || !isNew || hasNuvrelNoteContent(readView(this.#document).document.live)) return;
    this.#put({
      liveId: write(this.#dot, id),
      defaultColor: write(this.#dot, winner(joining.defaultColor)),
      // Somebody may be writing the first letter in the empty one.
      importedPinIds: keepImportedPins(findLiveIds(this.#document), notes, new Set(deletedPinIds)),
    });
    this.writeTimer({ ...selectedGroupDocumentTimer(joining).value, autoClearDeadline: null });
  }

  /**
   * Keeps notes that were deleted by somebody who hadn't read all of them. They come first, however old they are: their words have
   * been nowhere else, and what was deleted meanwhile would push them out.
   */
  addHistory(...notes: readonly NuvrelNote[]): void {
    const { history } = this.#document;
    this.#addEntries(notes);
    if (this.#document.history !== history) this.#dropRepeatedDeletions();
  }

  /** All as one change: a member may bring thousands. */
  #addEntries(notes: readonly NuvrelNote[]): void {
    const { defaultColor, deletedHistoryIds, history } = this.#document;
    const deleted = idSet(deletedHistoryIds);
    const entries = allHistory(history);
    const entriesOf = listByNote(entries);
    const added = new Map<string, State["history"][string]>();
    let newest = entries.slice(0, 1);
    for (const note of notes) {
      const known = entriesOf.get(note.id) ?? [];
      const hash = digest([note.text, note.attachments, note.drawings]);
      const id = createDerivedId(HISTORY_PREFIX, note.id, Number.parseInt(hash.slice(0, 13), 16));
      const archived = known.map((entry) => entry.note);
      if (!hasNuvrelNoteContent(note) || !addsContent(note, archived) || deleted.has(id)) continue;
      const entry: AutoDeletedNote = {
        id,
        note: { ...note, color: note.color ?? winner(defaultColor) },
        deletedAt: findNextDeletion(newest, note.updatedAt),
        autoClearSeconds: 0,
        deletionReason: "manual",
      };
      newest = [entry];
      entriesOf.set(note.id, [...known, entry]);
      added.set(id, write(this.#dot, entry));
    }
    if (added.size > 0) this.#put({ history: replaceEntries(history, added) });
  }

  /**
   * Two computers that clear a note at the same moment write the same entry. Words that the shown version lacks get an entry
   * of their own, and don't stay behind it: who deletes them wants nothing of them left.
   */
  joinHistory(): void {
    const { history } = this.#document;
    const joined = new Map<string, State["history"][string]>();
    const hidden: NuvrelNote[] = [];
    for (const [id, register] of Object.entries(history)) {
      const shown = latestEntry(register);
      const notes = register.map(({ value }) => value.note).filter((note) => addsContent(note, [shown.note]));
      if (notes.length === 0) continue;
      joined.set(id, write(this.#dot, shown));
      hidden.push(...notes);
    }
    if (joined.size > 0) this.#put({ history: replaceEntries(history, joined) });
    this.#addEntries(hidden);
    this.#dropRepeatedDeletions();
  }

  /**
   * Of a note that was deleted or cleared several times, one entry stays: the fullest, else the one with the last origin. Its
   * time isn't the same on all computers, nor its id while groups join: they would drop each other's.
   */
  #dropRepeatedDeletions(): void {
    const { groupId, history } = this.#document;
    const entriesOf = listByNote(allHistory(history));
    const holds = ({ note }: AutoDeletedNote, { id }: AutoDeletedNote) =>
      history[id]!.every(({ value }) => value.note.id === note.id && !addsContent(value.note, [note]));
    const originOf = ({ id }: AutoDeletedNote) => historyOrigin(groupId, id);
    this.#dropHistory((entry) =>
      entriesOf
        .get(entry.note.id)!
        .some((other) => holds(other, entry) && (originOf(other) > originOf(entry) || !holds(entry, other))),
    );
  }

  writeTimer(timer: State["timer"][number]["value"]): void {
    this.#put({ timer: write(this.#dot, timer) });
  }

  /** What is on the board again. */
  #dropHistoryOf(shown: readonly NuvrelNote[]): void {
    const byId = new Map(shown.map((note) => [note.id, note]));
    this.#dropHistory(({ note }) => byId.has(note.id) && !addsContent(note, [byId.get(note.id)]));
  }

  #dropHistory(isDropped: (entry: AutoDeletedNote) => boolean): void {
    const { deletedHistoryIds, history } = this.#document;
    const ids = Object.keys(history).filter((id) => isDropped(latestEntry(history[id]!)));
    if (ids.length === 0) return;
    this.#put({
      history: replaceEntries(history, new Map(ids.map((id) => [id, undefined]))),
      deletedHistoryIds: keepHistoryTombstones([...deletedHistoryIds, ...ids]),
    });
  }

  #put(changed: Partial<State>): void {
    const { actor, counter } = this.#dot;
    const clock = replaceEntries(this.#document.clock, new Map([[actor, counter]]));
    this.#document = { ...this.#document, ...changed, clock };
  }
}
