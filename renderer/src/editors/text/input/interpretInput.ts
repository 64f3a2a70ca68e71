import {
  caretAt,
  type FullRichTextMarks,
  MEDIA_PLACEHOLDER,
  remapRichTextAfterEdit,
  type TextSelection,
} from "@vantorel/protocol";
import { findReplacement, isCaret, type TextReplacement } from "../model/editDiff.js";
import type { EditorModel } from "../model/editorModel.js";
import { replaceText } from "../model/replaceText.js";
import type { ViewText } from "../view/readView.js";
import {
  type FormattedEdit,
  formatLists,
  isLineBreakEdit,
  leaveUnformatted,
  type SuppressedListMarker,
} from "./listFormatting.js";

/** How the editor stood before the browser applied an input. */
export interface InputSnapshot {
  model: EditorModel;
  selection: TextSelection;
  /** What the input is about to replace, if the browser says so. */
  target: TextSelection | null;
  /** What typed characters look like. */
  marks: FullRichTextMarks;
  /** As the browser names it; empty for what an input method composed. */
  inputType: string;
  /** Whether the user chose these marks at this caret. */
  isCarried: boolean;
  suppressed: SuppressedListMarker | null;
}

export interface InterpretedInput extends FormattedEdit {
  /** Whether the editor, not the browser, decides where the selection is now. */
  placesCaret: boolean;
  /** The change of the text itself, before lists were looked at. */
  replacement: TextReplacement;
}

/**
 * What an input meant: the region's text after it, compared with the editor before it. Null when the note stays
 * as it was: nothing changed, as after a composition that was given up, or the browser broke more than it should.
 */
export function interpretInput(
  snapshot: InputSnapshot,
  view: ViewText,
  viewSelection: TextSelection,
): InterpretedInput | null {
  const { model: previous, selection, target, marks, inputType, suppressed } = snapshot;
  const attachments = readAttachments(previous, view);
  if (view.text === previous.text && attachments.length === previous.attachments.length) return null;
  if (lostAttachments(snapshot, view)) return null;
  const replacement = findReplacement(previous.text, view.text, target ?? selection, viewSelection.end);
  const next = { ...replaceInModel(snapshot, replacement, view.text), attachments };
  const edit = { ...replacement, inputType, selection, target, marks, suppressed };
  const isComposed = inputType === "";
  const isInsertion =
    isComposed || (inputType.startsWith("insert") && !isLineBreakEdit({ inputType, inserted: "" }));
  const caret = isInsertion ? caretAt(replacement.range.start + replacement.inserted.length) : viewSelection;
  const formatted = formatLists(previous, next, edit, caret);
  return {
    ...(formatted ?? leaveUnformatted(previous, next, edit, caret)),
    placesCaret: isInsertion || formatted !== null || isLineBreakEdit(edit),
    replacement,
  };
}

/** Attachments whose atoms the user deleted are gone; those that never stood in the text stay beside it. */
const readAttachments = (previous: EditorModel, view: ViewText) =>
  previous.attachments.flatMap((attachment) => {
    if (attachment.textOffset === undefined) return [attachment];
    const textOffset = view.attachmentOffsets.get(attachment.id);
    return textOffset === undefined ? [] : [{ ...attachment, textOffset }];
  });

/** Whether an attachment went missing that the input had nothing to do with. */
function lostAttachments({ model, target, selection }: InputSnapshot, view: ViewText): boolean {
  const { start, end } = target ?? selection;
  return model.attachments.some(
    ({ id, textOffset }) =>
      textOffset !== undefined &&
      model.text[textOffset] === MEDIA_PLACEHOLDER &&
      !view.attachmentOffsets.has(id) &&
      (textOffset < start - 1 || textOffset > end),
  );
}

function replaceInModel(snapshot: InputSnapshot, replacement: TextReplacement, text: string): EditorModel {
  const { model, target, marks, inputType, isCarried } = snapshot;
  if (inputType !== "insertReplacementText" || !target || isCaret(target))
    return replaceText(model, replacement.range, replacement.inserted, marks, text);
  // A corrected word looks as it did before.
  const options = { preserveReplacedMarks: true, replacementRange: target };
  const kept = isCarried ? marks : undefined;
  return {
    ...model,
    text,
    richText: remapRichTextAfterEdit(model.text, text, model.richText, kept, options),
  };
}
