/*
 * Checks how formatting is carried over when a text is replaced by its edited version. First the
 * changed stretch is found by comparing both texts, then marks and line settings are moved to
 * their new places and the new letters get theirs from the neighbours. Tables show each rule on
 * short texts, with styles written as one letter for each character. A last property feeds in
 * unrelated texts and broken formatting and asks only for a valid result.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { expandRichTextMarks } from "../../../src/editing/richText/markArray.js";
import { remapRichTextAfterEdit } from "../../../src/editing/richText/remapRichTextAfterEdit.js";
import { textEditSpan } from "../../../src/editing/richText/textEditSpan.js";
import { isValidRichTextForSync } from "../../../src/note/richText.js";
import type { RichText, RichTextMarks, RichTextParagraph } from "../../../src/note/types.js";
import { arbitraryMarks, arbitraryRichText, arbitrarySelection, arbitraryText } from "./arbitraryRichText.js";

// The common start is taken first and the common end may not overlap it: from "aaa" to "aa" the
// prefix is 2, so nothing is left for the end, and the letter from 2 to 3 counts as deleted.
it.each([
  ["abc", "abbc", [2, 2, 3]],
  ["abc", "abc", [3, 3, 3]],
  ["aaa", "aa", [2, 3, 2]],
  ["axc", "ayyc", [1, 2, 3]],
  ["", "ab", [0, 0, 2]],
])("the edit from %j to %j", (previous, next, [prefix, previousEnd, nextEnd]) => {
  expect(textEditSpan(previous, next)).toEqual({ prefix, previousEnd, nextEnd });
});

/** One letter a character: b bold, i italic, - plain. */
const marksOf: Record<string, RichTextMarks> = { b: { bold: true }, i: { italic: true } };
/**
 * Writes a range for each styled character, even beside an equal one, so the code under test has
 * to join them. The index is a valid offset only because the style letters take one code unit
 * each.
 */
const styled = (styles: string): RichText => ({
  version: 1,
  ranges: [...styles].flatMap((style, start) => {
    const marks = marksOf[style];
    return marks ? [{ start, end: start + 1, marks }] : [];
  }),
  paragraphs: [],
});
/**
 * Bold is asked first, so a character that is both bold and italic reads as b.
 */
const stylesOf = (text: string, richText: RichText): string =>
  expandRichTextMarks(text, richText)
    .map((marks) => (marks.bold ? "b" : marks.italic ? "i" : "-"))
    .join("");

describe("marks", () => {
  // In the replacement, "bc" gives way to "xyz" behind the bold "a". All three new letters become
  // bold, and the italic of the deleted "b" is lost.
  it.each([
    ["typing after a bold word is bold", "ab c", "bb--", "abx c", "bbb--"],
    ["typing at the start takes the marks of what follows", "ab", "i-", "xab", "ii-"],
    ["typing into nothing is plain", "", "", "x", "-"],
    ["what stands around a deletion keeps its marks", "abcd", "b--i", "ad", "bi"],
    ["a replacement takes the marks before it", "abcd", "bi--", "axyzd", "bbbb-"],
  ])("%s", (_rule, previous, styles, next, expected) => {
    expect(stylesOf(next, remapRichTextAfterEdit(previous, next, styled(styles)))).toBe(expected);
  });

  it("the given marks are laid over those of the neighbour", () => {
    // Bold false takes away what the new letter got from "b". A mark at its default isn't stored,
    // so just the colour remains on it.
    const carried = remapRichTextAfterEdit("ab", "abx", styled("-b"), { bold: false, color: "red" });
    expect(carried.ranges).toEqual([
      { start: 1, end: 2, marks: { bold: true } },
      { start: 2, end: 3, marks: { color: "red" } },
    ]);
  });

  // Four letters over "pq" take their marks in proportion: A and B the bold of "p", C and D the
  // italic of "q". With "z" at the end the edit reaches to 4 and no longer matches the range from
  // 1 to 3, so the usual rule applies and the plain "x" decides.
  it.each([
    ["spreads over a longer word", "-bi-", "xABCDy", { start: 1, end: 3 }, "-bbii-"],
    ["spreads over a shorter word", "-bi-", "xAy", { start: 1, end: 3 }, "-b-"],
    ["is ignored where the text changed elsewhere", "-bi-", "xABCDz", { start: 1, end: 3 }, "------"],
  ])("a correction of a known word %s", (_rule, styles, next, replacementRange, expected) => {
    const options = { preserveReplacedMarks: true, replacementRange };
    const carried = remapRichTextAfterEdit("xpqy", next, styled(styles), undefined, options);
    expect(stylesOf(next, carried)).toBe(expected);
  });
});

describe("lines", () => {
  const centered = (start: number, end: number, list?: "bullet"): RichTextParagraph =>
    list ? { start, end, alignment: "center", list } : { start, end, alignment: "center" };

  // In the last case the list kind came from the marker alone. Once the marker is deleted, it has
  // to be written down as an entry or the line would stop being a list item.
  it.each<[string, string, string, RichTextParagraph[], RichTextParagraph[]]>([
    [
      "a line broken in two stays centred",
      "ab\nc",
      "a\nb\nc",
      [centered(0, 2)],
      [centered(0, 1), centered(2, 3)],
    ],
    ["lines after the edit keep their settings", "a\nb\nc", "c", [centered(4, 5)], [centered(0, 1)]],
    ["joined lines take the settings of the first", "a\nb", "ab", [centered(0, 1)], [centered(0, 2)]],
    [
      "a line stays a list item without its marker",
      "• a",
      "a",
      [],
      [{ start: 0, end: 1, alignment: "left", list: "bullet" }],
    ],
  ])("%s", (_rule, previous, next, paragraphs, expected) => {
    const richText: RichText = { version: 1, ranges: [], paragraphs };
    expect(remapRichTextAfterEdit(previous, next, richText).paragraphs).toEqual(expected);
  });
});

it("carried formatting always fits the next text", () => {
  const arbitraryOptions = fc.option(
    fc.record({ preserveReplacedMarks: fc.boolean(), replacementRange: arbitrarySelection }),
    { nil: undefined },
  );
  // The two texts are drawn separately, so the edit may replace everything, and the replacement
  // range may lie outside both.
  fc.assert(
    fc.property(
      arbitraryText,
      arbitraryText,
      arbitraryRichText,
      arbitraryMarks,
      arbitraryOptions,
      (previous, next, richText, marks, options) => {
        const carried = remapRichTextAfterEdit(previous, next, richText, marks, options);
        expect(isValidRichTextForSync(carried, next)).toBe(true);
      },
    ),
  );
});
