import {
  type Attachment,
  cutMarkRuns,
  type FullRichTextMarks,
  fullRichTextMarks,
  listKindFromLinePrefix,
  MEDIA_PLACEHOLDER,
  type RichText,
  type RichTextParagraph,
  type RichTextRange,
  rangesFromMarkRuns,
  readMarkRuns,
  splitParagraphs,
  type TextSelection,
} from "@vantorel/protocol";
import type { EditorModel } from "./editorModel.js";
import { keepCharactersWhole } from "./keepCharactersWhole.js";
import { lineEndAt, lineStartAt, paragraphAt } from "./lines.js";
import { firstEndingAfter } from "./sortedSpans.js";

const LEADING_ATTACHMENTS = new RegExp(`^${MEDIA_PLACEHOLDER}+`);

/**
 * The model with one stretch of its text replaced. The place is known, so nothing has to be guessed from a
 * comparison of texts, which cannot tell which of two equal letters is the new one. Attachments within the
 * stretch leave the note. Only the formatting beside the place is looked at. Who has the new text already gives it:
 * to put a long one together costs more than all the rest.
 */
export function replaceText(
  model: EditorModel,
  range: TextSelection,
  inserted: string,
  marks: FullRichTextMarks,
  text = model.text.slice(0, range.start) + inserted + model.text.slice(range.end),
): EditorModel {
  const { start, end } = range;
  const shift = inserted.length - (end - start);
  const ranges = replaceRanges(model.richText, range, inserted.length, marks);
  const paragraphs = replaceParagraphs(model, range, inserted, text);
  return {
    text,
    richText: keepCharactersWhole(text, { version: 1, ranges, paragraphs }),
    attachments: moveAttachments(model.attachments, range, shift),
  };
}

/** Ranges that neither touch nor adjoin the stretch stay what they are, or move with the text. */
function replaceRanges(
  richText: RichText,
  { start, end }: TextSelection,
  length: number,
  marks: FullRichTextMarks,
): RichTextRange[] {
  const { ranges } = richText;
  const first = firstEndingAfter(ranges, start - 1);
  let behind = first;
  while (behind < ranges.length && ranges[behind]!.start <= end) behind++;
  const touched = ranges.slice(first, behind);
  const touchedEnd = Math.max(end, touched.at(-1)?.end ?? 0);
  const runs = readMarkRuns(touchedEnd, { ...richText, ranges: touched });
  const shift = length - (end - start);
  return [
    ...ranges.slice(0, first),
    ...rangesFromMarkRuns([
      ...cutMarkRuns(runs, 0, start),
      ...(length === 0 ? [] : [{ start, end: start + length, marks: fullRichTextMarks(marks) }]),
      ...cutMarkRuns(runs, end, touchedEnd, shift),
    ]),
    ...ranges.slice(behind).map((range) => moveSpan(range, shift)),
  ];
}

const moveSpan = <Span extends TextSelection>(span: Span, shift: number): Span =>
  shift === 0 ? span : { ...span, start: span.start + shift, end: span.end + shift };

/**
 * New lines take the settings of the line that was edited. A list lasts as long as its markers, and so does what
 * was said against one: a list that is pasted where another ended is a list again.
 */
function replaceParagraphs(
  model: EditorModel,
  { start, end }: TextSelection,
  inserted: string,
  text: string,
): RichTextParagraph[] {
  const shift = text.length - model.text.length;
  const firstStart = lineStartAt(model.text, start);
  const lastStart = lineStartAt(model.text, end);
  const lastEnd = lineEndAt(model.text, end);
  const { paragraphs } = model.richText;
  // The settings of an empty line end where it starts.
  const touched = firstEndingAfter(paragraphs, firstStart - 1);
  const behind = firstEndingAfter(paragraphs, lastEnd);
  const first = paragraphAt(model.richText, firstStart);
  const last = paragraphAt(model.richText, lastStart);
  const lines: RichTextParagraph[] = [];

  const insertedEnd = start + inserted.length;
  for (const line of splitParagraphs(text.slice(firstStart, lastEnd + shift))) {
    const lineStart = firstStart + line.start;
    const source = lineStart >= insertedEnd ? last : first;
    const isInserted = lineStart > start && lineStart < insertedEnd;
    const alignment = source?.alignment ?? "left";
    const content = text.slice(lineStart, firstStart + line.end);
    const isPlain = !isInserted && source?.list === "plain" && beginsLikeItem(model.text, source);
    const list = isPlain ? "plain" : readListKind(content);
    const lineEnd = firstStart + line.end;
    if (list) lines.push({ start: lineStart, end: lineEnd, alignment, list });
    else if (alignment !== "left") lines.push({ start: lineStart, end: lineEnd, alignment });
  }
  const after = paragraphs.slice(behind).map((paragraph) => moveSpan(paragraph, shift));
  return [...paragraphs.slice(0, touched), ...lines, ...after];
}

const beginsLikeItem = (text: string, { start, end }: RichTextParagraph): boolean =>
  readListKind(text.slice(start, end)) !== null;

/** A picture that was dragged to an item stands before its marker. */
const readListKind = (line: string) => listKindFromLinePrefix(line.replace(LEADING_ATTACHMENTS, ""));

function moveAttachments(
  attachments: readonly Attachment[],
  { start, end }: TextSelection,
  shift: number,
): Attachment[] {
  return attachments.flatMap((attachment) => {
    const offset = attachment.textOffset;
    if (offset === undefined || offset < start) return [attachment];
    return offset < end ? [] : [{ ...attachment, textOffset: offset + shift }];
  });
}
