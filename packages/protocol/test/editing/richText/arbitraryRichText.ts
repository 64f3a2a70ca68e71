import fc from "fast-check";
import type { RichText } from "../../../src/note/types.js";

/** Texts rich in what the rules look at: line feeds, list markers, white space and surrogate pairs. */
export const arbitraryText: fc.Arbitrary<string> = fc
  .array(fc.constantFrom("a", "b", " ", "\n", "\r\n", "• ", "1. ", "- ", "😀", "\t"), { maxLength: 14 })
  .map((pieces) => pieces.join(""));

const arbitraryOffset = fc.oneof(
  fc.integer({ min: -2, max: 24 }),
  fc.constantFrom(1.5, Number.NaN, Infinity),
);

export const arbitrarySelection = fc.record({ start: arbitraryOffset, end: arbitraryOffset });

export const arbitraryMarks = fc.record(
  {
    bold: fc.boolean(),
    italic: fc.boolean(),
    underline: fc.boolean(),
    strike: fc.boolean(),
    scale: fc.constantFrom(0.1, 0.75, 1, 1.0004, 1.234, 1.5, 9, Number.NaN),
    color: fc.constantFrom("#123456", " red ", "", " ", "x".repeat(33), null),
  },
  { requiredKeys: [] },
);

/** Formatting as another device may send it: overlapping, out of place and with values outside their sets. */
export const arbitraryRichText = fc
  .record({
    version: fc.constantFrom(1, 1, 1, 1, 2),
    ranges: fc.array(
      fc.record(
        { start: arbitraryOffset, end: arbitraryOffset, marks: arbitraryMarks },
        { requiredKeys: ["start", "end"] },
      ),
      { maxLength: 6 },
    ),
    paragraphs: fc.array(
      fc.record({
        start: arbitraryOffset,
        end: arbitraryOffset,
        alignment: fc.constantFrom("left", "right", "center", "justify"),
        list: fc.constantFrom("bullet", "numbered", "plain", "roman", undefined),
      }),
      { maxLength: 6 },
    ),
  })
  .map((value) => value as unknown as RichText);
