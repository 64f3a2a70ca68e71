import {
  type EditHistoryEntry,
  hasSameContent,
  type NuvrelNote,
  type TextRun,
  type TextSelection,
} from "@vantorel/protocol";
import { isWithinTextLimit } from "../../../editors/index.js";
import type { NoteChange } from "../../content/noteChanges.js";
import {
  type ChangeRecord,
  EMPTY_HISTORY,
  type HistoryStep,
  type NoteHistory,
  recordChange,
  recordOthersChange,
  redoChange,
  undoChange,
} from "../../undo/noteHistory.js";

/** Changes that can be taken back one by one while a pin is open. */
const PIN_NOTE_UNDO_LIMIT = 100;

export interface PinNoteHost {
  /**
   * Takes over a new version of the note, and returns the note as it is then; null when it wasn't taken. `previous` is the
   * version that was changed. `isContinued`: it is more of the change before.
   */
  onChange(note: NuvrelNote, previous: NuvrelNote, isContinued: boolean): NuvrelNote | null;
  showTextLimit(): void;
  /** The change wasn't taken. What the user sees of it must go as well. */
  dropRefused(): void;
}

/** What is done to a pin while it is open in its card, and the way back. */
export class PinNoteEditing {
  #note: NuvrelNote;
  #history: NoteHistory = EMPTY_HISTORY;
  #hasDrawn = false;

  constructor(
    note: NuvrelNote,
    readonly host: () => PinNoteHost,
  ) {
    this.#note = note;
  }

  /** The newest version, also for what began before it arrived. */
  get note(): NuvrelNote {
    return this.#note;
  }

  get canUndo(): boolean {
    return this.#history.own.length + this.#history.others.length > 0;
  }

  /** Takes the note as the board has it. What is new in it was changed elsewhere; `keptText` is what it left of the text. */
  receive(note: NuvrelNote, keptText?: readonly TextRun[]): void {
    const before = this.#note;
    this.#note = note;
    if (note !== before && !hasSameContent(before, note))
      this.#history = recordOthersChange(this.#history, { before, localAfter: note }, keptText);
  }

  applyPinNoteChange(change: NoteChange, record: ChangeRecord | null = { kind: "editing" }): boolean {
    const before = this.#note;
    const changed = change(before);
    if (changed === before) return false;
    if (!isWithinTextLimit(before.text, changed.text)) {
      this.host().showTextLimit();
      return false;
    }
    const isContinued = record === "continued" && this.#hasDrawn;
    const note = this.host().onChange({ ...changed, updatedAt: Date.now() }, before, isContinued);
    if (!note) {
      this.host().dropRefused();
      return false;
    }
    this.#note = note;
    if (record) this.#record({ before, localAfter: note }, record);
    if (record === "continued") this.#hasDrawn = true;
    return true;
  }

  /** Announces a gesture with the drawing tools, which reports its changes as continued. */
  beginDrawing(): void {
    this.#record({ before: this.#note, localAfter: this.#note }, { kind: "drawing" });
    this.#hasDrawn = false;
  }

  /** Returns where the user goes on in the text. */
  undoPinNoteChange(): TextSelection | null {
    return this.#step((history, note) => undoChange(history, note, "recorded"));
  }

  redoPinNoteChange(): TextSelection | null {
    return this.#step(redoChange);
  }

  #record(change: EditHistoryEntry, record: ChangeRecord): void {
    this.#history = recordChange(this.#history, change, record, PIN_NOTE_UNDO_LIMIT);
  }

  /** A step that the note has no room for stays where it is. */
  #step(find: (history: NoteHistory, note: NuvrelNote) => HistoryStep | null): TextSelection | null {
    const step = find(this.#history, this.#note);
    if (!step || !this.applyPinNoteChange(() => step.note, null)) return null;
    this.#history = step.history;
    return step.selection;
  }
}
