import { isAbsentOr, isRecord, isTrue, isValidStyleColor, isWholeNumber } from "../values/primitives.js";
import { MAX_SYNC_RICH_TEXT_PARAGRAPHS, MAX_SYNC_RICH_TEXT_RANGES } from "./limits.js";
import type {
  FullRichTextMarks,
  RichText,
  RichTextAlignment,
  RichTextListKind,
  RichTextMarks,
  RichTextParagraph,
  RichTextRange,
} from "./types.js";

export const MIN_RICH_TEXT_SCALE = 0.75;
export const MAX_RICH_TEXT_SCALE = 2;

/** The marks of unformatted text, as the editors hold them in memory. Stored ranges never carry them. */
export const DEFAULT_RICH_MARKS: Readonly<FullRichTextMarks> = Object.freeze({
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  scale: 1,
  color: null,
});

const MARK_RULES: Record<string, (value: unknown) => boolean> = {
  bold: isTrue,
  italic: isTrue,
  underline: isTrue,
  strike: isTrue,
  scale: (value) => typeof value === "number" && value >= MIN_RICH_TEXT_SCALE && value <= MAX_RICH_TEXT_SCALE,
  color: isValidStyleColor,
};

export const isRichTextAlignment = (value: unknown): value is RichTextAlignment =>
  value === "left" || value === "right" || value === "center";

export const isRichTextListKind = (value: unknown): value is RichTextListKind =>
  value === "bullet" || value === "numbered" || value === "plain";

/** The one record that admits no unknown key. */
export function isValidRichTextMarksForSync(value: unknown): value is RichTextMarks {
  if (!isRecord(value)) return false;
  const keys = Object.keys(value);
  return (
    keys.length > 0 && keys.every((key) => Object.hasOwn(MARK_RULES, key) && MARK_RULES[key]!(value[key]))
  );
}

/** Whether a formatting fits the text that it belongs to. */
export function isValidRichTextForSync(value: unknown, text: string): value is RichText {
  if (!isRecord(value) || value.version !== 1) return false;
  const { ranges, paragraphs } = value;
  return (
    Array.isArray(ranges) &&
    ranges.length <= MAX_SYNC_RICH_TEXT_RANGES &&
    Array.isArray(paragraphs) &&
    paragraphs.length <= MAX_SYNC_RICH_TEXT_PARAGRAPHS &&
    ranges.every((range) => isValidRange(range, text)) &&
    areApart(ranges) &&
    paragraphs.every((paragraph) => isValidParagraph(paragraph, text)) &&
    areApart(paragraphs)
  );
}

const isValidRange = (value: unknown, text: string): value is RichTextRange =>
  isRecord(value) &&
  isWholeNumber(value.end, text.length) &&
  isWholeNumber(value.start, value.end - 1) &&
  isValidRichTextMarksForSync(value.marks);

const isValidParagraph = (value: unknown, text: string): value is RichTextParagraph =>
  isRecord(value) &&
  isWholeNumber(value.end, text.length) &&
  isWholeNumber(value.start, value.end) &&
  isRichTextAlignment(value.alignment) &&
  isAbsentOr(value.list, isRichTextListKind) &&
  (value.start === 0 || text[value.start - 1] === "\n") &&
  (value.end === text.length || text[value.end] === "\n");

/** Whether no two stretches overlap or are the same, in whatever order they are listed. */
function areApart(stretches: readonly { start: number; end: number }[]): boolean {
  const sorted = stretches.toSorted((left, right) => left.start - right.start || left.end - right.end);
  return sorted.every(({ start, end }, index) => {
    const previous = sorted[index - 1];
    // The second test is for empty stretches, which don't overlap even themselves.
    return !previous || (start >= previous.end && end > previous.start);
  });
}
