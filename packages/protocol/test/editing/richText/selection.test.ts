/*
 * Checks what a selection shows of its formatting and what changes when marks, alignment or list
 * kind are set on it. Reading and writing use the same offsets: marks belong to the characters
 * between start and end, line settings to whole lines that the selection touches. The cases build
 * on results of earlier calls, so a change also has to leave the rest alone. A final property runs
 * the setters on random input and asks for formatting that is valid for syncing.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import {
  richTextMarksAtSelection,
  setRichTextColor,
  setRichTextMarks,
  setRichTextScale,
} from "../../../src/editing/richText/selectionMarks.js";
import {
  richTextAlignmentAtSelection,
  richTextListKindAtSelection,
  setRichTextAlignment,
  setRichTextListKind,
} from "../../../src/editing/richText/selectionParagraphs.js";
import { DEFAULT_RICH_MARKS, isValidRichTextForSync } from "../../../src/note/richText.js";
import type { RichText } from "../../../src/note/types.js";
import { arbitraryMarks, arbitraryRichText, arbitrarySelection, arbitraryText } from "./arbitraryRichText.js";

/**
 * With one argument this is a caret.
 */
const at = (start: number, end = start) => ({ start, end });

it("a selection shows the marks that all its characters share, a caret those before it", () => {
  const richText: RichText = {
    version: 1,
    ranges: [
      { start: 0, end: 2, marks: { bold: true, scale: 1.5, color: "red" } },
      { start: 2, end: 3, marks: { bold: true, scale: 2, color: "red" } },
    ],
    paragraphs: [],
  };
  const shown = (start: number, end?: number) => richTextMarksAtSelection("abcd", richText, at(start, end));
  // Nothing stands before a caret at 0, so it shows the defaults, although the character behind it
  // is bold.
  expect(shown(0)).toEqual(DEFAULT_RICH_MARKS);
  // The caret at 2 takes the scale of 1.5 from the character at 1, not the 2 of the one that
  // follows.
  expect(shown(2)).toEqual({ ...DEFAULT_RICH_MARKS, bold: true, scale: 1.5, color: "red" });
  // The scales 1.5 and 2 differ, so the default stands for them, while bold and red are shared.
  // One more, plain character in the next check takes these away as well.
  expect(shown(0, 3)).toEqual({ ...DEFAULT_RICH_MARKS, bold: true, color: "red" });
  expect(shown(0, 4)).toEqual(DEFAULT_RICH_MARKS);
});

// Scales are held between 0.75 and 2 and rounded to two decimals. NaN leaves no mark and so no
// range, which is why the index is read with a question mark.
it.each([
  [3, 2],
  [0.5, 0.75],
  [1.234, 1.23],
  [Number.NaN, undefined],
])("a scale of %d is stored as %s", (scale, stored) => {
  expect(setRichTextScale("ab", undefined, at(0, 2), scale).ranges[0]?.marks.scale).toBe(stored);
});

// The text is red beforehand, so undefined shows that a blank, overlong or null colour removes the
// old one and doesn't leave it in place.
it.each([
  ["  blue ", "blue"],
  ["x".repeat(33), undefined],
  [" ", undefined],
  [null, undefined],
])("the colour %j is stored as %s", (color, stored) => {
  const red: RichText = {
    version: 1,
    ranges: [{ start: 0, end: 2, marks: { color: "red" } }],
    paragraphs: [],
  };
  expect(setRichTextColor("ab", red, at(0, 2), color).ranges[0]?.marks.color).toBe(stored);
});

it("marks change the selected characters alone, and nothing at a caret", () => {
  // The selection runs backwards, from 3 to 1, and must count as 1 to 3.
  const bold = setRichTextMarks("abcd", undefined, at(3, 1), { bold: true });
  expect(bold.ranges).toEqual([{ start: 1, end: 3, marks: { bold: true } }]);
  expect(setRichTextMarks("abcd", bold, at(2), { italic: true })).toEqual(bold);
  expect(setRichTextMarks("abcd", bold, at(2, 3), { bold: false }).ranges).toEqual([
    { start: 1, end: 2, marks: { bold: true } },
  ]);
});

it("alignment and list kind change the touched lines and leave each other alone", () => {
  const text = "a\nb\nc";
  // The range begins at the end of the first line, which counts, and ends where the last one starts, which doesn't.
  const centered = setRichTextAlignment(text, undefined, at(1, 4), "center");
  expect(centered.paragraphs).toEqual([
    { start: 0, end: 1, alignment: "center" },
    { start: 2, end: 3, alignment: "center" },
  ]);
  // Offset 3 is the end of the second line, so that line is touched too. The third had no entry
  // yet and gets one with the default alignment, left.
  const list = setRichTextListKind(text, centered, at(3, 5), "numbered");
  expect(list.paragraphs).toEqual([
    { start: 0, end: 1, alignment: "center" },
    { start: 2, end: 3, alignment: "center", list: "numbered" },
    { start: 4, end: 5, alignment: "left", list: "numbered" },
  ]);
  expect(richTextAlignmentAtSelection(text, list, at(0, 3))).toBe("center");
  // The touched lines are centred and left, and for mixed alignments left is shown. For mixed list
  // kinds, two lines below, it is null.
  expect(richTextAlignmentAtSelection(text, list, at(2, 5))).toBe("left");
  expect(richTextListKindAtSelection(text, list, at(2, 5))).toBe("numbered");
  expect(richTextListKindAtSelection(text, list, at(0, 5))).toBeNull();
  // Without its list kind the third line has only defaults left, so its entry goes and the earlier
  // result is reached again.
  expect(setRichTextListKind(text, list, at(2, 5), null)).toEqual(centered);
});

it("every formatting operation gives formatting that can be shared", () => {
  fc.assert(
    fc.property(
      arbitraryText,
      arbitraryRichText,
      arbitrarySelection,
      arbitraryMarks,
      (text, richText, selection, marks) => {
        // Each setter starts from the same random formatting, so a failure points to one of them
        // and not to a chain.
        for (const changed of [
          setRichTextMarks(text, richText, selection, marks),
          setRichTextAlignment(text, richText, selection, "right"),
          setRichTextListKind(text, richText, selection, "plain"),
        ]) {
          expect(isValidRichTextForSync(changed, text)).toBe(true);
        }
      },
    ),
  );
});
