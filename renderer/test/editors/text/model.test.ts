/*
 * Checks the part of the text editor that works on plain data, without a page: cleaning up a note,
 * replacing text in it, finding out what an input replaced, carrying a selection through the edits
 * of others, and limits. Replacing gives a new model whose paragraphs fit the new text. Offsets
 * count UTF-16 units, so an emoji takes two. The random test joins the steps: runs that an edit
 * kept move the selected letters along, these are gathered into one range, and that range is
 * replaced.
 */
import { type Attachment, findRunsBetween, type RichText, type TextSelection } from "@vantorel/protocol";
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import {
  findReplacement,
  followSelected,
  remapSelectionAcrossEdit,
} from "../../../src/editors/text/model/editDiff.js";
import { createEditorModel, type EditorModel } from "../../../src/editors/text/model/editorModel.js";
import { DEFAULT_RICH_TEXT_MARKS } from "../../../src/editors/text/model/formattingState.js";
import { gatherLetters } from "../../../src/editors/text/model/gatherLetters.js";
import { replaceText } from "../../../src/editors/text/model/replaceText.js";
import {
  ATTACHMENT_LIMIT_NOTICE,
  FORMATTING_LIMIT_NOTICE,
  findExceededLimit,
  isWithinTextLimit,
  TEXT_LIMIT_NOTICE,
} from "../../../src/editors/text/model/textLimit.js";

const attachmentAt = (textOffset: number): Attachment => ({
  id: `file-${textOffset}`,
  assetId: `file-${textOffset}`,
  kind: "file",
  name: "notes.txt",
  mimeType: "text/plain",
  size: 1,
  textOffset,
});
const bold = (start: number, end: number) => ({ start, end, marks: { bold: true as const } });

describe("a note that comes in", () => {
  it("loses its carriage returns, and everything behind them keeps its place", () => {
    const richText: RichText = {
      version: 1,
      ranges: [bold(5, 7)],
      paragraphs: [{ start: 5, end: 8, alignment: "center" }],
    };
    // "\r\n" becomes one line break and the lone "\r" another, so a single unit is lost in front
    // of "cd": 5 becomes 4, and the picture goes from 7 to 6.
    const model = createEditorModel("a\r\nb\rcd\uFFFC", richText, [attachmentAt(7)]);
    expect(model.text).toBe("a\nb\ncd\uFFFC");
    expect(model.richText.ranges).toEqual([bold(4, 6)]);
    expect(model.richText.paragraphs).toEqual([{ start: 4, end: 7, alignment: "center" }]);
    expect(model.attachments[0]?.textOffset).toBe(6);
  });

  it("has no formatting that ends within an emoji", () => {
    const richText: RichText = { version: 1, ranges: [bold(0, 1), bold(3, 4)], paragraphs: [] };
    // Both inner bounds move back to where their emoji begins: 0 to 1 becomes empty and is
    // dropped, 3 to 4 becomes 2 to 4.
    expect(createEditorModel("😁😀", richText, []).richText.ranges).toEqual([bold(2, 4)]);
  });
});

describe("replacing text", () => {
  const center = { alignment: "center" as const };
  const replace = (model: EditorModel, start: number, end: number, inserted: string) =>
    replaceText(model, { start, end }, inserted, DEFAULT_RICH_TEXT_MARKS).richText.paragraphs;

  it("gives a new line the settings of the line that was broken, not of the next", () => {
    const richText: RichText = { version: 1, ranges: [], paragraphs: [{ start: 0, end: 1, ...center }] };
    // The text is now "a\n\nb": the empty line at 2 is centered like "a", while "b" at 3 still has
    // no settings.
    expect(replace(createEditorModel("a\nb", richText, []), 1, 1, "\n")).toEqual([
      { start: 0, end: 1, ...center },
      { start: 2, end: 2, ...center },
    ]);
  });

  it("ends a list where its marker is gone", () => {
    const model = createEditorModel("• a\n• b", undefined, []);
    expect(model.richText.paragraphs).toHaveLength(2);
    expect(replace(model, 0, 7, "x")).toEqual([]);
    // Without its marker the first line is just "a", so the other item begins at 2.
    expect(replace(model, 0, 2, "")).toEqual([{ start: 2, end: 5, alignment: "left", list: "bullet" }]);
    // A picture in front of the marker doesn't hide it.
    expect(replace(model, 0, 0, "\uFFFC")[0]).toMatchObject({ start: 0, end: 4, list: "bullet" });
  });

  it("takes a marker for text only where that was said of it", () => {
    const plain = { alignment: "left" as const, list: "plain" as const };
    const bullet = { alignment: "left" as const, list: "bullet" as const };
    const modelOf = (text: string) =>
      createEditorModel(text, { version: 1, ranges: [], paragraphs: [{ start: 0, end: 9, ...plain }] }, []);
    // "plain" doesn't pass to lines that are inserted with markers of their own, but a line that
    // has it keeps it while one types in it.
    expect(replace(modelOf(""), 0, 0, "• a\n• b")).toEqual([
      { start: 0, end: 3, ...bullet },
      { start: 4, end: 7, ...bullet },
    ]);
    expect(replace(modelOf("1. a"), 4, 4, "b")).toEqual([{ start: 0, end: 5, ...plain }]);
  });
});

it.each([
  ["hello", "helllo", { start: 3, end: 3 }, 4, { start: 3, end: 3 }, "l"],
  ["hello", "helo", { start: 4, end: 4 }, 3, { start: 3, end: 4 }, ""],
  ["aaaa", "aaa", { start: 1, end: 1 }, 1, { start: 1, end: 2 }, ""],
  ["one two", "one 2", { start: 0, end: 0 }, 0, { start: 4, end: 7 }, "2"],
])("finds in %j, then %j, what was replaced", (previous, next, announced, caret, range, inserted) => {
  // Comparing the texts can't tell which "l" is new, so the announced range and the caret decide.
  // They are no more than hints: in the last case 0 was announced, but the texts differ at 4 to 7.
  expect(findReplacement(previous, next, announced, caret)).toEqual({ range, inserted });
});

it.each([
  ["inserted before", "ab", "xxab", 1, 3],
  ["inserted at the caret", "ab", "axb", 1, 1],
  ["inserted after", "ab", "abx", 1, 1],
  ["replaced around", "abcd", "aXYZd", 2, 4],
  ["wrote at both ends", "one two three", "zero one two three four", 7, 12],
  ["wrote at the start and at the caret", "one two. ", "zero one two.  three", 9, 14],
])("a caret follows text that others %s", (_, previous, next, caret, expected) => {
  // What is inserted right at the caret stays behind it. In the last case "zero " moves 9 to 14,
  // and " three" moves it no further.
  const moved = remapSelectionAcrossEdit(previous, next, { start: caret, end: caret });
  expect(moved).toEqual({ start: expected, end: expected });
});

it("a caret stays behind the own line break when somebody breaks the line before it", () => {
  const selection = { start: 5, end: 5 };
  // The texts alone would fit a break at either place. These runs say that the old one went from 4
  // to 5, so the new one stands before it and the caret moves.
  const kept = [
    { from: 0, to: 0, length: 4 },
    { from: 4, to: 5, length: 1 },
  ];
  expect(remapSelectionAcrossEdit("List\n", "List\n\n", selection, kept)).toEqual({ start: 6, end: 6 });
});

it("typing over a selection deletes the letters that were selected, wherever others have written since", () => {
  const selected = "bcdef";
  const edits = fc.array(fc.tuple(fc.nat(), fc.nat(3), fc.nat(2)), { minLength: 1, maxLength: 6 });
  fc.assert(
    fc.property(edits, (others) => {
      let text = `a${selected}g`;
      let letters: readonly TextSelection[] = [{ start: 1, end: 6 }];
      for (const [index, [place, deleted, written]] of others.entries()) {
        const start = place % (text.length + 1);
        const end = Math.min(text.length, start + deleted);
        // Others write digits only, so the letters b to f in the text are always those that were
        // selected.
        const inserted = String(index).repeat(written);
        const next = text.slice(0, start) + inserted + text.slice(end);
        const nextEnd = start + inserted.length;
        const kept = findRunsBetween([{ start, end, nextStart: start, nextEnd }], text.length);
        letters = followSelected(text, next, letters, kept);
        text = next;
      }
      const { model, range } = gatherLetters(createEditorModel(text, undefined, []), letters);
      const typed = replaceText(model, range, "T", DEFAULT_RICH_TEXT_MARKS).text;
      // If others wrote "00" among the letters, as in "abc00defg", what remains beside the "T" has
      // to be "a00g".
      expect(typed.replace("T", "")).toBe(text.replace(/[b-f]/g, ""));
    }),
  );
});

describe("limits", () => {
  it.each([
    ["an emoji counts once", "", "😀".repeat(100_000), true],
    ["one character too many", "", "x".repeat(100_001), false],
    ["a text that is too long may become shorter", "x".repeat(100_003), "x".repeat(100_002), true],
    ["but not stay as long", "x".repeat(100_003), "y".repeat(100_003), false],
  ])("%s", (_, previous, next, expected) => {
    // The limit is 100,000 characters, not units: that many emojis are 200,000 units long and
    // still fit.
    expect(isWithinTextLimit(previous, next)).toBe(expected);
  });

  it("refuses what would make the whole note invalid", () => {
    const model = (text: string, attachments: number, ranges: number): EditorModel => ({
      text,
      richText: {
        version: 1,
        ranges: Array.from({ length: ranges }, (_, index) => bold(index * 2, index * 2 + 1)),
        paragraphs: [],
      },
      attachments: Array.from({ length: attachments }, (_, index) => attachmentAt(index)),
    });
    // This note is exactly at two limits and still allowed; one attachment or one range more is
    // refused.
    const full = model("", 256, 50_000);
    expect(findExceededLimit(model("", 255, 49_999), full)).toBeNull();
    expect(findExceededLimit(full, model("", 257, 1))).toBe(ATTACHMENT_LIMIT_NOTICE);
    expect(findExceededLimit(full, model("", 1, 50_001))).toBe(FORMATTING_LIMIT_NOTICE);
    expect(findExceededLimit(full, model("x".repeat(100_001), 1, 1))).toBe(TEXT_LIMIT_NOTICE);
  });
});
