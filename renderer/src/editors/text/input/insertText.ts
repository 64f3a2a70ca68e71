import { caretAt, type FullRichTextMarks, type TextSelection } from "@vantorel/protocol";
import { cleanInsertedText } from "../model/cleanInsertedText.js";
import type { EditorModel } from "../model/editorModel.js";
import { replaceText } from "../model/replaceText.js";
import { type FormattedEdit, formatLists, type SuppressedListMarker } from "./listFormatting.js";

/** Puts a text in the place of the selection, with the caret behind it; a single character counts as typed. */
export function insertText(
  model: EditorModel,
  selection: TextSelection,
  text: string,
  marks: FullRichTextMarks,
  suppressed: SuppressedListMarker | null,
): FormattedEdit {
  const inserted = cleanInsertedText(text);
  const next = replaceText(model, selection, inserted, marks);
  const caret = caretAt(selection.start + inserted.length);
  const inputType = inserted === "\n" ? "insertParagraph" : "insertText";
  const edit = { range: selection, inserted, inputType, selection, target: null, marks, suppressed };
  return formatLists(model, next, edit, caret) ?? { model: next, selection: caret, suppressed: null };
}
