/*
 * Checks that a new stroke joins the ink group of the last word depending on where it lies and how
 * long after the word it comes.
 */
import { expect, it } from "vitest";
import { resolveInkGroupId } from "../../../src/editors/drawing/inkGroups.js";
import { drawing } from "./exampleDrawings.js";

/** A word of 0.1 by 0.05 that ended at 1000 ms. */
const word = { groupId: "word", time: 1000, bounds: { minX: 0.3, minY: 0.4, maxX: 0.4, maxY: 0.45 } };

it.each([
  ["the next letter", 0.42, 0.4, 2400, true],
  ["the next letter after a long pause", 0.42, 0.4, 2600, false],
  ["the next word", 0.48, 0.4, 1100, false],
  ["a letter put in front", 0.1, 0.4, 1100, true],
  ["an accent above", 0.35, 0.33, 1100, true],
  ["the line below", 0.35, 0.54, 1100, false],
])("%s at %d, %d after %d ms joins the ink group: %s", (_, x, y, now, joins) => {
  // The stroke reaches 0.01 right and 0.02 down. At x 0.42 its gap to the word is 0.02 and it
  // joins; at 0.48 it is 0.08 and doesn't.
  const stroke = drawing("d", [
    [x, y],
    [x + 0.01, y + 0.02],
  ]);
  expect(resolveInkGroupId(stroke, word, now) === "word").toBe(joins);
});
