/*
 * Checks the SVG outline of pen and highlighter strokes by its form and by the box around its
 * coordinates, not by exact points, so the smoothing may change as long as these traits hold.
 */
import { expect, it } from "vitest";
import { inkStrokeSvgPath } from "../../../src/editing/drawing/inkStrokeSvgPath.js";
import { stroke } from "./exampleDrawings.js";

const size = { width: 400, height: 200 };
/**
 * One number with at most four decimals. Exponents such as 1e-7 do not match, so tiny values must
 * be written out or rounded.
 */
const NUMBER = "-?\\d+(\\.\\d{1,4})?";

/** The box around all coordinates of a path. */
function measure(path: string) {
  // The numbers alternate between x and y, which holds because M, Q and T take coordinate pairs.
  // Control points of the curves are included, so the box can be a little larger than the visible
  // stroke.
  const numbers = (path.match(/-?[\d.]+/g) ?? []).map(Number);
  const xs = numbers.filter((_, index) => index % 2 === 0);
  const ys = numbers.filter((_, index) => index % 2 === 1);
  return { left: Math.min(...xs), right: Math.max(...xs), height: Math.max(...ys) - Math.min(...ys) };
}

/**
 * 21 points from 0.25 to 0.75 across, which is 100 to 300 pixels on a surface of 400.
 */
const line: [number, number][] = Array.from({ length: 21 }, (_, index) => [0.25 + index / 40, 0.5]);

it("an outline is one smooth closed path in pixels", () => {
  const path = inkStrokeSvgPath(stroke("a", line, { width: 0.1 }), size);
  // One start, one curve with its control point, then smooth continuations with at least two
  // pairs, and Z to close the outline.
  expect(path).toMatch(new RegExp(`^M( ${NUMBER}){2} Q( ${NUMBER}){4} T( ${NUMBER}){4,} Z$`));
  const { left, right } = measure(path);
  // A pen stroke has ends that reach out past its first and last points at 100 and 300.
  expect(left).toBeLessThan(100);
  expect(right).toBeGreaterThan(300);
});

it("a highlighter has flat ends and its full width, a pen follows the pressure", () => {
  // These fields are spread over the sample last, so the points with pressure replace those passed
  // as the line.
  const press = (pressure: number) => ({
    width: 0.1,
    points: line.map(([x, y]) => ({ x, y, pressure })),
  });
  const highlighter = measure(
    inkStrokeSvgPath(stroke("a", line, { ...press(1), kind: "highlighter" }), size),
  );
  // The width counts against the height of 200: 0.1 × 200 = 20 pixels, met here to within half a
  // pixel.
  expect(highlighter.height).toBeCloseTo(20, 0);
  // An end that bulged like the pen's would start well left of 100.
  expect(highlighter.left).toBeGreaterThan(99);
  const soft = measure(inkStrokeSvgPath(stroke("a", line, press(0.1)), size));
  const hard = measure(inkStrokeSvgPath(stroke("a", line, press(1)), size));
  expect(soft.height).toBeLessThan(hard.height);
});

it("a tap leaves a dot", () => {
  expect(inkStrokeSvgPath(stroke("a", [[0.5, 0.5]], { width: 0.1 }), size)).toMatch(/^M .* Z$/);
});

// An empty string is the answer for whatever has no ink outline: shapes, strokes without points,
// and a surface that has no width yet.
it.each([
  ["a shape", stroke("a", line, { kind: "shape", shape: "line" }), size],
  ["a stroke without points", stroke("a", []), size],
  ["a surface without width", stroke("a", line), { width: 0, height: 200 }],
])("%s has no outline", (_rule, drawing, surface) => {
  expect(inkStrokeSvgPath(drawing, surface)).toBe("");
});
