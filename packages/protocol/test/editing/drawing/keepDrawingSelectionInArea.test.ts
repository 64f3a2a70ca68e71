/*
 * Checks that a dragged selection is brought back into its area, shrunk if it is too large, and
 * ends up fit to be stored. Fixed examples show the shift and the cases in which the same list
 * must come back. Two property tests then scale and rotate without bounds, as a drag may do, and
 * let the function repair the result. The second one repeats this, so errors could add up from
 * drag to drag.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { selectedDrawingsBounds } from "../../../src/editing/drawing/drawingBounds.js";
import { keepDrawingSelectionInArea } from "../../../src/editing/drawing/keepDrawingSelectionInArea.js";
import { rotateDrawings, scaleDrawings } from "../../../src/editing/drawing/transformDrawings.js";
import { isValidDrawingPathForSync } from "../../../src/note/drawing.js";
import { places, stroke } from "./exampleDrawings.js";

/**
 * The surface is twice as wide as high, so the inset of 10 pixels is 10 / 200 = 0.05 across and 10
 * / 100 = 0.1 down. Points may therefore lie from 0.05 to 0.95 and from 0.1 to 1.4.
 */
const size = { width: 200, height: 100 };
const area = { minX: 0, minY: 0, maxX: 1, maxY: 1.5 };
const keep = (drawings: Parameters<typeof keepDrawingSelectionInArea>[0], ids = ["a"]) =>
  keepDrawingSelectionInArea(drawings, ids, size, area, 10);

it("a selection that left the area comes back as a block, and the rest stays", () => {
  const a = stroke("a", [
    [0.9, -0.5],
    [1.2, -0.4],
  ]);
  const b = stroke("b", [[0.9, -0.2]]);
  const c = stroke("c", [[2, 2]]);
  // Both strokes move by the same amount. The right end has to go from 1.2 to 0.95, so x changes
  // by −0.25, and the top from −0.5 to 0.1, so y changes by +0.6. The point (0.9, −0.2) thus
  // becomes (0.65, 0.4).
  const result = keep([a, b, c], ["a", "b"]);
  expect(places(result[0]?.points)).toEqual([
    [0.65, 0.1],
    [0.95, 0.2],
  ]);
  expect(places(result[1]?.points)).toEqual([[0.65, 0.4]]);
  // The third stroke also lies outside but is not selected, so it is left there as the same
  // object.
  expect(result[2]).toBe(c);
});

it("a stroke drawn up to the edge stays where it was drawn", () => {
  // Both touch the inset of 10 pixels; the thick one reaches 20 pixels around its points.
  const drawings = [
    stroke("a", [
      [0.05, 0.1],
      [0.95, 1.4],
    ]),
    stroke("b", [[0.1, 0.2]], { kind: "highlighter", width: 0.4 }),
  ];
  // Points exactly on the limits count as inside, and the bounds follow the points rather than the
  // thickness of the line. The list itself comes back, not a copy.
  expect(keep(drawings, ["a", "b"])).toBe(drawings);
});

it("erasures beyond the surface are cut back even where the drawing stays", () => {
  // The eraser point is right of the surface and above it, while the stroke needs no move, so the
  // erasures have to be treated even when the shift is zero.
  const erasures = [{ id: "e", points: [{ x: 1.3, y: -0.5 }], radius: 0.1 }];
  const [result] = keep([stroke("a", [[0.5, 0.5]], { erasures })]);
  expect(isValidDrawingPathForSync(result)).toBe(true);
  expect(places(result?.points)).toEqual([[0.5, 0.5]]);
});

it("before the surface is laid out nothing moves", () => {
  const drawings = [
    stroke("a", [
      [0, 0],
      [1, 1],
    ]),
  ];
  // On a surface of 1 × 1 an inset of 7 pixels leaves no room at all, and fitting into it would
  // crush the drawing.
  expect(keepDrawingSelectionInArea(drawings, ["a"], { width: 1, height: 1 }, area, 7)).toBe(drawings);
});

it("whatever a drag makes of a drawing, it fits the area with its proportions and can be stored", () => {
  const coordinate = fc.double({ min: 0, max: 1, noNaN: true });
  fc.assert(
    fc.property(
      fc.array(fc.tuple(coordinate, coordinate), { minLength: 2, maxLength: 5 }),
      fc.double({ min: 0.08, max: 30, noNaN: true }),
      fc.double({ min: -4, max: 4, noNaN: true }),
      (points, factor, angle) => {
        const unbounded = { unbounded: true };
        // Factors up to 30 make drawings far larger than the area, so shifting alone cannot bring
        // them back.
        const scaled = scaleDrawings([stroke("a", points)], ["a"], { x: 1, y: 1 }, factor, factor, unbounded);
        const dragged = rotateDrawings(scaled, ["a"], { x: 0.5, y: 0.5 }, angle, unbounded);
        const result = keep(dragged);
        const before = selectedDrawingsBounds(dragged)!;
        const after = selectedDrawingsBounds(result)!;
        expect(isValidDrawingPathForSync(result[0])).toBe(true);
        // The limits are those worked out from the inset, with a small allowance for rounding.
        expect(after.minX).toBeGreaterThanOrEqual(0.05 - 1e-5);
        expect(after.maxX).toBeLessThanOrEqual(0.95 + 1e-5);
        expect(after.minY).toBeGreaterThanOrEqual(0.1 - 1e-5);
        expect(after.maxY).toBeLessThanOrEqual(1.4 + 1e-5);
        // The line width shows by how much the drawing was shrunk, or 1 if it was only moved.
        // Width and height of the bounds must have changed by that same factor, which keeps the
        // proportions.
        const shrunk = result[0]!.width / dragged[0]!.width;
        expect(after.maxX - after.minX).toBeCloseTo((before.maxX - before.minX) * shrunk, 6);
        expect(after.maxY - after.minY).toBeCloseTo((before.maxY - before.minY) * shrunk, 6);
        // A second pass must find nothing to do, otherwise a drawing would creep or shrink a
        // little each time.
        expect(keep(result)).toBe(result);
      },
    ),
  );
});

it("whatever a drag makes of drawings and their erasures, and on whatever surface, can be stored", () => {
  const coordinate = fc.double({ min: 0, max: 1, noNaN: true });
  const line = fc.array(fc.tuple(coordinate, coordinate), { minLength: 1, maxLength: 5 });
  const pixels = fc.double({ min: 1, max: 2000, noNaN: true });
  fc.assert(
    fc.property(
      line,
      fc.array(fc.record({ points: line, radius: fc.double({ min: 1e-3, max: 100, noNaN: true }) }), {
        maxLength: 3,
      }),
      fc.record({ width: pixels, height: pixels }),
      fc.array(fc.tuple(fc.double({ min: 0.08, max: 2000, noNaN: true }), coordinate, coordinate), {
        minLength: 1,
        maxLength: 4,
      }),
      (points, erasures, surface, drags) => {
        const unbounded = { unbounded: true };
        let drawings = [
          stroke("a", points, {
            erasures: erasures.map((erasure, index) => ({
              id: `e${index}`,
              radius: erasure.radius,
              points: erasure.points.map(([x, y]) => ({ x, y })),
            })),
          }),
        ];
        for (const [factor, x, y] of drags) {
          const scaled = scaleDrawings(drawings, ["a"], { x, y }, factor, factor, unbounded);
          // The same random x serves as centre and as angle, 6 × x, which runs from 0 to 6.
          const turned = rotateDrawings(scaled, ["a"], { x, y }, 6 * x, { ...unbounded, size: surface });
          // The result of one drag is the start of the next, as when a user drags repeatedly. It
          // is checked after each one, because four factors of 2000 in a row would exceed any
          // limit if the drawing were not brought back in between.
          drawings = keepDrawingSelectionInArea(turned, ["a"], surface, area, 7);
          expect(isValidDrawingPathForSync(drawings[0])).toBe(true);
        }
      },
    ),
  );
});
