/*
 * Checks the list markers at the beginning of lines, both those set while typing and those set by
 * buttons. applyListAutoFormat compares the text and selection before and after an input and gives
 * a corrected edit, or null where the input should stand as it is. The toggles work on the lines
 * that a selection touches. Text and selection are read from and drawn into one string, so a wrong
 * caret fails a test just like a wrong text.
 */
import { describe, expect, it } from "vitest";
import {
  applyListAutoFormat,
  toggleBulletMarkers,
  toggleNumberedMarkers,
} from "../../src/editing/listMarkers.js";
import type { TextSelection } from "../../src/note/types.js";

/** Texts are written with "|" for the caret, or for each end of the selection. */
function read(drawn: string): { text: string; selection: TextSelection } {
  const start = drawn.indexOf("|");
  // The first bar is gone from the text, so the last one counts one less: "|- |" selects 0 to 2.
  // With a single bar this would lie before the start, which Math.max prevents.
  return {
    text: drawn.replaceAll("|", ""),
    selection: { start, end: Math.max(start, drawn.lastIndexOf("|") - 1) },
  };
}
function draw(edit: { text: string; selection: TextSelection } | null): string | null {
  if (!edit) return null;
  const { start, end } = edit.selection;
  const selected = start === end ? "" : `${edit.text.slice(start, end)}|`;
  return `${edit.text.slice(0, start)}|${selected}${edit.text.slice(end)}`;
}

describe("formatting while typing", () => {
  // The rows give the state before, the state the input alone would produce, and the corrected
  // one. The long number is 2^53 + 1, which a JavaScript number can't hold exactly, so counting on
  // must not go through one.
  it.each([
    ["a hyphen and a space start a bullet list", "a\n-|b", "a\n- |b", "a\n• |b"],
    ["and so they do before a space", "-| b", "- | b", "• | b"],
    ["1. starts a numbered list", "1.|", "1. |", "1. |"],
    ["a hyphen within a line is a hyphen", "a -|", "a - |", null],
    ["other numbers start nothing", "2.|", "2. |", null],
    ["a hyphen adds nothing to an item that has its bullet", "a\n• -|\nb", "a\n• - |\nb", "a\n• |\nb"],
    ["nor does its own number to an item", "1. a\n2. 2.|", "1. a\n2. 2. |", "1. a\n2. |"],
    ["another number in an item may be a date", "2. 3.|", "2. 3. |", null],
    ["so may the first one, which no line break sets", "1. 1.|", "1. 1. |", null],
    ["a hyphen before an item's text is one", "• -|b", "• - |b", null],
    ["a line break continues a bullet list", "• a|\n\nb", "• a\n|\n\nb", "• a\n• |\n\nb"],
    ["a line break counts on", "9. a|", "9. a\n|", "9. a\n10. |"],
    [
      "a line break counts on beyond every number type",
      "9007199254740993. a|",
      "9007199254740993. a\n|",
      "9007199254740993. a\n9007199254740994. |",
    ],
    ["a line break in front of an item moves it down", "|3. a", "\n|3. a", "\n3. |a"],
    ["a line break on an empty item ends the list", "• a\n• |\nb", "• a\n• \n|\nb", "• a\n|\nb"],
    ["a line break elsewhere is one", "a|", "a\n|", null],
    ["a line break over a selection continues the list", "• a|b|c", "• a\n|c", "• a\n• |c"],
    [
      "a line break over lines up to an empty item ends the list and loses no text",
      "ab|c\n• |\nrest",
      "ab\n|\nrest",
      "ab\n|\nrest",
    ],
    ["a letter over a selection is a letter", "|- |", " |", null],
    ["a Backspace makes a bullet a hyphen", "a\n• |b", "a\n•|b", "a\n- |b"],
    ["a Backspace leaves a number as text", "12. |b", "12.|b", "12. |b"],
    ["a Backspace takes no second blank from a number", "1. | b", "1.| b", "1. | b"],
    ["a Backspace takes no second blank from a bullet", "• | b", "•| b", "- | b"],
    ["a Backspace within the text is one", "• a |b", "• a|b", null],
  ])("%s", (_rule, before, after, expected) => {
    const previous = read(before);
    const next = read(after);
    // No input type is passed here, so typing, line breaks and Backspace must be told apart by
    // texts and selections alone.
    expect(draw(applyListAutoFormat(previous.text, next.text, previous.selection, next.selection))).toBe(
      expected,
    );
  });

  it.each(["deleteContentForward", "deleteWordForward"])(
    "the Delete key before a second blank leaves the item alone (%s)",
    (inputType) => {
      const caret = { start: 2, end: 2 };
      // The caret stays at 2, in front of the deleted blank, whereas a Backspace would have moved
      // it to 1 and touched the marker.
      expect(applyListAutoFormat("•  b", "• b", caret, caret, inputType)).toBeNull();
    },
  );

  it("without a caret the new line is found through what was inserted", () => {
    const end = { start: 3, end: 3 };
    // The inserted line break stands at 3, so the caret is taken to be behind it, at 4, before the
    // bullet is added.
    expect(draw(applyListAutoFormat("• a", "• a\n", end, undefined, "insertParagraph"))).toBe("• a\n• |");
  });
});

describe("the list buttons", () => {
  // Without the remove argument, markers are taken away only if each touched line has the wanted
  // kind; otherwise they are added, replacing other kinds. Numbers start at 1 whatever stood there
  // before. In the last row the caret is at 2 and the bullet with its blank is two characters
  // long: subtracting them would put it at 0, on the line above, so it has to stop at the start of
  // its own line.
  it.each([
    ["bullets are added where one is missing", toggleBulletMarkers, undefined, "|• a\nb|", "|• a\n• b|"],
    ["bullets on every line are taken away", toggleBulletMarkers, undefined, "• |a\n• b|", "|a\nb|"],
    ["bullets take the place of numbers", toggleBulletMarkers, undefined, "10. a|", "• a|"],
    [
      "numbers count the touched lines",
      toggleNumberedMarkers,
      undefined,
      "x\n3. |a\nb|\n",
      "x\n1. |a\n2. b|\n",
    ],
    ["hyphens of a pasted list become bullets", toggleBulletMarkers, undefined, "|- a\n- b|", "|• a\n• b|"],
    ["numbers on every line are taken away", toggleNumberedMarkers, undefined, "7. a|", "a|"],
    ["removing takes either marker", toggleNumberedMarkers, true, "|• a\n1. b\nc|", "|a\nb\nc|"],
    ["a caret in front of the marker stays on its line", toggleBulletMarkers, undefined, "a\n|• b", "a\n|b"],
  ])("%s", (_rule, toggle, remove, before, expected) => {
    const { text, selection } = read(before);
    expect(draw(toggle(text, selection, remove))).toBe(expected);
  });
});
