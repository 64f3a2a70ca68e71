/*
 * Guards two editing costs by comparing times within the same run, so the limits don't depend on
 * how fast the computer is. One test moves a single drawing and then all of them; the other
 * formats a long text under disjoint and under nested ranges. All input is built before the clock
 * starts, and only the calls under test are measured.
 */
import { measure, median, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { moveDrawings, normalizeRichText, type RichTextRange, setRichTextMarks } from "../src/index.js";
import { path } from "../test/note/samples.js";

test("moving one drawing of many costs next to nothing against moving all", async () => {
  // x ends at 119 / 240, so a shift by 0.1 leaves the points below 0.6.
  const points = Array.from({ length: 120 }, (_, index) => ({ x: index / 240, y: 0.5, pressure: 0.5 }));
  const drawings = Array.from({ length: 2048 }, (_, index) => path({ id: `d${index}`, points }));
  const ids = drawings.map(({ id }) => id);
  // The id lies near the middle of the list. At a tenth of the full cost, drawings that don't move
  // may be looked at but hardly copied point by point.
  const one = median(await measure(30, () => moveDrawings(drawings, ["d1000"], 0.1, 0.1)));
  const all = median(await measure(30, () => moveDrawings(drawings, ids, 0.1, 0.1)));
  expect(ratio("moving 1 of 2048 drawings against all", one, all, 0.1)).toBeLessThanOrEqual(0.1);
});

test("overlapping ranges cost no more than a few times as much as disjoint ones", async () => {
  // Ten characters a hundred thousand times make a text of 1,000,000, with a line break in each
  // piece.
  const text = "abcdefgh\n ".repeat(100_000);
  const count = 50_000;
  const createRanges = (place: (index: number) => [number, number]): RichTextRange[] =>
    Array.from({ length: count }, (_, index) => {
      const [start, end] = place(index);
      return { start, end, marks: index % 2 ? { bold: true } : { scale: 1.5, color: "red" } };
    });
  // Returns a function, so that `measure` can repeat normalizing and marking with the same ranges.
  // The italic range leaves out ten characters at either end and thus cuts through outer ranges.
  const format = (ranges: RichTextRange[]) => () => {
    const richText = normalizeRichText(text, { version: 1, ranges, paragraphs: [] });
    return setRichTextMarks(text, richText, { start: 10, end: text.length - 10 }, { italic: true });
  };
  const disjoint = createRanges((index) => [index * 20, index * 20 + 10]);
  // Each range lies ten characters further inside the one before: the first is 0 to 1,000,000, the
  // last 499,990 to 500,010. The middle is covered by all 50,000, which would expose work done per
  // pair of ranges.
  const overlapping = createRanges((index) => [index * 10, text.length - index * 10]);
  const apart = median(await measure(10, format(disjoint)));
  const nested = median(await measure(10, format(overlapping)));
  expect(
    ratio("formatting with overlapping ranges against disjoint ones", nested, apart, 3),
  ).toBeLessThanOrEqual(3);
});
