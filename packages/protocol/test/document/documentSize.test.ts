/*
 * Pins down that a document can be too large to send although its notes are each within their
 * limits, once through long texts and once through drawings with many points.
 */
import { expect, test } from "vitest";
import { fitsInMessage } from "../../src/index.js";
import { note, path } from "../note/samples.js";
import { liveDocument } from "./samples.js";

/**
 * One million plain ASCII characters, so a character is one byte in UTF-8. The two counts below
 * put the limit between 15 and a little over 16 million.
 */
const text = "x".repeat(1_000_000);
const pinsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => note({ id: `pin-${index}`, text }));

test("notes that keep every limit can be too much together", () => {
  expect(fitsInMessage(liveDocument({ pins: pinsOf(15) }))).toBe(true);
  expect(fitsInMessage(liveDocument({ pins: pinsOf(16) }))).toBe(false);
  // Divisions give long decimals such as 0.3333333333333333, which take far more room as text than
  // short numbers. Four drawings of 50,000 points make 200,000, and the note stands in the
  // document as both active and live.
  const points = Array.from({ length: 50_000 }, (_, index) => ({
    x: 1 / (index + 3),
    y: index / 7,
    pressure: 0.5,
  }));
  const drawings = Array.from({ length: 4 }, (_, index) => path({ id: `path-${index}`, points }));
  expect(fitsInMessage(liveDocument({ live: note({ drawings }) }))).toBe(false);
});
