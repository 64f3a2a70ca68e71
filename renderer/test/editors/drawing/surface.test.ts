/*
 * Pins down how pointer positions become points of a drawing. Points are fractions of the
 * surface's size, here 200 by 100 pixels, so y passes 1 where content scrolls. The cases share one
 * surface and one place on the screen.
 */
import { expect, it } from "vitest";
import {
  appendThinnedPoints,
  clampPointToDrawingBounds,
  clientPointToDrawingPoint,
  type DrawingSurface,
  readPointerPoints,
} from "../../../src/editors/drawing/surface.js";

const surface: DrawingSurface = {
  size: { width: 200, height: 100 },
  elementHeight: 100,
  maximumScroll: 50,
  edgePadding: 10,
  growsDown: false,
};
const place = { rectangle: { left: 10, top: 20, width: 400 }, size: surface.size, contentOffset: 30 };

// The content is 100 + 50 = 150 pixels high. The inset gives 10 / 200 = 0.05 and (150 - 10) / 100
// = 1.4; the thick pen stays 35 pixels away, at 0.175 and 1.15.
it.each([
  ["the inset", { x: 0, y: 9 }, {}, 0.05, 1.4],
  ["half a thick pen, which pressure widens", { x: 0, y: 9 }, { width: 0.5, kind: "pen" }, 0.175, 1.15],
  ["nothing for the eraser", { x: 0, y: 9 }, { hasInset: false }, 0, 1.5],
  ["the middle when the stroke is wider than the surface", { x: 0, y: 1 }, { width: 3 }, 0.5, 0.75],
] as const)("a point keeps its distance to the edges: %s", (_, point, options, x, y) => {
  const { width = 0, kind = "shape", hasInset = true } = options as Record<string, never>;
  expect(clampPointToDrawingBounds(surface, point, width, kind, hasInset)).toEqual({ x, y });
});

it("where the note grows, a point may go below its content but not above it", () => {
  const growing = { ...surface, growsDown: true };
  expect([9, -1, 1e6].map((y) => clampPointToDrawingBounds(growing, { x: 0.5, y }).y)).toEqual([
    9, 0.1, 10_000,
  ]);
});

it("points that lie too close to the last kept one are left out, and none gives the same list", () => {
  const current = [{ x: 0, y: 0 }];
  // Distances count from the last kept point: 0.005 is 0.2 pixels past 0.004 and goes, 0.009 is a
  // whole pixel past it and stays.
  const added = [0.002, 0.004, 0.005, 0.009].map((x) => ({ x, y: 0 }));
  expect(appendThinnedPoints(current, added, surface.size).map(({ x }) => x)).toEqual([0, 0.004, 0.009]);
  expect(appendThinnedPoints(current, added.slice(0, 1), surface.size)).toBe(current);
});

it("a place on the screen is found at any zoom and with scrolled content", () => {
  // The surface is shown at twice its size, so (120 - 20) / 2 + 30 = 80 pixels, or 0.8 of the
  // height.
  expect(clientPointToDrawingPoint({ clientX: 110, clientY: 120 }, place)).toEqual({ x: 0.25, y: 0.8 });
  expect(clientPointToDrawingPoint({ clientX: 0, clientY: -900 }, place)).toEqual({ x: 0, y: 0 });
});

it.each([
  ["pen", 0.7, { pressure: 0.7 }],
  ["pen", 0, {}],
  ["mouse", 0.5, {}],
])("a %s with pressure %d gives each of its coalesced points %j", (pointerType, pressure, expected) => {
  const part = (clientX: number) => ({ clientX, clientY: 20, pressure, timeStamp: clientX });
  // The coalesced list already ends with the event's own position, so two points are expected, not
  // three.
  const event = { ...part(50), pointerType, getCoalescedEvents: () => [part(30), part(50)] };
  expect(readPointerPoints(event as unknown as PointerEvent, place)).toEqual([
    { x: 0.05, y: 0.3, timestamp: 30, ...expected },
    { x: 0.1, y: 0.3, timestamp: 50, ...expected },
  ]);
});
