/*
 * Checks how stored formatting is brought into one regular form that fits its text. A table fixes
 * the rules for marks and lines one by one, and random texts with partly broken formatting then
 * test what must hold for any input: the result is valid and normalizing it again changes nothing.
 * A slow reader that looks at each character by itself serves as the yardstick for the code that
 * works by runs.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { expandRichTextMarks, rangesFromMarkArray } from "../../../src/editing/richText/markArray.js";
import { readStoredRichTextMarks } from "../../../src/editing/richText/marks.js";
import { compactRichText, normalizeRichText } from "../../../src/editing/richText/normalizeRichText.js";
import { clampTextSelection } from "../../../src/editing/richText/textSelection.js";
import { DEFAULT_RICH_MARKS, isValidRichTextForSync } from "../../../src/note/richText.js";
import type {
  FullRichTextMarks,
  RichText,
  RichTextParagraph,
  RichTextRange,
} from "../../../src/note/types.js";
import { arbitraryRichText, arbitraryText } from "./arbitraryRichText.js";

/**
 * Takes unknown entries so that a case can hold what the types forbid, such as null, a range
 * without marks or the alignment "justify".
 */
const formatting = (ranges: unknown[], paragraphs: unknown[] = []): RichText => ({
  version: 1,
  ranges: ranges as RichTextRange[],
  paragraphs: paragraphs as RichTextParagraph[],
});
const bold = { bold: true };
const italic = { italic: true };

// In the case with four entries the lines of "a\nb\n\nc" are 0-1, 2-3, 4-4 and 5-6. The entry from
// 1 to 2 touches the first line at its end, which counts, but only reaches the start of the
// second, which doesn't. The empty line is met by the entry from 4 to 4. "justify" is passed over
// as a whole, while "roman" loses just the list kind and keeps its alignment.
it.each<[string, string, RichText | undefined, RichText]>([
  [
    "marks of overlapping ranges add up",
    "abcdef",
    formatting([
      { start: 0, end: 4, marks: bold },
      { start: 2, end: 6, marks: italic },
    ]),
    formatting([
      { start: 0, end: 2, marks: bold },
      { start: 2, end: 4, marks: { ...bold, ...italic } },
      { start: 4, end: 6, marks: italic },
    ]),
  ],
  [
    "of two ranges that set one mark the later in the list decides",
    "abcd",
    formatting([
      { start: 1, end: 4, marks: { scale: 2, color: "red" } },
      { start: 0, end: 2, marks: { scale: 1.5, color: null } },
    ]),
    formatting([
      { start: 0, end: 2, marks: { scale: 1.5 } },
      { start: 2, end: 4, marks: { scale: 2, color: "red" } },
    ]),
  ],
  [
    "ranges are cut to the text, turned round where needed and ignored without marks",
    "abcd",
    formatting([{ start: 9, end: 2, marks: bold }, { start: 0, end: 4 }, null]),
    formatting([{ start: 2, end: 4, marks: bold }]),
  ],
  [
    "touching ranges with equal marks become one",
    "abcd",
    formatting([
      { start: 2, end: 4, marks: { ...bold, color: " " } },
      { start: 0, end: 2, marks: bold },
    ]),
    formatting([{ start: 0, end: 4, marks: bold }]),
  ],
  [
    "formatting of another version counts as none",
    "ab",
    { ...formatting([]), version: 2 as 1 },
    formatting([]),
  ],
  [
    "a marker shows the list kind",
    "• a\n12. b\n1.c",
    undefined,
    formatting(
      [],
      [
        { start: 0, end: 3, alignment: "left", list: "bullet" },
        { start: 4, end: 9, alignment: "left", list: "numbered" },
      ],
    ),
  ],
  [
    "an explicit list kind holds over the marker",
    "• a\nb",
    formatting([], [{ start: 0, end: 3, alignment: "left", list: "plain" }]),
    formatting([], [{ start: 0, end: 3, alignment: "left", list: "plain" }]),
  ],
  [
    "the last entry that reaches a line decides it, and one without a valid alignment none",
    "a\nb\n\nc",
    formatting(
      [],
      [
        { start: 0, end: 6, alignment: "center", list: "roman" },
        { start: 1, end: 2, alignment: "right" },
        { start: 4, end: 4, alignment: "right", list: "bullet" },
        { start: 0, end: 6, alignment: "justify" },
      ],
    ),
    formatting(
      [],
      [
        { start: 0, end: 1, alignment: "right" },
        { start: 2, end: 3, alignment: "center" },
        { start: 4, end: 4, alignment: "right", list: "bullet" },
        { start: 5, end: 6, alignment: "center" },
      ],
    ),
  ],
])("%s", (_rule, text, stored, expected) => {
  expect(normalizeRichText(text, stored)).toEqual(expected);
});

it("a plain text has no formatting to store", () => {
  // A scale of 1 is the default, so normalizing leaves no range, and formatting without any entry
  // is stored as undefined.
  expect(compactRichText("a\nb", formatting([{ start: 0, end: 1, marks: { scale: 1 } }]))).toBeUndefined();
});

it("whatever comes in, the result fits the text and stays as it is", () => {
  fc.assert(
    fc.property(arbitraryText, arbitraryRichText, (text, richText) => {
      const normalized = normalizeRichText(text, richText);
      expect(isValidRichTextForSync(normalized, text)).toBe(true);
      // Normalizing twice must equal normalizing once, or a note would change each time it is read
      // and stored.
      expect(normalizeRichText(text, normalized)).toEqual(normalized);
    }),
  );
});

/** The same rule told character by character. */
function readMarksPlainly(text: string, richText: RichText): FullRichTextMarks[] {
  // Offsets count UTF-16 code units, so an emoji takes two entries, as it does in the ranges.
  return Array.from({ length: text.length }, (_, offset) => {
    // Each character needs its own copy, since Object.assign below writes into it and would
    // otherwise alter the shared defaults.
    const marks = { ...DEFAULT_RICH_MARKS };
    for (const range of richText.version === 1 ? richText.ranges : []) {
      // Random ranges may run backwards, past the text or to NaN, so they are clamped before
      // offsets are compared.
      const { start, end } = clampTextSelection(range, text.length);
      // The end is exclusive, and going through the list in order lets a later range overwrite the
      // marks of an earlier one.
      if (range.marks && start <= offset && offset < end)
        Object.assign(marks, readStoredRichTextMarks(range.marks));
    }
    return marks;
  });
}

it("reading by runs gives each character the marks that reading it alone gives", () => {
  fc.assert(
    fc.property(arbitraryText, arbitraryRichText, (text, richText) => {
      const marks = readMarksPlainly(text, richText);
      expect(expandRichTextMarks(text, richText)).toEqual(marks);
      // Ranges built from the plain reading must match too, which also checks where runs are split
      // and joined.
      expect(normalizeRichText(text, richText).ranges).toEqual(rangesFromMarkArray(marks));
    }),
  );
});
