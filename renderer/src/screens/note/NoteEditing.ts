import {
  type AutoDeletedNote,
  addsContent,
  createDerivedId,
  hasNuvrelNoteContent,
  hasSameContent,
  MAX_AUTO_DELETED_NOTES,
  type NuvrelNote,
  type TextRun,
  type TextSelection,
} from "@vantorel/protocol";
import { isWithinTextLimit } from "../../editors/index.js";
import type { DeletedNotes } from "../content/changeDeletedNote.js";
import { findPushedOut } from "../content/findPushedOut.js";
import { clearNote, type NoteChange } from "../content/noteChanges.js";
import {
  type ChangeRecord,
  type Continuation,
  canUndo,
  EMPTY_HISTORY,
  findContinuedStep,
  type HistoryStep,
  type NoteHistory,
  recordChange,
  recordOthersChange,
  redoChange,
  type UndoableChanges,
  undoChange,
} from "../undo/noteHistory.js";

export interface NoteEditingHost {
  /**
   * Takes over a new version of the note, and returns the note as it is then; null when it can't be kept. `previous` is the
   * version that was changed: what others have done since then is joined with it.
   */
  write(note: NuvrelNote, previous: NuvrelNote, continuation?: Continuation): NuvrelNote | null;
  showTextLimit(): void;
  /** The change wasn't taken. What the user sees of it must go as well. */
  dropRefused(): void;
  deletedNotes: DeletedNotes;
}

/** The note as it was cleared here. Until it is back, it has an entry in the history of deleted notes, which may have pushed others out. */
interface ClearedVersion {
  readonly note: NuvrelNote;
  readonly historyId?: string | undefined;
  readonly pushedOut?: readonly AutoDeletedNote[];
}

const CONTENT = ["text", "richText", "attachments", "drawings"] as const;

/** What is done to the open note, and the way back. */
export class NoteEditing {
  #note: NuvrelNote;
  #history: NoteHistory;
  #cleared: readonly ClearedVersion[];
  #isWrittenHere: boolean;

  /** `former`: the same on a screen that is gone. What can be taken back there can be here; else what the host remembers. */
  constructor(
    note: NuvrelNote,
    readonly host: () => NoteEditingHost,
    former?: NoteEditing,
    history: NoteHistory = EMPTY_HISTORY,
  ) {
    this.#note = former ? former.#note : note;
    this.#history = former ? former.#history : history;
    this.#cleared = former ? former.#cleared : [];
    this.#isWrittenHere = former ? former.#isWrittenHere : false;
  }

  canUndo(only?: UndoableChanges): boolean {
    return canUndo(this.#history, this.#note, only);
  }

  /** Whether some of the text was written here since the note was last empty. */
  isWrittenHere({ id }: NuvrelNote): boolean {
    return this.#isWrittenHere && id === this.#note.id;
  }

  /**
   * Takes the note as the session has it. What is new in it was changed elsewhere; `keptText` is what it left of the text.
   * `renamed`: former ids of notes, with the present ones. Another note begins without a history.
   */
  receive(note: NuvrelNote, keptText?: readonly TextRun[], renamed?: ReadonlyMap<string, string>): void {
    const before = this.#note;
    this.#note = note;
    if (!hasNuvrelNoteContent(note)) this.#isWrittenHere = false;
    if (note.id !== before.id && note.id !== renamed?.get(before.id)) {
      this.#history = EMPTY_HISTORY;
      this.#cleared = [];
      this.#isWrittenHere = false;
    } else if (note !== before && !hasSameContent(before, note))
      this.#history = recordOthersChange(this.#history, { before, localAfter: note }, keptText);
  }

  /** False when nothing changed. */
  change(
    change: NoteChange,
    record: ChangeRecord | null = { kind: "editing" },
    way?: "undone" | "redone",
  ): boolean {
    const before = this.#note;
    const changed = change(before);
    if (changed === before) return false;
    if (!isWithinTextLimit(before.text, changed.text)) {
      this.host().showTextLimit();
      return false;
    }
    const step = record && findContinuedStep(this.#history, { before, localAfter: changed }, record);
    // The host hasn't heard of a gesture that was only announced.
    const isContinued = !!step && step.before !== step.localAfter;
    const continuation = isContinued ? "continued" : way;
    const note = this.host().write({ ...changed, updatedAt: Date.now() }, before, continuation);
    if (!note) {
      this.host().dropRefused();
      return false;
    }
    this.#note = note;
    const { text, richText, attachments, drawings } = changed;
    const isJoined = CONTENT.some((field) => note[field] !== changed[field]);
    const localAfter = isJoined ? { ...note, text, richText, attachments, drawings } : note;
    if (record) {
      this.#history = recordChange(this.#history, { before, localAfter }, record);
      this.#isWrittenHere ||= text !== before.text;
    }
    // What others have done since `before` is nothing to be taken back with it.
    if (isJoined) this.#history = recordOthersChange(this.#history, { before: localAfter, localAfter: note });
    return true;
  }

  /** Empties the note. What was in it is in the history of deleted notes then, as with the timer. */
  clear(): void {
    this.#cleared = [...this.#cleared, this.#file(this.#note)].slice(-MAX_AUTO_DELETED_NOTES);
    if (!this.change(clearNote)) this.#followCleared("undone");
  }

  /** A blank note gets no entry. */
  #file(note: NuvrelNote): ClearedVersion {
    const { deletedNotes } = this.host();
    const history = deletedNotes.autoDeletedNotes;
    // The note itself goes on under its id. Whoever else clears this version of it files the same.
    const id = createDerivedId("cleared:", note.id, note.updatedAt);
    const entries = deletedNotes.archiveDeletedNotes([{ ...note, id }]) ?? [];
    return { note, historyId: entries[0]?.id, pushedOut: findPushedOut(history, entries) };
  }

  /** What an undo has brought back into the note as it was `before` leaves the history, until a redo clears it again. */
  #followCleared(way: "undone" | "redone", before?: NuvrelNote): void {
    const [without, holding] = way === "undone" ? [before, this.#note] : [this.#note, before];
    this.#cleared = this.#cleared.map((cleared) => {
      const { note, historyId, pushedOut } = cleared;
      const isFiled = historyId !== undefined;
      if (isFiled !== (way === "undone")) return cleared;
      if (!addsContent(note, [without]) || addsContent(note, [holding])) return cleared;
      if (!isFiled) return this.#file(note);
      const { deletedNotes } = this.host();
      deletedNotes.deleteAutoDeletedNote(historyId);
      if (pushedOut?.length) deletedNotes.returnToHistory(pushedOut);
      return { note };
    });
  }

  /** Announces a gesture with the drawing tools, which reports its changes as continued. */
  beginDrawing(): void {
    const change = { before: this.#note, localAfter: this.#note };
    this.#history = recordChange(this.#history, change, { kind: "drawing" });
  }

  /** Takes back the newest change. Returns where the user goes on in the text; null where that stays the same. */
  undo(only?: UndoableChanges): TextSelection | null {
    const before = this.#note;
    const selection = this.#step(undoChange(this.#history, before, only), "undone");
    this.#followCleared("undone", before);
    return selection;
  }

  redo(): TextSelection | null {
    const before = this.#note;
    const selection = this.#step(redoChange(this.#history, before), "redone");
    this.#followCleared("redone", before);
    return selection;
  }

  /** A step that the note has no room for stays where it is. */
  #step(step: HistoryStep | null, way: "undone" | "redone"): TextSelection | null {
    if (!step) return null;
    const history = this.#history;
    this.#history = step.history;
    if (step.note === this.#note || this.change(() => step.note, null, way)) return step.selection;
    this.#history = history;
    return null;
  }
}
