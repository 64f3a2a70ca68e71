import {
  clampTextSelection,
  isListItemKind,
  listKindFromLinePrefix,
  type RichTextParagraph,
  readLineMarker,
  type TextSelection,
} from "@vantorel/protocol";
import { isCaret } from "./editDiff.js";
import type { EditorModel } from "./editorModel.js";
import { lineEndAt, lineStartAt, paragraphAt } from "./lines.js";

/**
 * The marker in front of an item's text, "" on every other line. It is text of the note like any other, but the
 * editor treats it as the beginning of the line: nobody writes before it.
 */
export function markerOfLine(
  text: string,
  lineStart: number,
  paragraph: RichTextParagraph | undefined,
): string {
  return isListItemKind(paragraph?.list) ? readLineMarker(text.slice(lineStart, paragraph.end)) : "";
}

/** The same, for the line that holds the offset. */
export function markerAt({ text, richText }: EditorModel, offset: number): string {
  const lineStart = lineStartAt(text, offset);
  return markerOfLine(text, lineStart, paragraphAt(richText, lineStart));
}

/** Where the text of the line begins that holds the offset: behind its marker. */
export const contentStartAt = (model: EditorModel, offset: number): number =>
  lineStartAt(model.text, offset) + markerAt(model, offset).length;

/** The selection within the text, and a caret never before or in a marker. */
export function placeSelection(model: EditorModel, selection: TextSelection): TextSelection {
  const { start, end } = clampTextSelection(selection, model.text.length);
  if (start !== end) return { start, end };
  const caret = Math.max(start, contentStartAt(model, start));
  return { start: caret, end: caret };
}

/**
 * The text that selected marks concern. Of several lines the first one's marker takes part; the last one's doesn't when
 * the selection ends right behind it, as it does when whole lines are selected.
 */
export function stretchToMark(model: EditorModel, selection: TextSelection): TextSelection {
  const { text } = model;
  const lastLine = lineStartAt(text, selection.end);
  if (selection.start >= lastLine) return selection;
  const end = selection.end <= contentStartAt(model, selection.end) ? lastLine : selection.end;
  const firstLine = lineStartAt(text, selection.start);
  const takesMarker =
    selection.start <= contentStartAt(model, selection.start) && end > lineEndAt(text, firstLine) + 1;
  return { start: takesMarker ? firstLine : selection.start, end };
}

/**
 * What goes where a stretch is replaced. Lines that become one keep one marker, the first; but where whole lines are
 * deleted, the next one stays the item or the ordinary line that it is.
 */
export function stretchOverMarkers(
  model: EditorModel,
  range: TextSelection,
  isDeletion: boolean,
): TextSelection {
  const firstLine = lineStartAt(model.text, range.start);
  const lastLine = lineStartAt(model.text, range.end);
  if (firstLine === lastLine) return range;
  const lastContent = contentStartAt(model, range.end);
  const areWholeLines = range.start <= contentStartAt(model, range.start) && range.end <= lastContent;
  const isFollowed = lastContent < lineEndAt(model.text, range.end);
  if (isDeletion && areWholeLines && isFollowed && !isSameList(model, range))
    return { start: firstLine, end: lastLine };
  return { start: range.start, end: Math.max(range.end, lastContent) };
}

const isSameList = (model: EditorModel, { start, end }: TextSelection): boolean =>
  listKindFromLinePrefix(markerAt(model, start)) === listKindFromLinePrefix(markerAt(model, end));

/**
 * Where pasted text that begins with a marker goes, and how much of its beginning is left out. Whole items go in front
 * of the item that the caret is at the beginning of; anywhere else in a list the line keeps the marker that it has.
 */
export function placeItems(
  model: EditorModel,
  selection: TextSelection,
  marker: string,
  text: string,
): { selection: TextSelection; dropped: number } {
  const contentStart = contentStartAt(model, selection.start);
  const lineStart = lineStartAt(model.text, selection.start);
  if (marker === "" || contentStart === lineStart || selection.start < contentStart)
    return { selection, dropped: 0 };
  const isAtBeginning = isCaret(selection) && selection.start === contentStart;
  if (!isAtBeginning || !text.endsWith("\n")) return { selection, dropped: marker.length };
  return { selection: { start: lineStart, end: lineStart }, dropped: 0 };
}
