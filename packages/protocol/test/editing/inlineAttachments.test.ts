/*
 * Checks that attachments and the placeholder characters in a text stay together when something is
 * inserted, edited, removed or moved. The helpers turn a short notation such as "a1b" into text
 * and attachments and back again, so each expectation shows which attachment belongs to which
 * placeholder. Attachments without an offset have no placeholder and must survive such edits.
 */
import { describe, expect, it } from "vitest";
import {
  insertInlineAttachment,
  moveInlineAttachment,
  remapInlineAttachmentOffsets,
  removeInlineAttachment,
} from "../../src/editing/inlineAttachments.js";
import { hasValidNoteAttachments } from "../../src/note/attachment.js";
import type { Attachment } from "../../src/note/types.js";
import { asset } from "../note/samples.js";

/** Texts are written with a digit for each placeholder: the id of its attachment. */
const placed = (id: string, textOffset: number): Attachment => asset({ id, textOffset });
const detached: Attachment = {
  id: "old",
  name: "old.txt",
  mimeType: "text/plain",
  size: 0,
  dataUrl: "data:text/plain;base64,",
};
/**
 * A digit and the placeholder are both one character long, so the offsets in the notation are
 * those in the text: "a1b2" gives attachments at 1 and 3.
 */
const read = (drawn: string) => ({
  text: drawn.replace(/\d/g, "\uFFFC"),
  attachments: [...drawn].flatMap((id, offset) => (/\d/.test(id) ? [placed(id, offset)] : [])),
});
const write = (text: string, attachments: Attachment[]): string => {
  const characters = [...text];
  // A placeholder that no attachment points to keeps its own character and so stays visible in a
  // comparison.
  for (const { id, textOffset } of attachments) if (textOffset !== undefined) characters[textOffset] = id;
  return characters.join("");
};
/** Writes a note back, and requires that its attachments and placeholders still belong together. */
const draw = (note: { text: string; attachments: Attachment[] }): string => {
  expect(hasValidNoteAttachments(note)).toBe(true);
  return write(note.text, note.attachments);
};
const ids = (attachments: Attachment[]): string => attachments.map(({ id }) => id).join("");

it("an inserted attachment takes the place of the selection and of the attachments in it", () => {
  const { text, attachments } = read("a1b2c3");
  const { textOffset: _, ...unplaced } = placed("9", 0);
  // The selection is given backwards and still covers 1 to 4, that is "1b2". The new attachment
  // lands at 1 with the caret behind it at 2, and in the list it follows those that were kept.
  const edit = insertInlineAttachment(text, [...attachments, detached], unplaced, { start: 4, end: 1 });
  expect(draw(edit)).toBe("a9c3");
  expect(ids(edit.attachments)).toBe("3old9");
  expect(ids(edit.removedAttachments)).toBe("12");
  expect(edit.selection).toEqual({ start: 2, end: 2 });
});

describe("attachments follow an edit", () => {
  it.each<[string, string, string, string[] | undefined, string, string]>([
    ["typing in front moves them", "a1b2", "axx1b2", undefined, "axx1b2", ""],
    ["a deleted placeholder takes its attachment along", "a1b2", "ab2", undefined, "ab2", "1"],
    ["another placeholder in its place doesn't save it", "a1b", "a\uFFFC\uFFFCb", undefined, "a1\uFFFCb", ""],
    ["a named attachment leaves although its neighbour looks alike", "12a", "2a", ["1"], "2a", "1"],
    ["with several named, the rest closes up", "1a2b3c4", "ab3c", ["2", "1"], "ab3c", "124"],
  ])("%s", (_rule, previous, next, removedAttachmentIds, expected, removed) => {
    const before = read(previous);
    const nextText = next.replace(/\d/g, "\uFFFC");
    const options = removedAttachmentIds && { removedAttachmentIds };
    // Neighbouring placeholders are the same character, so the texts alone can't tell which of
    // "12" was deleted; the named ids settle it. With several named, an unnamed one whose
    // placeholder is gone leaves too, and the removed ones come in their order in the text, not in
    // that of the names.
    const result = remapInlineAttachmentOffsets(
      before.text,
      nextText,
      [...before.attachments, detached],
      options,
    );
    expect(write(nextText, result.attachments)).toBe(expected);
    expect(ids(result.removedAttachments)).toBe(removed);
    expect(result.attachments.at(-1)).toEqual(detached);
  });
});

it("a removed attachment goes with its placeholder, or alone where it has none", () => {
  const { text, attachments } = read("1a2");
  const edit = removeInlineAttachment(text, attachments, "1");
  expect([draw(edit), ids(edit.removedAttachments), edit.selection.start]).toEqual(["a2", "1", 0]);

  // The offset points at a letter, not at a placeholder. The attachment goes, the letter must
  // stay, and the caret is put at the end of the text.
  const lost = removeInlineAttachment("ab", [placed("1", 0)], "1");
  expect(lost).toEqual({
    text: "ab",
    attachments: [],
    removedAttachments: [placed("1", 0)],
    selection: { start: 2, end: 2 },
  });
  // An unknown id changes nothing.
  expect(draw(removeInlineAttachment(text, attachments, "7"))).toBe("1a2");
});

it.each([
  [0, "1ab2c", 1, true],
  [2, "a1b2c", 2, false],
  [1, "a1b2c", 2, false],
  [3, "ab12c", 3, true],
  [99, "ab2c1", 5, true],
])("an attachment moved to offset %d", (target, expected, caret, moved) => {
  const { text, attachments } = read("a1b2c");
  const bold = {
    version: 1 as const,
    ranges: [{ start: 2, end: 3, marks: { bold: true as const } }],
    paragraphs: [],
  };
  // The target is an offset in the text before the move. For 3 the attachment leaves offset 1
  // first, so it lands at 2 with the caret at 3. Targets 1 and 2 are the two sides of its present
  // place and count as no move, and 99 is limited to the end.
  const move = moveInlineAttachment(text, bold, attachments, "1", target);
  expect(draw(move)).toBe(expected);
  expect([move.selection.start, move.moved, move.removedAttachments]).toEqual([caret, moved, []]);
  // The bold range must still cover the "b", wherever the move has shifted it.
  const boldText = move.richText.ranges.map(({ start, end }) => expected.slice(start, end)).join("|");
  expect(boldText).toBe("b");
});
