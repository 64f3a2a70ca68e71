import { MAX_RICH_TEXT_SCALE, MIN_RICH_TEXT_SCALE } from "../../note/richText.js";
import type { FullRichTextMarks, RichTextMarks } from "../../note/types.js";
import { MAX_STYLE_COLOR_LENGTH } from "../../values/primitives.js";

/** Scales closer than this look alike and are the same. */
const SCALE_TOLERANCE = 0.001;

/** The scale within its limits, to two decimals; 1 for what isn't a finite number. */
export function normalizeRichTextScale(scale: unknown): number {
  if (typeof scale !== "number" || !Number.isFinite(scale)) return 1;
  return Math.round(Math.max(MIN_RICH_TEXT_SCALE, Math.min(MAX_RICH_TEXT_SCALE, scale)) * 100) / 100;
}

/** The trimmed colour; null for what is blank, too long or no text. */
export function normalizeRichTextColor(color: unknown): string | null {
  if (typeof color !== "string") return null;
  const trimmed = color.trim();
  return trimmed !== "" && trimmed.length <= MAX_STYLE_COLOR_LENGTH ? trimmed : null;
}

/** All marks of a character from any record of marks, with what is missing or invalid as in plain text. */
export function fullRichTextMarks(marks: Partial<FullRichTextMarks>): FullRichTextMarks {
  return {
    bold: marks.bold === true,
    italic: marks.italic === true,
    underline: marks.underline === true,
    strike: marks.strike === true,
    scale: normalizeRichTextScale(marks.scale),
    color: normalizeRichTextColor(marks.color),
  };
}

/** The marks as a range stores them: only what differs from plain text. */
export function compactRichTextMarks(marks: FullRichTextMarks): RichTextMarks {
  const compact: RichTextMarks = {};
  if (marks.bold) compact.bold = true;
  if (marks.italic) compact.italic = true;
  if (marks.underline) compact.underline = true;
  if (marks.strike) compact.strike = true;
  if (Math.abs(marks.scale - 1) >= SCALE_TOLERANCE) compact.scale = marks.scale;
  if (marks.color) compact.color = marks.color;
  return compact;
}

/** What a stored range says about its characters; a key it leaves out is left to the other ranges. */
export function readStoredRichTextMarks(marks: RichTextMarks): Partial<FullRichTextMarks> {
  const stored: Partial<FullRichTextMarks> = {};
  if (marks.bold === true) stored.bold = true;
  if (marks.italic === true) stored.italic = true;
  if (marks.underline === true) stored.underline = true;
  if (marks.strike === true) stored.strike = true;
  if (marks.scale !== undefined) stored.scale = normalizeRichTextScale(marks.scale);
  if (marks.color !== undefined) stored.color = normalizeRichTextColor(marks.color);
  return stored;
}

export const sameRichTextScale = (a: number, b: number): boolean => Math.abs(a - b) < SCALE_TOLERANCE;

export const sameRichTextMarks = (a: FullRichTextMarks, b: FullRichTextMarks): boolean =>
  a.bold === b.bold &&
  a.italic === b.italic &&
  a.underline === b.underline &&
  a.strike === b.strike &&
  sameRichTextScale(a.scale, b.scale) &&
  a.color === b.color;
