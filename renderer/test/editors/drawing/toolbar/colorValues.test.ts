/*
 * Checks the conversion between hex colours and a place given by hue and saturation, in both
 * directions.
 */
import { expect, it } from "vitest";
import { hexToHueSaturation, hsvToHex } from "../../../../src/editors/drawing/toolbar/colorValues.js";

it.each([
  ["#FF0000", 0, 1],
  ["#FFFFFF", 0, 0],
  ["#000000", 0, 0],
  ["#FFE566", 49.8, 0.6],
  ["#5BC8FF", 200.1, 0.643],
  ["#FF5370", 349.9, 0.675],
  ["#FFF", 56.5, 1],
])("%s lies at %d degrees and %d", (color, hue, saturation) => {
  const place = hexToHueSaturation(color);
  expect(place.hue).toBeCloseTo(hue, 1);
  expect(place.saturation).toBeCloseTo(saturation, 3);
  // Brightness is fixed at 1, so a colour comes back only if one channel is FF; black would return
  // as white.
  if (color.length === 7 && color !== "#000000") expect(hsvToHex(place.hue, place.saturation, 1)).toBe(color);
});

it("the right edge is red again", () => {
  expect([hsvToHex(360, 1, 1), hsvToHex(200, 0, 1)]).toEqual(["#FF0000", "#FFFFFF"]);
});
