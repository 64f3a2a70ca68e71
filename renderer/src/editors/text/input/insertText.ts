import { caretAt, type FullRichTextMarks, type TextSelection } from "@vantorel/protocol";
import { cleanInsertedText } from "../model/cleanInsertedText.js";
import type { EditorModel } from "../model/editorModel.js";
import { placeItems } from "../model/listItems.js";
import { replaceText } from "../model/replaceText.js";
import {
  type FormattedEdit,
  formatLists,
  leaveUnformatted,
  type SuppressedListMarker,
} from "./listFormatting.js";

/** Of an item that was copied elsewhere. A date begins with a number too, so that takes a second one. */
const COPIED_MARKER = /^(?:• |\d+\. (?=.*\n\d+\. ))/;

/** Puts a text in the place of the selection, with the caret behind it; a single character counts as typed. */
export function insertText(
  model: EditorModel,
  wanted: TextSelection,
  text: string,
  marks: FullRichTextMarks,
  suppressed: SuppressedListMarker | null,
): FormattedEdit {
  const cleaned = cleanInsertedText(text);
  const marker = COPIED_MARKER.exec(cleaned)?.[0] ?? "";
  const { selection, dropped } = placeItems(model, wanted, marker, cleaned);
  const inserted = cleaned.slice(dropped);
  const next = replaceText(model, selection, inserted, marks);
  const caret = caretAt(selection.start + inserted.length);
  const inputType = inserted === "\n" ? "insertParagraph" : "insertText";
  const edit = { range: selection, inserted, inputType, selection, target: null, marks, suppressed };
  return formatLists(model, next, edit, caret) ?? leaveUnformatted(model, next, edit, caret);
}
