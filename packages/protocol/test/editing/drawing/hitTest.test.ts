/*
 * Covers what the pointer and the lasso select, what an eraser has removed completely, and the
 * bounds of drawings. Positions are fractions of the surface, so a y above 1 lies further down the
 * note. Erasures tie the parts together: a drawing with nothing left to see must neither be hit
 * nor add to the height of the note. Two tests use as many drawings or points as a note may hold,
 * because an approach that works for a few can fail there.
 */
import { expect, it } from "vitest";
import { createShapeDrawing } from "../../../src/editing/drawing/createShapeDrawing.js";
import { selectedDrawingsBounds } from "../../../src/editing/drawing/drawingBounds.js";
import { drawingsBottomExtent } from "../../../src/editing/drawing/drawingsBottomExtent.js";
import { hitTestDrawing, lassoSelectDrawings } from "../../../src/editing/drawing/hitTest.js";
import { isWhollyErased } from "../../../src/editing/drawing/isWhollyErased.js";
import { stroke } from "./exampleDrawings.js";

const style = { color: "#000000", opacity: 1, width: 0.01 };
/**
 * The corners are given from lower right to upper left, so the shape must not depend on the
 * direction of the drag. The id is replaced by a fixed one.
 */
const rectangle = (filled: boolean) => ({
  ...createShapeDrawing("rectangle", { x: 0.8, y: 0.8 }, { x: 0.2, y: 0.2 }, { ...style, filled }),
  id: "shape",
});

// The right edge is at x = 0.8 and the reach ends between 0.029 and 0.031 beyond it. The point at
// 0.21 is just 0.01 from the left edge, but that edge closes the shape and is not hit.
it.each([
  ["a filled shape anywhere inside", true, 0.5, 0.5, true],
  ["a filled shape not outside", true, 0.9, 0.5, false],
  ["an outline near an edge that was drawn", false, 0.829, 0.5, true],
  ["an outline not beyond its reach", false, 0.831, 0.5, false],
  ["an outline not inside, nor at the edge that closes it", false, 0.21, 0.5, false],
])("the pointer hits %s", (_rule, filled, x, y, isHit) => {
  expect(hitTestDrawing([rectangle(filled)], { x, y })).toBe(isHit ? "shape" : null);
});

it("the topmost drawing is hit, and through its erased parts the one below", () => {
  const below = stroke("below", [
    [0, 0.5],
    [1, 0.5],
  ]);
  const above = stroke(
    "above",
    [
      [0, 0.5],
      [1, 0.5],
    ],
    {
      erasures: [
        { id: "dot", points: [{ x: 0.2, y: 0.5 }], radius: 0.05 },
        {
          id: "line",
          points: [
            { x: 0.5, y: 0 },
            { x: 0.5, y: 1 },
          ],
          radius: 0.05,
        },
      ],
    },
  );
  // Later drawings lie on top. The last one is a single point exactly under the pointer, yet it is
  // passed over, so the result comes from the two lines.
  const hit = (x: number) => hitTestDrawing([below, above, stroke("point", [[x, 0.5]])], { x, y: 0.5 });
  // At 0.2 the dot and at 0.5 the vertical eraser line have removed the upper stroke. At 0.3
  // neither reaches it.
  expect([0, 0.2, 0.3, 0.5].map(hit)).toEqual(["above", "below", "above", "below"]);
});

it("a lasso selects what has a point or its centre within it", () => {
  const lasso = [
    { x: 0.4, y: 0.4 },
    { x: 0.6, y: 0.4 },
    { x: 0.6, y: 0.6 },
    { x: 0.4, y: 0.6 },
  ];
  const drawings = [
    stroke("through", [
      [0, 0],
      [0.5, 0.5],
      [1, 0],
    ]),
    rectangle(false),
    stroke("beside", [
      [0, 0],
      [0.3, 0.3],
    ]),
  ];
  // The first stroke has its middle point inside. The rectangle has no corner there, but its
  // centre is at (0.5, 0.5). The last stroke lies outside in both respects.
  expect(lassoSelectDrawings(drawings, lasso)).toEqual(["through", "shape"]);
  // Two points enclose no area, so nothing is selected.
  expect(lassoSelectDrawings(drawings, lasso.slice(2))).toEqual([]);
});

const row: [number, number][] = [
  [0.1, 0.9],
  [0.5, 0.9],
];
/**
 * The closing edge is not listed, so an eraser has to return to the first point to sweep it, as
 * the cases below do.
 */
const box: [number, number][] = [...row, [0.5, 1.9], [0.1, 1.9]];

// The second sweep stops at x = 0.45, which is 0.05 × 400 = 20 pixels short of the end. In the
// third case the stroke reaches 0.1 to each side and the eraser just 0.05. Sweeping round a filled
// shape leaves its inside.
it.each([
  ["a stroke that was swept from end to end", row, row, {}, true],
  ["a stroke with a piece left at its end", row, [row[0]!, [0.45, 0.9] as [number, number]], {}, false],
  ["a stroke wider than the eraser", row, row, { width: 0.2 }, false],
  ["an outline that was swept all round", box, [...box, row[0]!], { kind: "shape" }, true],
  ["a filled shape of which that is gone", box, [...box, row[0]!], { kind: "shape", filled: true }, false],
])("of %s, is nothing left?", (_, line, swept, fields, isErased) => {
  const size = { width: 400, height: 200 };
  const erasures = [{ id: "e", radius: 0.05, points: swept.map(([x, y]) => ({ x, y })) }];
  const drawing = stroke("a", line, { width: 0.02, erasures, ...fields });
  expect(isWhollyErased(drawing, size)).toBe(isErased);
  // The pointer is 0.07 below the line at y = 0.9 and within the reach of 0.1, so a miss can only
  // come from the erasure.
  expect(hitTestDrawing([drawing], { x: 0.3, y: 0.97 }, 0.1, size)).toBe(isErased ? null : "a");
  expect(drawingsBottomExtent([drawing], size) > 0).toBe(!isErased);
});

it("a note full of drawings that are hard to judge costs no more than one of them", () => {
  // Eraser and outline have the same huge size, 100 times the scale of the surface, which makes it
  // costly to decide whether something is left.
  const erasures = [{ id: "e", radius: 100, points: [{ x: 0.5, y: 0.5 }] }];
  const sheet = stroke("a", box, { kind: "shape", filled: true, width: 100, erasures });
  const drawings = Array.from({ length: 2048 }, (_, index) => ({ ...sheet, id: `${index}` }));
  const start = performance.now();
  drawingsBottomExtent(drawings, { width: 400, height: 200 });
  hitTestDrawing(drawings, { x: 0.3, y: 1 }, 0.1, { width: 400, height: 200 });
  // One alone takes a tenth of a second; all of them took minutes.
  expect(performance.now() - start).toBeLessThan(5000);
});

it("bounds cover the named drawings, and as many points as a note can hold", () => {
  const drawings = [
    stroke("a", [
      [0.1, 0.2],
      [0.3, 0.1],
    ]),
    stroke("b", [[0.5, 3]]),
  ];
  // An empty list of ids selects nothing and gives null, whereas leaving the list out covers all
  // drawings.
  expect(selectedDrawingsBounds(drawings, [])).toBeNull();
  expect(selectedDrawingsBounds(drawings, ["a"])).toEqual({ minX: 0.1, minY: 0.1, maxX: 0.3, maxY: 0.2 });
  expect(selectedDrawingsBounds(drawings)).toEqual({ minX: 0.1, minY: 0.1, maxX: 0.5, maxY: 3 });
  // Passing this many numbers to Math.min or Math.max as separate arguments can overflow the
  // stack, so the bounds have to be gathered in a loop or in portions.
  const long = stroke(
    "long",
    Array.from({ length: 250_000 }, (_, index) => [index / 250_000, 0.5]),
  );
  expect(selectedDrawingsBounds([long])?.maxX).toBe(249_999 / 250_000);
  // The lowest point is at 3 × 200 = 600 pixels, and the remaining 0.5 is what the line's
  // thickness adds below it.
  expect(drawingsBottomExtent([...drawings, long], { width: 100, height: 200 })).toBe(600.5);
  expect(drawingsBottomExtent([], { width: 100, height: 200 })).toBe(0);
});
