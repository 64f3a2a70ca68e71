/*
 * Checks how erasures that reach beyond the surface are cut back to it without hiding more than
 * before. The sample drawing is a single point in the middle with one eraser stroke, so the
 * outcome depends on the eraser alone.
 */
import { expect, it } from "vitest";
import { fitDrawingToSurface } from "../../../src/editing/drawing/fitDrawingToSurface.js";
import { isPointErased } from "../../../src/editing/drawing/hitTest.js";
import type { DrawingPoint } from "../../../src/note/types.js";
import { places, stroke } from "./exampleDrawings.js";

const size = { width: 100, height: 100 };
const erase = (...points: [number, number][]) => ({
  id: "e",
  radius: 0.1,
  points: points.map(([x, y]): DrawingPoint => ({ x, y })),
});
const fit = (...points: [number, number][]) =>
  fitDrawingToSurface(stroke("a", [[0.5, 0.5]], { erasures: [erase(...points)] }), size);

it("an eraser stroke that left the surface and came back hides nothing between the two places", () => {
  const result = fit([0.2, 0.2], [-0.8, 0.2], [-0.8, 0.8], [0.2, 0.8]);
  // The stroke crosses the left edge twice and becomes two pieces that end at x = 0. Moving the
  // outer points onto the edge instead would draw a line down it from 0.2 to 0.8.
  expect(result.erasures?.map((erasure) => places(erasure.points))).toEqual([
    [
      [0.2, 0.2],
      [0, 0.2],
    ],
    [
      [0, 0.8],
      [0.2, 0.8],
    ],
  ]);
  expect(new Set(result.erasures?.map(({ id }) => id)).size).toBe(2);
  // The point (0.05, 0.5) lies within the radius of 0.1 from the edge, so such a line would have
  // hidden it.
  expect([0.2, 0.5, 0.8].map((y) => isPointErased(result, { x: 0.05, y }))).toEqual([true, false, true]);
});

it.each([
  ["far beyond the edge", [-0.2, 0.5], []],
  ["close to the edge", [-0.04, 0.5], [[[0, 0.5]]]],
] as const)("a single touch %s stays only where it hides something", (_, [x, y], expected) => {
  expect(fit([x, y]).erasures?.map((erasure) => places(erasure.points))).toEqual(expected);
});

it("a drawing that can be stored is passed on as it is", () => {
  // A position of 40 down the surface is allowed, and an erasure exactly on the edge counts as
  // inside. The same object comes back, so callers can see that nothing changed.
  const drawing = stroke("a", [[0, 40]], { erasures: [erase([1, 0])] });
  expect(fitDrawingToSurface(drawing, size)).toBe(drawing);
});
