import { MAX_SYNC_PINS } from "../../../document/liveDocument.js";
import type { AutoDeletedNote } from "../../../document/types.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { hasNuvrelNoteContent } from "../../../note/note.js";
import type { NuvrelNote } from "../../../note/types.js";
import { withLetters } from "../../../texts/letters.js";
import { digest } from "../../../values/canonicalJson.js";
import { createDerivedId } from "../../../values/identifiers.js";
import { historyOrigin } from "../../document/identities.js";
import { latestEntry, readView, selectedGroupDocumentTimer } from "../../document/materialize.js";
import { isPinned, keepDrawings, newNote } from "../../document/notes.js";
import { type Dot, entryOf, replaceEntries, sortedMap, winner, write } from "../../document/registers.js";
import { keepHistoryTombstones } from "../../document/tombstones.js";
import type { GroupDocumentReplicaState, ReplicatedNote, TextVersion } from "../../records.js";
import type { LetteredText } from "./joinVersions.js";

type State = GroupDocumentReplicaState;

const CONFLICT_PREFIX = "group-conflict:";
const HISTORY_PREFIX = "manual-delete:";

/** What this computer adds to a document by itself, all of it as one write. */
export class DocumentWriter {
  readonly #notes = new Map<string, ReplicatedNote>();
  /** Where it changes, and the ids that are deleted there. */
  #history: Map<string, State["history"][string]> | undefined;
  readonly #buried = new Set<string>();
  #timer: State["timer"];
  #liveId: State["liveId"];
  readonly #dot: Dot;
  #isChanged = false;

  /** Goes on with a write of the same author when `before` is the document as it was before that. */
  constructor(
    readonly document: State,
    actor: string,
    before = document,
  ) {
    const counter = entryOf(document.clock, actor) ?? 0;
    const isWritten = counter > (entryOf(before.clock, actor) ?? 0);
    this.#dot = { actor, counter: isWritten ? counter : counter + 1 };
    this.#timer = document.timer;
    this.#liveId = document.liveId;
  }

  /** The text in place of all versions. Those that can't stand there go on as pins. */
  writeText(id: string, { value, letters }: LetteredText, apart: readonly TextVersion[] = []): void {
    const note = this.#notes.get(id) ?? this.document.notes[id]!;
    for (const version of apart) this.#addConflictPin(note, version);
    this.#change(id, { ...note, content: [withLetters<TextVersion>({ ...this.#dot, value }, letters)] });
  }

  /** Every computer derives the same id for it. What has no place on a full board goes to the history. */
  #addConflictPin(note: ReplicatedNote, { value }: TextVersion): void {
    const id = CONFLICT_PREFIX + digest([note.origin, value.text, value.attachments]);
    const isKnown = Object.hasOwn(this.document.notes, id) || this.#notes.has(id);
    // Somebody has read it and deleted it.
    if (isKnown || this.document.deletedPinIds.includes(id)) return;
    const pin: NuvrelNote = {
      id,
      text: value.text,
      attachments: [...value.attachments],
      ...(value.richText && { richText: value.richText }),
      drawings: [],
      color: winner(note.color) ?? winner(this.document.defaultColor),
      ...winner(note.metadata),
      updatedAt: note.updatedAt,
    };
    const added = [...this.#notes.keys()].filter((key) => !Object.hasOwn(this.document.notes, key));
    if (readView(this.document).document.pins.length + added.length >= MAX_SYNC_PINS) this.addHistory(pin);
    else this.#change(id, newNote(this.document.groupId, pin, true, this.#dot));
  }

  /**
   * Goes on with a former live note in the next one, of that id; `text` has what was written in either. The history gives up
   * what is still there.
   */
  continueLiveNote(former: NuvrelNote, id: string, text: LetteredText): void {
    const isLive = id === readView(this.document).document.live.id;
    const known = entryOf(this.document.notes, id);
    const note = known ?? newNote(this.document.groupId, { ...former, id, drawings: [] }, !isLive, this.#dot);
    const drawings = former.drawings
      .filter((drawing) => !Object.hasOwn(note.drawings, drawing.id))
      .map((drawing) => [drawing.id, write(this.#dot, drawing)] as const);
    this.#change(id, {
      ...note,
      drawings: keepDrawings(sortedMap([...Object.entries(note.drawings), ...drawings])),
      updatedAt: Math.max(note.updatedAt, former.updatedAt),
    });
    this.writeText(id, text);
    if (!known && isLive) this.#liveId = write(this.#dot, id);
    const history = this.#readHistory();
    const shown = { ...former, ...text.value, attachments: [...text.value.attachments] };
    const isHeld = ({ note }: AutoDeletedNote) => note.id === former.id && !addsContent(note, [shown]);
    this.#dropHistory(history, [...history.values()].map(latestEntry).filter(isHeld));
  }

  /**
   * Goes on with the live note of a group that joins this one and had saved or deleted the one here. Its time begins anew: the
   * deadline was the other note's. Where the one here was cleared by its own members, the next one stays empty.
   */
  fillLiveNote(joining: State): void {
    const canBeLive = (note: ReplicatedNote | undefined) => note !== undefined && !isPinned(note);
    const find = (id: string) => this.#notes.get(id) ?? entryOf(this.document.notes, id);
    const isTaken = (id: string) => {
      const note = entryOf(joining.notes, id);
      return !canBeLive(find(id)) && (note ? isPinned(note) : joining.deletedPinIds.includes(id));
    };
    const { id } = readView(joining).document.live;
    if (!canBeLive(find(id)) || !this.#liveId.every(({ value }) => isTaken(value))) return;
    this.#liveId = write(this.#dot, id);
    this.writeTimer({ ...selectedGroupDocumentTimer(this.document).value, autoClearDeadline: null });
  }

  /**
   * Keeps a note that was deleted by somebody who hadn't read all of it. It comes first, however old it is: its words have been
   * nowhere else, and what was deleted meanwhile would push it out.
   */
  addHistory(note: NuvrelNote): void {
    if (!hasNuvrelNoteContent(note)) return;
    const history = this.#readHistory();
    const all = [...history.values()].map(latestEntry);
    const known = all.map((entry) => entry.note).filter(({ id }) => id === note.id);
    if (!addsContent(note, known)) return;
    const hash = digest([note.text, note.attachments, note.drawings]);
    const id = createDerivedId(HISTORY_PREFIX, note.id, Number.parseInt(hash.slice(0, 13), 16));
    if (this.#buried.has(id) || this.document.deletedHistoryIds.includes(id)) return;
    const entry: AutoDeletedNote = {
      id,
      note: { ...note, color: note.color ?? winner(this.document.defaultColor) },
      deletedAt: Math.max(note.updatedAt, ...all.map(({ deletedAt }) => deletedAt)),
      autoClearSeconds: 0,
      deletionReason: "manual",
    };
    this.#writeHistory(history.set(id, write(this.#dot, entry)));
  }

  /**
   * Two computers that clear a note at the same moment write the same entry. Words that the shown version lacks get an entry
   * of their own, and don't stay behind it: who deletes them wants nothing of them left.
   */
  joinHistory(): void {
    this.#history = this.#readHistory();
    for (const [id, register] of Object.entries(this.document.history)) {
      const shown = latestEntry(register);
      const hidden = register
        .map(({ value }) => value.note)
        .filter((note) => addsContent(note, [shown.note]));
      if (hidden.length === 0) continue;
      this.#writeHistory(this.#history.set(id, write(this.#dot, shown)));
      for (const note of hidden) this.addHistory(note);
    }
  }

  /**
   * Of a note that was deleted or cleared several times, one entry stays: the fullest, else the one with the last origin. Its
   * time isn't the same on all computers, nor its id while groups join: they would drop each other's.
   */
  #dropRepeatedDeletions(history: Map<string, State["history"][string]>): void {
    const entries = [...history.values()].map(latestEntry);
    const holds = (entry: AutoDeletedNote, { note }: AutoDeletedNote) =>
      entry.note.id === note.id && !addsContent(note, [entry.note]);
    const originOf = ({ id }: AutoDeletedNote) => historyOrigin(this.document.groupId, id);
    const isRepeated = (entry: AutoDeletedNote) =>
      entries.some(
        (other) => holds(other, entry) && (originOf(other) > originOf(entry) || !holds(entry, other)),
      );
    this.#dropHistory(history, entries.filter(isRepeated));
  }

  writeTimer(timer: State["timer"][number]["value"]): void {
    this.#timer = write(this.#dot, timer);
    this.#isChanged = true;
  }

  /** The document with all that; itself when there was nothing to write. */
  finish(): State {
    if (this.#history) this.#dropRepeatedDeletions(this.#history);
    if (!this.#isChanged) return this.document;
    const { notes, clock, history, deletedHistoryIds } = this.document;
    const { actor, counter } = this.#dot;
    return {
      ...this.document,
      clock: replaceEntries(clock, new Map([[actor, counter]])),
      notes: replaceEntries(notes, this.#notes),
      history: this.#history ? sortedMap(this.#history) : history,
      timer: this.#timer,
      liveId: this.#liveId,
      deletedHistoryIds:
        this.#buried.size > 0
          ? keepHistoryTombstones([...deletedHistoryIds, ...this.#buried])
          : deletedHistoryIds,
    };
  }

  #readHistory(): Map<string, State["history"][string]> {
    return this.#history ?? new Map(Object.entries(this.document.history));
  }

  #dropHistory(history: Map<string, State["history"][string]>, dropped: readonly AutoDeletedNote[]): void {
    if (dropped.length === 0) return;
    for (const { id } of dropped) {
      history.delete(id);
      this.#buried.add(id);
    }
    this.#writeHistory(history);
  }

  #writeHistory(history: Map<string, State["history"][string]>): void {
    this.#history = history;
    this.#isChanged = true;
  }

  #change(id: string, note: ReplicatedNote): void {
    this.#notes.set(id, note);
    this.#isChanged = true;
  }
}
