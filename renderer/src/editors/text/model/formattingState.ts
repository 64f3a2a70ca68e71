import {
  DEFAULT_RICH_MARKS,
  type FullRichTextMarks,
  type ListItemKind,
  type RichTextAlignment,
  type RichTextListKind,
  richTextAlignmentAtSelection,
  richTextListKindAtSelection,
  type TextSelection,
} from "@vantorel/protocol";
import type { EditorModel } from "./editorModel.js";
import { lineEndAt, lineStartAt } from "./lines.js";

/** The marks of unformatted text. */
export const DEFAULT_RICH_TEXT_MARKS = DEFAULT_RICH_MARKS;

/** What the formatting toolbar shows: the settings at the caret, or those that the whole selection shares. */
export interface FormattingState extends Record<ListItemKind, boolean> {
  scale: number;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  color: string | null;
  align: RichTextAlignment;
}

export const DEFAULT_FORMATTING_STATE: Readonly<FormattingState> = Object.freeze({
  ...DEFAULT_RICH_MARKS,
  bullet: false,
  numbered: false,
  align: "left",
});

export interface LineSettings {
  list: RichTextListKind | null;
  align: RichTextAlignment;
}

/** What the lines under a selection share. Only those lines are looked at, however long the note is. */
export function lineSettingsAt({ text, richText }: EditorModel, selection: TextSelection): LineSettings {
  const start = lineStartAt(text, selection.start);
  const end = lineEndAt(text, selection.end);
  const move = <Span extends TextSelection>(span: Span): Span => ({
    ...span,
    start: span.start - start,
    end: span.end - start,
  });
  const lines = text.slice(start, end);
  const paragraphs = richText.paragraphs.filter((line) => line.start >= start && line.end <= end).map(move);
  const settings = { ...richText, ranges: [], paragraphs };
  return {
    list: richTextListKindAtSelection(lines, settings, move(selection)),
    align: richTextAlignmentAtSelection(lines, settings, move(selection)),
  };
}

export const createFormattingState = (marks: FullRichTextMarks, lines: LineSettings): FormattingState => ({
  ...marks,
  bullet: lines.list === "bullet",
  numbered: lines.list === "numbered",
  align: lines.align,
});
