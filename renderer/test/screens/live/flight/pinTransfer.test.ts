/*
 * Checks the two computed parts of a pin's flight to the board: the keyframes between two places,
 * read back from their transform strings, and the lines of text on the card.
 */
import { expect, it } from "vitest";
import { breakLabel } from "../../../../src/screens/live/flight/drawPinTransferCard.js";
import { buildPinTransferKeyframes } from "../../../../src/screens/live/flight/pinTransferKeyframes.js";

it("the card is taken up, flies to the board and fades out there", () => {
  const frames = buildPinTransferKeyframes({ x: 300, y: 400 }, { x: 10, y: 20 });
  const read = ({ transform, opacity }: Keyframe) => {
    // The destructuring relies on the order of the numbers in the transform. The exponent belongs
    // to the pattern because a tiny value is written like 1e-15, which would otherwise count as
    // two numbers and shift those after it.
    const [x, y, degrees, scale] = String(transform)
      .match(/-?[\d.]+(e-\d+)?/g)!
      .map(Number);
    return { x, y, degrees, scale, opacity };
  };
  expect(frames).toHaveLength(31);
  expect(read(frames[0]!)).toMatchObject({ x: 300, y: 400, scale: 1, opacity: 1 });
  expect(frames.slice(5, 9).map((frame) => read(frame).scale!.toFixed(4))).toEqual([
    "1.0127",
    "1.0000",
    "1.0360",
    "0.9961",
  ]);
  expect(read(frames[28]!).opacity).toBe(1);
  expect(read(frames[29]!).opacity).toBeCloseTo(0.5556, 4);
  const end = read(frames[30]!);
  expect(end).toMatchObject({ degrees: -10, opacity: 0 });
  expect([end.x, end.y, end.scale]).toEqual([10, 20, 0.12].map((value) => expect.closeTo(value, 9)));
});

it.each([
  { text: "  milk \n bread", lines: ["milk bread"] },
  { text: "one two three four five six", lines: ["one two", "three four"] },
  { text: "Donaudampfschiff on Monday", lines: ["Donaudampfschiff", "on Monday"] },
  { text: " \n ", lines: ["Saved pin"] },
])("the card shows the first words of $text", ({ text, lines }) => {
  // At 5.5 for each character "three four" measures 55 and fits, "one two three" measures 71.5 and
  // is broken, yet a single word of 88 stays whole.
  expect(breakLabel(text, (line) => line.length * 5.5)).toEqual(lines);
});
