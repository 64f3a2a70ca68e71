/*
 * Checks, without a browser, how an edit that a browser has already made is turned into a new
 * note. A snapshot holds the model, selection and kind of input from before; a view holds the text
 * found afterwards, with the places of its attachments. interpretInput compares the two and gives
 * a model, a selection and a suppressed marker, or null when the result can't be accepted.
 */
import { type Attachment, caretAt, type TextSelection } from "@vantorel/protocol";
import { describe, expect, it } from "vitest";
import { type InputSnapshot, interpretInput } from "../../../src/editors/text/input/interpretInput.js";
import { createEditorModel } from "../../../src/editors/text/model/editorModel.js";
import { DEFAULT_RICH_TEXT_MARKS } from "../../../src/editors/text/model/formattingState.js";

/**
 * change is spread last and replaces any default, the model included. Tests that bring their own
 * model therefore pass an empty text.
 */
const snapshotOf = (
  text: string,
  selection: TextSelection,
  change: Partial<InputSnapshot>,
): InputSnapshot => ({
  model: createEditorModel(text, undefined, []),
  selection,
  target: null,
  marks: { ...DEFAULT_RICH_TEXT_MARKS },
  inputType: "insertText",
  isCarried: false,
  suppressed: null,
  ...change,
});
/**
 * The map leads from an attachment's id to its offset in the text after the edit.
 */
const view = (text: string, attachmentOffsets = new Map<string, number>()) => ({ text, attachmentOffsets });

/** Texts with the caret written as "|". */
function interpret(before: string, after: string, change: Partial<InputSnapshot> = {}) {
  // The index of "|" is also the caret's offset once the bar is taken out, since what stands
  // before it doesn't move.
  const snapshot = snapshotOf(before.replace("|", ""), caretAt(before.indexOf("|")), change);
  const result = interpretInput(snapshot, view(after.replace("|", "")), caretAt(after.indexOf("|")))!;
  const { text, richText } = result.model;
  const { start } = result.selection;
  // The last paragraph that starts at or before the caret is the one it stands in; list is
  // undefined if there is none.
  const list = richText.paragraphs.findLast((paragraph) => paragraph.start <= start)?.list;
  return { shown: `${text.slice(0, start)}|${text.slice(start)}`, list, suppressed: result.suppressed };
}

describe("what an input means for lists", () => {
  const back = { inputType: "deleteContentBackward" };
  const enter = { inputType: "insertParagraph" };
  // Columns are the text before, what the browser made of it, the change to the snapshot, and the
  // text and list expected. Backspace in "• |a", for instance, leaves "•|a", which becomes "- |a":
  // the bullet turns into typed characters and the line is plain.
  it.each([
    ["a dash and a blank begin one", "-|", "- |", {}, "• |", "bullet"],
    ["so do 1 and a full stop", "1.|", "1. |", {}, "1. |", "numbered"],
    ["another number doesn't", "2.|a", "2. |a", {}, "2. |a", "plain"],
    ["nor does a dash within a line", "a -|", "a - |", {}, "a - |", undefined],
    ["a line break continues it", "3. a|", "3. a\n|", enter, "3. a\n4. |", "numbered"],
    ["on an empty item it ends it", "• a\n• |", "• a\n• \n|", enter, "• a\n|", "plain"],
    ["a Backspace makes the marker text", "• |a", "•|a", back, "- |a", "plain"],
  ])("%s", (_, before, after, change, shown, list) => {
    expect(interpret(before, after, change)).toMatchObject({ shown, list });
  });

  it("leaves a marker alone that was made text", () => {
    // Names the line by its start and the marker by its text. With it, deleting the blank leaves a
    // plain "-" as typed.
    const suppressed = { lineStart: 0, text: "- " };
    expect(interpret("- |", "-|", { ...back, suppressed }).shown).toBe("-|");
  });
});

it("a corrected word keeps its marks", () => {
  // The range covers "teh" and the blank. Replacing 3 letters by 5 moves its end from 4 to 6, so
  // the new word is italic throughout.
  const richText = {
    version: 1 as const,
    ranges: [{ start: 0, end: 4, marks: { italic: true as const } }],
    paragraphs: [],
  };
  const change = {
    model: createEditorModel("teh x", richText, []),
    target: { start: 0, end: 3 },
    inputType: "insertReplacementText",
  };
  const result = interpretInput(snapshotOf("", caretAt(3), change), view("their x"), caretAt(5));
  expect(result?.model.richText.ranges).toEqual([{ start: 0, end: 6, marks: { italic: true } }]);
});

describe("attachments", () => {
  const base = { name: "a", mimeType: "text/plain", size: 1 };
  // "word " fills 0 to 4, so the placeholder is at 5. The other attachment has no textOffset and
  // thus no place in the text.
  const placed: Attachment = { ...base, id: "in", assetId: "in", kind: "file", textOffset: 5 };
  const beside: Attachment = { ...base, id: "beside", dataUrl: "data:text/plain;base64,YQ==" };
  const model = createEditorModel("word \uFFFC", undefined, [placed, beside]);

  it("beside the text stay with the note while one types", () => {
    // The added "s" moves the placeholder to 6. The map says nothing of "beside", which must be
    // kept all the same.
    const typed = view("words \uFFFC", new Map([["in", 6]]));
    const result = interpretInput(snapshotOf("", caretAt(4), { model }), typed, caretAt(5));
    expect(result?.model.attachments).toEqual([{ ...placed, textOffset: 6 }, beside]);
  });

  it("that the browser lost on the way are not given up", () => {
    // The placeholder is gone although the input was plain typing, so null is expected instead of
    // a note without its file.
    const broken = view("words ");
    expect(interpretInput(snapshotOf("", caretAt(2), { model }), broken, caretAt(3))).toBeNull();
  });
});
