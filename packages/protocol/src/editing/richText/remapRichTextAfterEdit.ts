import { DEFAULT_RICH_MARKS } from "../../note/richText.js";
import type { FullRichTextMarks, RichText, TextSelection } from "../../note/types.js";
import { cutMarkRuns, type MarkRun, rangesFromMarkRuns, readMarkRuns } from "./markRuns.js";
import { fullRichTextMarks } from "./marks.js";
import { normalizeRichText } from "./normalizeRichText.js";
import {
  type ParagraphSettings,
  readParagraphSettings,
  storeParagraphSettings,
} from "./paragraphSettings.js";
import { findParagraphAt, splitParagraphs } from "./paragraphs.js";
import { type TextEditSpan, textEditSpan } from "./textEditSpan.js";
import { clampTextSelection } from "./textSelection.js";

export interface RemapRichTextOptions {
  /** A replacement keeps the marks of what it replaces, as an autocorrection should. */
  preserveReplacedMarks?: boolean;
  /** The stretch of the previous text that was replaced. */
  replacementRange?: TextSelection;
}

/** The edit as a replacement of the range that the options name; null when that doesn't explain the next text. */
export function replacementEditSpan(
  previous: string,
  next: string,
  options: RemapRichTextOptions = {},
): TextEditSpan | null {
  if (options.preserveReplacedMarks !== true || !options.replacementRange) return null;
  const { start, end } = clampTextSelection(options.replacementRange, previous.length);
  const nextEnd = end + next.length - previous.length;
  const isReplacement =
    start < end &&
    nextEnd >= start &&
    next.slice(0, start) === previous.slice(0, start) &&
    next.slice(nextEnd) === previous.slice(end);
  return isReplacement ? { prefix: start, previousEnd: end, nextEnd } : null;
}

/**
 * The formatting of the previous text carried onto the next one. Inserted text takes the marks of the character
 * before it (at the start of the text, of the one after it) with `marks` laid over them; new lines take the
 * settings of the line where the edit began.
 */
export function remapRichTextAfterEdit(
  previous: string,
  next: string,
  richText?: RichText,
  marks?: Partial<FullRichTextMarks>,
  options?: RemapRichTextOptions,
): RichText {
  if (previous === next) return normalizeRichText(next, richText);
  const replacement = replacementEditSpan(previous, next, options);
  const span = replacement ?? textEditSpan(previous, next);
  const runs = readMarkRuns(previous.length, richText);
  const inserted = replacement
    ? stretchReplacedMarks(runs, replacement, marks)
    : insertMarks(runs, span, marks);
  const shift = span.nextEnd - span.previousEnd;
  return {
    version: 1,
    ranges: rangesFromMarkRuns([
      ...cutMarkRuns(runs, 0, span.prefix),
      ...inserted,
      ...cutMarkRuns(runs, span.previousEnd, previous.length, shift),
    ]),
    paragraphs: storeParagraphSettings(remapParagraphs(previous, next, richText, span)),
  };
}

function insertMarks(
  runs: readonly MarkRun[],
  span: TextEditSpan,
  marks?: Partial<FullRichTextMarks>,
): MarkRun[] {
  if (span.nextEnd === span.prefix) return [];
  const neighbour = runs.find((run) => run.end >= span.prefix)?.marks ?? DEFAULT_RICH_MARKS;
  return [{ start: span.prefix, end: span.nextEnd, marks: fullRichTextMarks({ ...neighbour, ...marks }) }];
}

/** Spreads the marks of the replaced characters evenly over those that took their place. */
function stretchReplacedMarks(
  runs: readonly MarkRun[],
  { prefix, previousEnd, nextEnd }: TextEditSpan,
  marks?: Partial<FullRichTextMarks>,
): MarkRun[] {
  const stretch = (offset: number): number =>
    prefix + Math.ceil(((offset - prefix) * (nextEnd - prefix)) / (previousEnd - prefix));
  return cutMarkRuns(runs, prefix, previousEnd)
    .map((run) => ({
      start: stretch(run.start),
      end: stretch(run.end),
      marks: fullRichTextMarks({ ...run.marks, ...marks }),
    }))
    .filter((run) => run.start < run.end);
}

/** Gives each line of the next text the settings of the line that it came from. */
function remapParagraphs(
  previous: string,
  next: string,
  richText: RichText | undefined,
  span: TextEditSpan,
): ParagraphSettings[] {
  const settings = readParagraphSettings(previous, richText);
  const origin = (offset: number): number => {
    if (offset < span.prefix) return offset;
    return offset >= span.nextEnd ? offset - span.nextEnd + span.previousEnd : span.prefix;
  };
  return splitParagraphs(next).map(({ start, end }) => {
    const { alignment, list } = settings[findParagraphAt(settings, origin(start))]!;
    return { start, end, alignment, list };
  });
}
