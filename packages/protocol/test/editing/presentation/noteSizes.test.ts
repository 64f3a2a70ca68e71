/*
 * Pins down, with tables of input and exact result, the sizes at which a note and its images are
 * shown, edge values included.
 */
import { expect, it } from "vitest";
import {
  createNoteLayout,
  defaultImageDisplayWidth,
  imageDisplayWidthToPixels,
  noteDisplayScale,
  noteLayoutOrLegacy,
} from "../../../src/editing/presentation/noteSizes.js";

// Widths below 1 count as 1, so 0 and -5 both give 1 / 336 and not a scale of zero.
it.each([
  [336, 1],
  [168, 0.5],
  [0, 1 / 336],
  [-5, 1 / 336],
])("a note %d pixels wide is shown at scale %d", (width, scale) => {
  expect(noteDisplayScale(width)).toBe(scale);
});

// A missing fraction counts as a half, 1.7 is cut to 1, and a container of 0 pixels counts as 1,
// hence 0.5 * 1 = 0.5.
it.each([
  [undefined, 400, undefined, 200],
  [0.25, 400, undefined, 100],
  [1.7, 400, undefined, 400],
  [1, 400, 300, 300],
  [0.5, 0, undefined, 0.5],
])("an image that takes %s of %d pixels, at most %s, is %d wide", (fraction, container, maximum, pixels) => {
  expect(imageDisplayWidthToPixels(fraction, container, maximum)).toBe(pixels);
});

// In a box of 400 by 200 the square image gets 0.4 * 400 = 160 pixels each way, and a wide one
// stops at half the width.
it.each([
  ["a square image", 100, 100, 0.4],
  ["a very wide image", 900, 10, 0.5],
  ["an image of unknown size", undefined, 100, 0.5],
  ["an image that is a thin line", 1, 1e300, Number.EPSILON],
])("%s", (_rule, width, height, share) => {
  expect(defaultImageDisplayWidth(width, height, { width: 400, height: 200 })).toBe(share);
});

it("a layout that can't be used gives way to the one of old notes", () => {
  const layout = createNoteLayout(500, 0);
  expect(layout).toEqual({ version: 1, width: 500, height: 1 });
  // A usable layout is handed back as the same object, not as a copy.
  expect(noteLayoutOrLegacy({ layout })).toBe(layout);
  const legacy = { version: 1, width: 380, height: 371 };
  expect(noteLayoutOrLegacy({ layout: { ...layout, version: 2 as 1 } })).toEqual(legacy);
  expect(noteLayoutOrLegacy({ layout: { ...layout, width: 0 } })).toEqual(legacy);
  expect(noteLayoutOrLegacy({})).toEqual(legacy);
});
