import { expect, test } from "vitest";
import { draggedBounds, pulledOff } from "../src/windows/pointerDrag.js";

const bounds = { x: 100, y: 100, width: 400, height: 300 };
const minimum = { width: 300, height: 200 };
const area = { x: 0, y: 0, width: 1000, height: 600 };

test.each([
  ["", 10, -20, null, [110, 80, 400, 300]],
  ["e", 50, 70, null, [100, 100, 450, 300]],
  ["n", 50, -30, null, [100, 70, 400, 330]],
  ["sw", -20, 30, null, [80, 100, 420, 330]],
  ["w", 500, 0, null, [200, 100, 300, 300]], // the right edge stays where it is at the minimum
  ["nw", 500, 500, null, [200, 200, 300, 200]],
  ["e", 100, 0, 2, [100, 100, 500, 250]],
  ["n", 0, -100, 2, [100, 0, 800, 400]],
  ["se", -300, 0, 2, [100, 100, 400, 200]], // the minimum height leads
  // The side that follows the pointer stays on the screen as well.
  ["e", 700, 0, 1, [100, 100, 500, 500]],
  ["nw", -300, 0, 1, [100, 0, 400, 400]],
] as const)("edges %j pulled by %i, %i with the ratio %j", (edges, dx, dy, ratio, [x, y, width, height]) => {
  expect(draggedBounds({ edges, bounds, minimum, ratio, area }, dx, dy)).toEqual({ x, y, width, height });
});

test("a maximised window comes off under the pointer", () => {
  const screen = { x: 0, y: 0, width: 1600, height: 1000 };
  expect(pulledOff(screen, bounds, 800)).toEqual({ x: 600, y: 0, width: 400, height: 300 });
});
