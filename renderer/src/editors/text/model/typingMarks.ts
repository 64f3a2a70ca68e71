import { type FullRichTextMarks, richTextMarksAtSelection, type TextSelection } from "@vantorel/protocol";
import { isCaret } from "./editDiff.js";
import type { EditorModel } from "./editorModel.js";
import { DEFAULT_RICH_TEXT_MARKS } from "./formattingState.js";
import { stretchToMark } from "./listItems.js";
import { spansWithin } from "./sortedSpans.js";

/**
 * The marks of the character before a caret, or those that all selected characters share. Every key press asks
 * several times, so only the formatting around the selection is looked at.
 */
export function marksAt(model: EditorModel, selection: TextSelection): FullRichTextMarks {
  const { text, richText } = model;
  const stretch = stretchToMark(model, selection);
  const start = isCaret(stretch) ? stretch.start - 1 : stretch.start;
  const ranges = spansWithin(richText.ranges, { start, end: stretch.end });
  return richTextMarksAtSelection(text, { ...richText, ranges }, stretch);
}

/**
 * What typed text will look like: as the text before the caret, unless the user chose something else there.
 * Chosen marks are carried along while the user types and end when the caret goes elsewhere.
 */
export class TypingMarks {
  #marks: FullRichTextMarks = { ...DEFAULT_RICH_TEXT_MARKS };
  #carriedAt: number | null = null;
  #isReset = false;

  get current(): FullRichTextMarks {
    return { ...this.#marks };
  }

  isCarriedAt(selection: TextSelection): boolean {
    return isCaret(selection) && selection.start === this.#carriedAt;
  }

  /** Whether formatting was taken back at this caret, lists and alignment included. */
  isResetAt(selection: TextSelection): boolean {
    return this.#isReset && this.isCarriedAt(selection);
  }

  /** Lays the chosen marks over those at the caret. */
  carry(model: EditorModel, selection: TextSelection, chosen: Partial<FullRichTextMarks>): void {
    this.follow(model, selection);
    this.#marks = { ...this.#marks, ...chosen };
    this.#carriedAt = selection.start;
  }

  reset(caret: number): void {
    this.#marks = { ...DEFAULT_RICH_TEXT_MARKS };
    this.#carriedAt = caret;
    this.#isReset = true;
  }

  endReset(): void {
    this.#isReset = false;
  }

  /** Carried marks move with the caret as the user types. */
  moveTo(caret: number): void {
    if (this.#carriedAt !== null) this.#carriedAt = caret;
  }

  /** Keeps marks that are carried at the selection; anywhere else the text decides. */
  follow(model: EditorModel, selection: TextSelection): void {
    if (!this.isCarriedAt(selection)) this.drop(model, selection);
  }

  drop(model: EditorModel, selection: TextSelection): void {
    this.#carriedAt = null;
    this.#isReset = false;
    this.#marks = marksAt(model, selection);
  }
}
