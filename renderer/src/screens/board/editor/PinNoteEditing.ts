import {
  type Attachment,
  type DrawingPath,
  hasSameContent,
  mergeListByIdThreeWay,
  type NoteColor,
  type NuvrelNote,
  type RichText,
  type TextSelection,
} from "@vantorel/protocol";
import { isWithinTextLimit } from "../../../editors/index.js";
import {
  continueDrawing,
  EMPTY_HISTORY,
  type HistoryStep,
  type NoteHistory,
  type OwnChange,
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
}

/** How a change is remembered: as a step of its own, as more of the gesture before it, or not at all. */
type Recorded = Pick<OwnChange, "selectionBefore" | "selectionAfter"> | "continued" | null;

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

  /** Takes the note as the board has it. What is new in it was changed elsewhere. */
  receive(note: NuvrelNote): void {
    const before = this.#note;
    this.#note = note;
    if (note !== before && !hasSameContent(before, note))
      this.#history = recordOthersChange(this.#history, { before, localAfter: note });
  }

  applyPinNoteChange(change: (note: NuvrelNote) => NuvrelNote, recorded: Recorded = {}): boolean {
    const before = this.#note;
    const changed = change(before);
    if (changed === before) return false;
    if (!isWithinTextLimit(before.text, changed.text)) {
      this.host().showTextLimit();
      return false;
    }
    const isContinued = recorded === "continued" && this.#hasDrawn;
    const note = this.host().onChange({ ...changed, updatedAt: Date.now() }, before, isContinued);
    if (!note) return false;
    this.#note = note;
    if (recorded === "continued") {
      this.#history = continueDrawing(this.#history, { before, localAfter: note });
      this.#hasDrawn = true;
    } else if (recorded)
      this.#history = recordChange(
        this.#history,
        { ...recorded, kind: "editing", before, localAfter: note },
        PIN_NOTE_UNDO_LIMIT,
      );
    return true;
  }

  /** Announces a gesture with the drawing tools, which reports its changes as continued. */
  beginDrawing(): void {
    const gesture: OwnChange = { kind: "drawing", before: this.#note, localAfter: this.#note };
    this.#history = recordChange(this.#history, gesture, PIN_NOTE_UNDO_LIMIT);
    this.#hasDrawn = false;
  }

  /** Returns where the user goes on in the text. */
  undoPinNoteChange(): TextSelection | null {
    return this.#step((history, note) => undoChange(history, note, "recorded"));
  }

  redoPinNoteChange(): TextSelection | null {
    return this.#step(redoChange);
  }

  /** A step that the note has no room for stays where it is. */
  #step(find: (history: NoteHistory, note: NuvrelNote) => HistoryStep | null): TextSelection | null {
    const step = find(this.#history, this.#note);
    if (!step || !this.applyPinNoteChange(() => step.note, null)) return null;
    this.#history = step.history;
    return step.selection;
  }
}

type NoteChange = (note: NuvrelNote) => NuvrelNote;

export const setText =
  (text: string, richText: RichText | undefined, attachments: Attachment[]): NoteChange =>
  ({ richText: _, ...note }) => ({ ...note, text, ...(richText && { richText }), attachments });

/** `previous` is the list that was drawn on: what others have drawn since then stays. */
export const setDrawings =
  (drawings: DrawingPath[], previous: DrawingPath[]): NoteChange =>
  (note) => ({
    ...note,
    drawings:
      note.drawings === previous ? drawings : mergeListByIdThreeWay(drawings, previous, note.drawings),
  });

export const setColor =
  (color: NoteColor): NoteChange =>
  (note) =>
    (note.color ?? "default") === color ? note : { ...note, color };

export const setImageWidth =
  (attachmentId: string, displayWidth: number): NoteChange =>
  (note) => ({
    ...note,
    attachments: note.attachments.map((attachment) =>
      attachment.id === attachmentId ? ({ ...attachment, displayWidth } as Attachment) : attachment,
    ),
  });

export const clearPinNote: NoteChange = ({ richText: _, ...note }) => ({
  ...note,
  text: "",
  attachments: [],
  drawings: [],
});
