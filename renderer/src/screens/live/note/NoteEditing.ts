import {
  collectEditHistoryEntries,
  findNote,
  type KeptTexts,
  type LiveDocument,
  NO_KEPT_TEXTS,
  type NoteLayout,
  type NuvrelNote,
  type TextSelection,
} from "@vantorel/protocol";
import { isWithinTextLimit } from "../../../editors/index.js";
import type { DocumentChange, NoteChange as PlainNoteChange } from "../../content/noteChanges.js";
import {
  type ChangeRecord,
  canUndoDrawing,
  EMPTY_HISTORY,
  type HistoryStep,
  type NoteHistory,
  recordChange,
  recordOthersChange,
  redoChange,
  undoChange,
} from "../../undo/noteHistory.js";
import { replaceNote, updateActiveNote } from "./updateActiveNote.js";

export interface NoteEditingHost {
  clientId: string;
  /** The tools of drawing mode are out. */
  isDrawing: boolean;
  /** What a note gets that has none yet. */
  layout: NoteLayout;
  /** The document after the change; the same one when it was refused. */
  setDocument(change: DocumentChange): LiveDocument;
  showTextLimit(): void;
  /** The session can't keep the change. What the user sees of it must go as well. */
  showRefusal(): void;
}

export type NoteChange = (note: NuvrelNote, document: LiveDocument) => NuvrelNote;

/** Every change that this window makes in the open note, and the way back. */
export class NoteEditing {
  #document: LiveDocument;
  readonly #histories = new Map<string, NoteHistory>();

  constructor(
    document: LiveDocument,
    readonly host: () => NoteEditingHost,
  ) {
    this.#document = document;
  }

  /** The newest document, also for what began before it arrived. */
  get document(): LiveDocument {
    return this.#document;
  }

  /**
   * Takes a document of the session. What is new in it was changed elsewhere. `renamed`: former ids of notes, with the
   * present ones. `keptTexts`: what it has of the texts before it, where the session knows more than they tell.
   */
  receive(
    document: LiveDocument,
    renamed: ReadonlyMap<string, string> = new Map(),
    keptTexts: KeptTexts = NO_KEPT_TEXTS,
  ): void {
    if (document === this.#document) return;
    this.#rename(renamed);
    for (const entry of collectEditHistoryEntries(this.#document, document)) {
      const { id } = entry.before;
      this.#histories.set(
        id,
        recordOthersChange(this.#historyOf(entry.before), entry, keptTexts.get(id)?.runs),
      );
    }
    this.#document = document;
  }

  #rename(renamed: ReadonlyMap<string, string>): void {
    for (const [formerId, id] of renamed) {
      const history = this.#histories.get(formerId);
      if (history) this.#histories.set(id, history);
      this.#histories.delete(formerId);
    }
  }

  setDocument(change: DocumentChange): LiveDocument {
    this.#document = this.host().setDocument((document, renamed) => {
      this.#rename(renamed);
      return change(document, renamed);
    });
    return this.#document;
  }

  /** Changes the note if it is still the open one. False when nothing changed. */
  applyNoteChange(shownId: string, change: NoteChange, record: ChangeRecord | null = null): boolean {
    const { clientId, isDrawing, layout, showTextLimit, showRefusal } = this.host();
    let noteId = shownId;
    let before: NuvrelNote | null = null;
    let isWanted = false;
    const now = Date.now();
    const { active } = this.setDocument((document, renamed) => {
      noteId = renamed.get(shownId) ?? shownId;
      before = document.active;
      return updateActiveNote(document, { noteId, clientId, isSuspended: isDrawing, now }, (note) => {
        const changed = change(note, document);
        if (changed === note) return note;
        isWanted = isWithinTextLimit(note.text, changed.text);
        if (isWanted) return { ...changed, layout: changed.layout ?? layout, updatedAt: now };
        showTextLimit();
        return note;
      });
    });
    if (active === before && isWanted) showRefusal();
    if (active.id !== noteId || active === before) return false;
    if (record) this.#record({ before: before!, localAfter: active }, record);
    return true;
  }

  /** Changes a note that may not be open any more. False when the document has none of that id. */
  changeNote(noteId: string, change: PlainNoteChange): boolean {
    let before: LiveDocument | null = null;
    let isFound = false;
    const after = this.setDocument((document) => {
      const note = findNote(document, noteId);
      before = document;
      isFound = note !== undefined;
      return note ? replaceNote(document, { ...change(note), updatedAt: Date.now() }) : document;
    });
    if (isFound && after === before) this.host().showRefusal();
    return isFound;
  }

  /** Announces a gesture with the drawing tools, which `applyNoteChange` continues. */
  beginDrawingChange(): void {
    const { active } = this.#document;
    this.#record({ before: active, localAfter: active }, { kind: "drawing" });
  }

  /** Takes back the newest change. Returns where the user goes on in the text; null where that stays the same. */
  undoLastChange(): TextSelection | null {
    return this.#step(undoChange);
  }

  undoDrawingChange(): void {
    this.#step((history, note) => undoChange(history, note, "drawing"));
  }

  redoLastChange(): TextSelection | null {
    return this.#step(redoChange);
  }

  canUndoDrawing(note: NuvrelNote): boolean {
    return canUndoDrawing(this.#historyOf(note), note);
  }

  /** A note that was deleted can't be brought back from here. */
  forget(noteId: string): void {
    this.#histories.delete(noteId);
  }

  #historyOf({ id }: NuvrelNote): NoteHistory {
    return this.#histories.get(id) ?? EMPTY_HISTORY;
  }

  #record(change: { before: NuvrelNote; localAfter: NuvrelNote }, record: ChangeRecord): void {
    this.#histories.set(change.before.id, recordChange(this.#historyOf(change.before), change, record));
  }

  /** A step that the note has no room for stays where it is. */
  #step(find: (history: NoteHistory, note: NuvrelNote) => HistoryStep | null): TextSelection | null {
    const { id } = this.#document.active;
    let step: HistoryStep | null = null;
    const isDone = this.applyNoteChange(id, (note) => {
      step = find(this.#historyOf(note), note);
      return step?.note ?? note;
    });
    const { history, selection } = (step as HistoryStep | null) ?? {};
    if (isDone && history) this.#histories.set(id, history);
    return (isDone && selection) || null;
  }
}
