import {
  caretAt,
  clampTextSelection,
  composeRuns,
  type FullRichTextMarks,
  type TextRun,
  type TextSelection,
} from "@vantorel/protocol";
import type { EditorCore } from "../EditorCore.js";
import { followSelected, isCaret, spanOf, type TextReplacement } from "../model/editDiff.js";
import type { EditorModel } from "../model/editorModel.js";
import { insertFragment } from "../model/fragments.js";
import { gatherLetters } from "../model/gatherLetters.js";
import { stretchOverMarkers } from "../model/listItems.js";
import { isWithinTextLimit, TEXT_LIMIT_NOTICE } from "../model/textLimit.js";
import { marksAt } from "../model/typingMarks.js";
import { viewLinesOf } from "../view/ViewLines.js";
import { moveFocusOffset, readFocusOffset, readInputTargetRange } from "../view/viewSelection.js";
import { findFarDeletion } from "./farDeletion.js";
import { insertText } from "./insertText.js";
import { type InputSnapshot, type InterpretedInput, interpretInput } from "./interpretInput.js";

/** A note from outside, and what its text has of the one before it, where comparing the two can't tell. */
interface AdoptedNote {
  model: EditorModel;
  kept: readonly TextRun[] | undefined;
}

/**
 * Typing. The browser applies what is typed or composed at a caret to the region, where every keyboard and input
 * method works; afterwards the region is read back and compared with a snapshot from before. Where something is
 * taken away the editor acts itself: the browser rebuilds what stands around such a place, and may add a line
 * there or lose an attachment.
 */
export class TextInput {
  #pending: InputSnapshot | null = null;
  #composition: InputSnapshot | null = null;
  /** What the input method has so far. */
  #composed = "";
  /** Whether it replaces a selection that was made from its end to its start. */
  #isBackward = false;
  /** The newest note from outside that arrived while an input method was at work. */
  #waiting: AdoptedNote | null = null;

  constructor(readonly core: EditorCore) {}

  /** An announced input that never came: there was nothing to delete, say. */
  forgetAnnounced(): void {
    this.#pending = null;
  }

  beforeInput(event: InputEvent): void {
    // The host undoes changes of the note, and formatting belongs to the model.
    if (event.inputType.startsWith("history") || event.inputType.startsWith("format")) {
      event.preventDefault();
      return;
    }
    if (event.isComposing) {
      this.#composed = event.data ?? "";
      return;
    }
    // The input method didn't see this key. When it deletes what was composed, the browser never tells of an end.
    if (this.core.isComposing) this.compositionEnd();
    this.core.settleSelection();
    const snapshot = this.#captureInputSnapshot(event);
    this.#pending = snapshot;
    const isLineBreak = event.inputType === "insertParagraph" || event.inputType === "insertLineBreak";
    const data = isLineBreak ? "\n" : (event.data ?? event.dataTransfer?.getData("text/plain") ?? "");
    const isDeletion = event.inputType.startsWith("delete");
    if (!event.cancelable || (!isDeletion && (!event.inputType.startsWith("insert") || data === ""))) return;
    const { model, selection, target } = snapshot;
    const { text } = model;
    const { element } = this.core.region();
    const deletion = isCaret(selection) && findFarDeletion(element, event.inputType, text, selection.start);
    const isCorrection = event.inputType === "insertReplacementText";
    const range = deletion || ((isCaret(selection) || isCorrection) && target) || selection;
    if (!isWithinTextLimit(text, text.slice(0, range.start) + data + text.slice(range.end))) {
      event.preventDefault();
      this.#pending = null;
      this.core.showNotice(TEXT_LIMIT_NOTICE);
    } else if (data.includes("\n") || (!isCaret(range) && !isCorrection)) {
      event.preventDefault();
      this.replaceText(range, data, snapshot.marks);
    }
  }

  handleEditorInput(event: InputEvent): void {
    if (this.core.isComposing) return;
    if (event.inputType.startsWith("history")) {
      this.core.rerenderView();
      return;
    }
    this.#applyViewInput(this.#pending ?? { ...this.#captureInputSnapshot(), inputType: event.inputType });
  }

  compositionStart(): void {
    this.core.releaseSelection();
    this.core.settleSelection();
    this.#composition = this.#captureInputSnapshot();
    this.#composed = "";
    const { selection, region } = this.core;
    this.#isBackward = !isCaret(selection) && readFocusOffset(region().element) === selection.start;
    this.#pending = null;
    this.core.isComposing = true;
  }

  /** The browser has ended it, with that text, or it has to end early with what there is. */
  compositionEnd(composed = this.#composed): void {
    const { core } = this;
    core.isComposing = false;
    const snapshot = this.#composition ?? this.#captureInputSnapshot();
    this.#composition = null;
    const waiting = this.#waiting;
    this.#waiting = null;
    const { model, selection } = snapshot;
    // The browser replaced a selection without asking; what it made of the text around isn't looked at.
    const isReplacement = !isCaret(selection);
    const note = waiting ?? { model: core.model, kept: undefined };
    if (!waiting && !isReplacement && core.model === model) this.#applyViewInput(snapshot);
    else if (!isReplacement) this.#applyOnto(note, snapshot, this.#read(snapshot)?.replacement);
    else {
      const replacement = composed === "" ? undefined : { range: selection, inserted: composed };
      this.#applyOnto(note, snapshot, replacement);
      if (!replacement && this.#isBackward) this.#turnSelection();
    }
  }

  /** The keys go on moving the start of the selection. */
  #turnSelection(): void {
    const { selection, region } = this.core;
    moveFocusOffset(region().element, selection.end, false);
    moveFocusOffset(region().element, selection.start, true);
  }

  /**
   * Takes over a note from outside; false when that has to wait, because what is being composed would be lost
   * with the text around it.
   */
  adopt(model: EditorModel, kept?: readonly TextRun[]): boolean {
    this.#pending = null;
    if (this.core.isComposing) {
      const earlier = this.#waiting;
      this.#waiting = {
        model,
        kept: earlier ? earlier.kept && kept && composeRuns(earlier.kept, kept) : kept,
      };
      return false;
    }
    this.core.settleSelection();
    this.#replaceNote({ model, kept });
    return true;
  }

  /** Shows another note, with the selection where it was in the text. */
  #replaceNote({ model, kept }: AdoptedNote): void {
    const { core } = this;
    const previous = core.selection;
    const { text } = core.model;
    const follow = (selected: readonly TextSelection[]) => followSelected(text, model.text, selected, kept);
    const letters = follow(core.findLettersIn(previous));
    const { start } = spanOf(letters);
    // Marks that the user just chose outlast a change elsewhere in the note, but don't go over to another note.
    const isSamePlace = text[previous.start - 1] === model.text[start - 1];
    if (core.typing.isCarriedAt(previous) && isSamePlace) core.typing.moveTo(start);
    core.releaseSelection();
    core.suppressed = null;
    core.follow(model, letters);
    core.region().renderAround(previous, core.selection, (read) => spanOf(follow([read])));
    core.emitFormattingState(true, true);
  }

  /** Puts text in the place of the selection, as if it had been typed there. */
  insertTextAtSelection(text: string, selection?: TextSelection): void {
    const { core } = this;
    if (selection) core.moveSelection(selection);
    else core.settleSelection();
    this.replaceText(core.selection, text);
  }

  /** Puts text in the place of any stretch; whoever undoes that finds the user's own selection again. */
  replaceText(range: TextSelection, text: string, chosenMarks?: FullRichTextMarks): void {
    const { core } = this;
    const { typing, selection: previousSelection } = core;
    this.#pending = null;
    const gathered = gatherLetters(core.model, core.findLettersIn(range));
    core.moveSelection(stretchOverMarkers(gathered.model, gathered.range, text === ""));
    const isCarried = typing.isCarriedAt(core.selection);
    const marks = chosenMarks ?? core.marksAtSelection();
    const edit = insertText(gathered.model, core.selection, text, marks, core.suppressed);
    if (edit.model.text === core.model.text && isCaret(core.selection)) return;
    typing.endReset();
    core.suppressed = null;
    if (isCarried) typing.moveTo(edit.selection.start);
    this.#commit(edit.model, edit.selection, previousSelection);
  }

  /** Puts a stretch of a note in the place of the selection, with its formatting and attachments. */
  insertNote(copied: EditorModel, selection?: TextSelection): void {
    const { core } = this;
    const { selection: previousSelection } = core;
    this.#pending = null;
    if (selection) core.moveSelection(selection);
    else core.settleSelection();
    const gathered = gatherLetters(core.model, core.findLettersIn(core.selection));
    const range = stretchOverMarkers(gathered.model, gathered.range, false);
    const { model, end } = insertFragment(gathered.model, range, copied);
    core.typing.endReset();
    core.suppressed = null;
    this.#commit(model, caretAt(end), previousSelection);
  }

  #commit(model: EditorModel, selection: TextSelection, previousSelection: TextSelection): void {
    const { core } = this;
    if (!core.commitEditorModel(model, selection, previousSelection)) return;
    core.holdSelection(selection);
    core.revealSelection();
  }

  #captureInputSnapshot(event?: InputEvent): InputSnapshot {
    const { core } = this;
    const { model, typing, selection } = core;
    const target = event ? readInputTargetRange(core.region().element, event, model.text.length) : null;
    const isCarried = typing.isCarriedAt(selection);
    // The browser doesn't announce every selection that is typed over.
    const replaced = event && !isCarried ? (target ?? selection) : null;
    return {
      model,
      selection,
      target,
      marks:
        replaced && !isCaret(replaced)
          ? marksAt(model, { start: replaced.start, end: replaced.start + 1 })
          : typing.current,
      inputType: event?.inputType ?? "",
      isCarried,
      suppressed: core.suppressed,
    };
  }

  #read(snapshot: InputSnapshot): InterpretedInput | null {
    const view = viewLinesOf(this.core.region().element).readText();
    return interpretInput(snapshot, view, clampTextSelection(this.core.currentSelection(), view.text.length));
  }

  #applyViewInput(snapshot: InputSnapshot): void {
    const { core } = this;
    const { inputType } = snapshot;
    this.#pending = null;
    const result = this.#read(snapshot);
    if (!result) {
      core.moveSelection(core.currentSelection());
      core.rerenderView();
      core.emitFormattingState();
      return;
    }
    const isInsertion = inputType === "" || inputType.startsWith("insert");
    core.suppressed = result.suppressed;
    core.typing.endReset();
    if (snapshot.isCarried && isCaret(result.selection) && isInsertion)
      core.typing.moveTo(result.selection.start);
    const isAccepted = core.commitEditorModel(result.model, result.selection, snapshot.selection);
    if (isAccepted && result.placesCaret) core.holdSelection(result.selection);
  }

  /** Repeats what was composed on a note that changed meanwhile, or that the region no longer shows well. */
  #applyOnto(note: AdoptedNote, snapshot: InputSnapshot, replacement?: TextReplacement): void {
    const { model, kept } = note;
    this.core.selection = snapshot.selection;
    const letters =
      replacement &&
      followSelected(snapshot.model.text, model.text, this.core.findLettersIn(replacement.range), kept);
    this.#replaceNote(note);
    if (!letters) return;
    const gathered = gatherLetters(model, letters);
    const edit = insertText(gathered.model, gathered.range, replacement.inserted, snapshot.marks, null);
    this.#commit(edit.model, edit.selection, this.core.selection);
  }
}
