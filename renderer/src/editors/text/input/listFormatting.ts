import {
  applyListAutoFormat,
  BULLET_MARKER,
  caretAt,
  type FullRichTextMarks,
  isLineMarker,
  isListItemKind,
  listKindFromLinePrefix,
  type RichTextListKind,
  type RichTextParagraph,
  selectionTouchesParagraph,
  setRichTextListKind,
  type TextSelection,
  textEditSpan,
} from "@vantorel/protocol";
import type { TextReplacement } from "../model/editDiff.js";
import { isCaret } from "../model/editDiff.js";
import { createEditorModel, type EditorModel } from "../model/editorModel.js";
import { lineSettingsAt } from "../model/formattingState.js";
import { lineEndAt, lineStartAt } from "../model/lines.js";
import { markerAt } from "../model/listItems.js";
import { replaceText } from "../model/replaceText.js";

/**
 * A list marker that the user turned into ordinary text. While the caret stands right behind it, nothing turns it
 * back into a list.
 */
export interface SuppressedListMarker {
  lineStart: number;
  text: string;
}

/** One change of the text, and how it came about. */
export interface TextEdit extends TextReplacement {
  inputType: string;
  /** The selection before the edit. */
  selection: TextSelection;
  /** What the browser announced to replace, if it did. */
  target: TextSelection | null;
  /** For inserted characters, markers included. */
  marks: FullRichTextMarks;
  suppressed: SuppressedListMarker | null;
}

export interface FormattedEdit {
  model: EditorModel;
  selection: TextSelection;
  suppressed: SuppressedListMarker | null;
}

const LINE_BREAKS: readonly string[] = ["insertParagraph", "insertLineBreak"];

export const isLineBreakEdit = ({ inputType, inserted }: Pick<TextEdit, "inputType" | "inserted">): boolean =>
  LINE_BREAKS.includes(inputType) || inserted.includes("\n");

/** Whether the caret still stands right behind the marker, and the marker is as it was left. */
export function isSuppressedMarkerCaret(
  text: string,
  selection: TextSelection,
  marker: SuppressedListMarker | null,
): boolean {
  if (!marker || !isCaret(selection)) return false;
  const end = marker.lineStart + marker.text.length;
  return selection.start === end && text.slice(marker.lineStart, end) === marker.text;
}

/** The text of a line up to an offset in it. */
const textBefore = (text: string, offset: number): string => text.slice(lineStartAt(text, offset), offset);

/** The model with the lines under the selection made items of that kind, or plain lines. */
export const withListKind = (
  model: EditorModel,
  selection: TextSelection,
  kind: RichTextListKind | null,
): EditorModel => ({
  ...model,
  richText: setRichTextListKind(model.text, model.richText, selection, kind),
});

/** The model with the lines under the selection made ordinary ones, also where they begin like items: with a date, say. */
export function withoutLists(model: EditorModel, selection: TextSelection): EditorModel {
  const { text } = model;
  const { richText } = withListKind(model, selection, "plain");
  const isNeedless = (line: RichTextParagraph) =>
    selectionTouchesParagraph(selection, line) && !listKindFromLinePrefix(text.slice(line.start, line.end));
  const paragraphs = richText.paragraphs.map((line) =>
    isNeedless(line) ? { ...line, list: undefined } : line,
  );
  return createEditorModel(text, { ...richText, paragraphs }, model.attachments);
}

/** The model with another text, where the change is small and may be found by comparing. */
function changeText(model: EditorModel, text: string, marks: FullRichTextMarks): EditorModel {
  const { prefix, previousEnd, nextEnd } = textEditSpan(model.text, text);
  return replaceText(model, { start: prefix, end: previousEnd }, text.slice(prefix, nextEnd), marks);
}

/**
 * What an edit turns into where lists are concerned: "- " and "1. " begin one, a line break continues or ends it,
 * a Backspace behind a marker makes the marker text. Null when the edit stays as it is.
 */
export function formatLists(
  previous: EditorModel,
  next: EditorModel,
  edit: TextEdit,
  caret: TextSelection,
): FormattedEdit | null {
  const edited = edit.target ?? edit.selection;
  const { list } = lineSettingsAt(previous, caretAt(edited.end));
  const isListLine = isListItemKind(list);
  const isLineBreak = isLineBreakEdit(edit);
  // A line that only reads like an item has been told to be none.
  const isAtStart = listKindFromLinePrefix(textBefore(previous.text, edit.range.start)) === null;
  const startsList = edit.inserted === " " && edit.range.start === edit.range.end && isAtStart;
  if (isSuppressedMarkerCaret(previous.text, edit.selection, edit.suppressed)) return null;
  if (!isListLine && !startsList) return null;
  const formatted = applyListAutoFormat(
    previous.text,
    next.text,
    edit.selection,
    caret,
    edit.inputType,
    edit.target ?? undefined,
  );
  if (!formatted) {
    // Only 1 begins a list: a line that starts with a year or a date is none, though it reads like an item.
    const typed = textBefore(next.text, caret.start);
    const isNumber = startsList && !isListLine && typed !== BULLET_MARKER && isLineMarker(typed);
    return isNumber
      ? { model: withListKind(next, caret, "plain"), selection: caret, suppressed: null }
      : null;
  }

  const { text, selection } = formatted;
  const model = text === next.text ? next : changeText(next, text, edit.marks);
  const plain = (suppressed: SuppressedListMarker | null): FormattedEdit => ({
    model: withListKind(model, selection, "plain"),
    selection,
    suppressed,
  });
  if (edit.inserted === " ") {
    const kind = listKindFromLinePrefix(textBefore(text, selection.start));
    return { model: withListKind(model, selection, kind), selection, suppressed: null };
  }
  if (isLineBreak) {
    if (endsList(previous.text, edited)) return plain(null);
    return { model, selection, suppressed: null };
  }
  const lineStart = lineStartAt(text, selection.start);
  return plain({ lineStart, text: text.slice(lineStart, selection.start) });
}

/**
 * An edit that lists have nothing to do with. What is written into the beginning of a line makes no item of it, and neither
 * does a date that only now begins one.
 */
export function leaveUnformatted(
  previous: EditorModel,
  model: EditorModel,
  { range }: Pick<TextEdit, "range">,
  caret: TextSelection,
): FormattedEdit {
  const lineStart = lineStartAt(model.text, caret.start);
  const begunLine = range.end === lineStartAt(previous.text, range.end);
  const isInMarker =
    caret.start < lineStart + markerAt(model, caret.start).length && (caret.start > lineStart || !begunLine);
  return {
    model: isCaret(caret) && isInMarker ? withListKind(model, caret, "plain") : model,
    selection: caret,
    suppressed: null,
  };
}

/** Whether the line that is broken holds its list marker and nothing else. */
function endsList(text: string, edited: TextSelection): boolean {
  const lineStart = lineStartAt(text, edited.end);
  const line = text.slice(lineStart, lineEndAt(text, edited.end));
  return isLineMarker(line) && edited.start >= lineStart;
}
