/*
 * Checks where a picked pen colour lands among the five recent ones, and that the ink for shapes
 * stays as it was.
 */
import { expect, it } from "vitest";
import { commitColor, FIRST_DRAWING_SETTINGS, inkOf } from "../../../src/screens/tools/drawingSettings.js";

it.each([
  [
    "a new colour comes first and the oldest goes",
    "#123456",
    "stay",
    "#123456 #FFFFFF #5BC8FF #D070FF #FF5370",
  ],
  [
    "on the live note a known one keeps its place",
    "#d070ff",
    "stay",
    "#FFFFFF #5BC8FF #D070FF #FF5370 #FFE566",
  ],
  ["on the board it comes first", "#d070ff", "comeFirst", "#d070ff #FFFFFF #5BC8FF #FF5370 #FFE566"],
] as const)("%s", (_, color, knownColors, recent) => {
  const settings = commitColor(FIRST_DRAWING_SETTINGS, "pen", color, knownColors);
  // The colour was set for the pen and is read for the eraser, so both share one ink. Known
  // colours are found whatever their case: "stay" keeps the listed "#D070FF", while "comeFirst"
  // puts the new spelling in front.
  expect(inkOf(settings, "eraser")).toMatchObject({ color, recentColors: recent.split(" ") });
  expect(settings.inks.shape).toEqual(FIRST_DRAWING_SETTINGS.inks.shape);
});
