/*
 * Checks that an erasure attached to several drawings can be cut down for each of them without
 * changing what it hides. Both tests first attach the whole sweep with applyEraserStroke and then
 * trim it by its id, one with fixed points and one with random lines.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { applyEraserStroke } from "../../../src/editing/drawing/applyEraserStroke.js";
import { isPointErased } from "../../../src/editing/drawing/hitTest.js";
import { trimErasure } from "../../../src/editing/drawing/trimErasure.js";
import { places, stroke } from "./exampleDrawings.js";

const size = { width: 1, height: 1 };
const sweep = (points: [number, number][], id = "e") => ({
  id,
  radius: 0.05,
  points: points.map(([x, y]) => ({ x, y })),
});

it("each drawing keeps the part of a long sweep that lies near it", () => {
  const old = sweep([[0, 0]], "old");
  const drawings = [0.2, 0.8].map((x) => stroke(`at ${x}`, [[x, 0.5]], { erasures: [old] }));
  const erasure = sweep(Array.from({ length: 11 }, (_, index) => [index / 10, 0.5]));
  // The sweep lands at index 1, behind the older erasure. Points next to the touching one stay as
  // well: the ink at 0.2 keeps 0 to 0.4.
  const [left, right] = trimErasure(applyEraserStroke(drawings, erasure, size), "e", size);
  expect(places(left?.erasures?.[1]?.points).map(([x]) => x)).toEqual([0, 0.1, 0.2, 0.3, 0.4]);
  expect(places(right?.erasures?.[1]?.points).map(([x]) => x)).toEqual([0.6, 0.7, 0.8, 0.9, 1]);
});

it("what a trimmed erasure hides is what the whole one hides, and one that hides nothing goes", () => {
  // fast-check's doubles include NaN unless it is excluded, and NaN is no position.
  const coordinate = fc.double({ min: 0, max: 1, noNaN: true });
  const line = fc.array(fc.tuple(coordinate, coordinate), { minLength: 1, maxLength: 8 });
  fc.assert(
    fc.property(line, line, (ink, swept) => {
      const [whole] = applyEraserStroke([stroke("a", ink)], sweep(swept), size);
      const [trimmed] = trimErasure([whole!], "e", size);
      for (const [x, y] of ink)
        expect(isPointErased(trimmed!, { x, y })).toBe(isPointErased(whole!, { x, y }));
      // A missing list is fine, as its length is undefined; an empty list left behind is not.
      expect(trimmed?.erasures?.length).not.toBe(0);
    }),
  );
});
