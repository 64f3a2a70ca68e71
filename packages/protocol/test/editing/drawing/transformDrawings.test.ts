/*
 * Checks how drawings, whose points are fractions of the surface's width and height, are moved,
 * scaled, turned, copied, erased from and created out of a dragged box. The fixtures below are
 * shared by several tests, so the table of transformations also requires that its input stays
 * unchanged. Drawings that a call doesn't concern must come back as the very same objects, which
 * toBe checks where toEqual would let a copy pass.
 */
import { describe, expect, it } from "vitest";
import { applyEraserStroke } from "../../../src/editing/drawing/applyEraserStroke.js";
import { createShapeDrawing } from "../../../src/editing/drawing/createShapeDrawing.js";
import {
  duplicateDrawings,
  moveDrawings,
  rotateDrawings,
  scaleDrawings,
} from "../../../src/editing/drawing/transformDrawings.js";
import { isValidDrawingPathForSync } from "../../../src/note/drawing.js";
import type { DrawingPath, DrawingShape } from "../../../src/note/types.js";
import { places, stroke } from "./exampleDrawings.js";

const erasure = { id: "e", points: [{ x: 0.5, y: 0.5 }], radius: 0.1 };
const drawn = stroke(
  "a",
  [
    [0.2, 0.4],
    [0.8, 0.4],
  ],
  { erasures: [erasure] },
);
const other = stroke("b", [[0.1, 0.1]]);
const unbounded = { unbounded: true };

// Each row gives the expected points, the erasure's points and one factor for both line width and
// eraser radius. Bounds hold for each point by itself: 0.8 + 0.5 ends at 1, while without bounds
// it is 1.3. Scaling by 0.5 across and 2 down leaves the factor at 1, by 0.5 both ways makes it
// 0.5, and mirroring never makes it negative. On the surface of 50 by 100, the point (0.2, 0.4)
// lies 15 pixels left of and 10 above the centre; a quarter turn puts it 10 right and 15 above,
// which is (0.7, 0.35).
it.each<[string, (drawings: DrawingPath[]) => DrawingPath[], number[][], number[][], number]>([
  [
    "moved",
    (all) => moveDrawings(all, ["a"], 0.5, -0.5),
    [
      [0.7, 0],
      [1, 0],
    ],
    [[1, 0]],
    1,
  ],
  [
    "moved without bounds",
    (all) => moveDrawings(all, ["a"], 0.5, -0.5, unbounded),
    [
      [0.7, -0.1],
      [1.3, -0.1],
    ],
    [[1, 0]],
    1,
  ],
  [
    "scaled",
    (all) => scaleDrawings(all, ["a"], { x: 0, y: 0 }, 0.5, 2),
    [
      [0.1, 0.8],
      [0.4, 0.8],
    ],
    [[0.25, 1]],
    1,
  ],
  [
    "scaled evenly",
    (all) => scaleDrawings(all, ["a"], { x: 0.2, y: 0.4 }, 0.5, 0.5),
    [
      [0.2, 0.4],
      [0.5, 0.4],
    ],
    [[0.35, 0.45]],
    0.5,
  ],
  [
    "mirrored",
    (all) => scaleDrawings(all, ["a"], { x: 0.5, y: 0.5 }, -1, -1),
    [
      [0.8, 0.6],
      [0.2, 0.6],
    ],
    [[0.5, 0.5]],
    1,
  ],
  [
    "turned",
    (all) => rotateDrawings(all, ["a"], { x: 0.5, y: 0.5 }, Math.PI / 2),
    [
      [0.6, 0.2],
      [0.6, 0.8],
    ],
    [[0.5, 0.5]],
    1,
  ],
  [
    "turned in its own shape on a high surface",
    (all) =>
      rotateDrawings(all, ["a"], { x: 0.5, y: 0.5 }, Math.PI / 2, { size: { width: 50, height: 100 } }),
    [
      [0.7, 0.35],
      [0.7, 0.65],
    ],
    [[0.5, 0.5]],
    1,
  ],
])(
  "a selected drawing is %s with its erasures, the others are passed on",
  (_rule, transform, points, erased, thickness) => {
    // The copy is taken before the call, since a transformation that wrote into its input would
    // change the shared fixture for the later rows too.
    const before = structuredClone(drawn);
    const [result, untouched] = transform([drawn, other]);
    expect(places(result?.points)).toEqual(points);
    expect(places(result?.erasures?.[0]?.points)).toEqual(erased);
    expect([result?.width, result?.erasures?.[0]?.radius]).toEqual([0.01 * thickness, 0.1 * thickness]);
    expect(untouched).toBe(other);
    expect(drawn).toEqual(before);
  },
);

it("a moved point keeps its pressure and time, and a drawing without erasures stays without", () => {
  const pressed = { ...other, points: [{ x: 0.1, y: 0.1, pressure: 0.4, timestamp: 7 }] };
  const [moved] = moveDrawings([pressed], ["b"], 0.5, 0.5);
  expect(moved).toEqual({ ...other, points: [{ x: 0.6, y: 0.6, pressure: 0.4, timestamp: 7 }] });
  // toEqual treats a missing field and one set to undefined alike, so the absence of the key needs
  // a check of its own.
  expect(Object.hasOwn(moved!, "erasures")).toBe(false);
});

it("copies lie on top, and those of one group form a new one", () => {
  const drawings = [
    stroke("a", [[0.98, 0]], { groupId: "g" }),
    stroke("skipped", [[0, 0]]),
    stroke("b", [[0, 0]]),
    stroke("c", [[0, 0]], { groupId: "g" }),
  ];
  // The ids are passed in reverse, yet the copies follow the order of the drawings: a, b, c,
  // behind the four originals.
  const result = duplicateDrawings(drawings, ["c", "b", "a"]);
  const [a, b, c] = result.drawings.slice(4);
  expect(result.drawings.slice(0, 4)).toEqual(drawings);
  expect(result.ids).toEqual([a?.id, b?.id, c?.id]);
  // Four old and three new ids make seven only if no copy reuses an id.
  expect(new Set([...result.ids, ...drawings.map(({ id }) => id)]).size).toBe(7);
  // The copy is shifted by 0.035 downwards; across, 0.98 would pass the edge and stops at 1.
  expect(places(a?.points)).toEqual([[1, 0.035]]);
  expect(a?.groupId).toBe(c?.groupId);
  expect(a?.groupId).not.toBe("g");
  expect(Object.hasOwn(b!, "groupId")).toBe(false);
});

describe("an eraser stroke", () => {
  const size = { width: 200, height: 100 };
  it("is attached to what it may touch, and under its id only once", () => {
    const far = stroke("far", [
      [0.9, 0.9],
      [1, 1],
    ]);
    const earlier = { ...erasure, id: "earlier" };
    const touched = { ...drawn, erasures: [erasure, earlier] };
    const longer = { ...erasure, points: [...erasure.points, { x: 0.6, y: 0.5 }] };
    // The longer stroke has the id of an erasure that is already there. It replaces that one and
    // goes to the end, so a stroke can be applied again while it grows without piling up.
    const result = applyEraserStroke([touched, far], longer, size);
    expect(result[0]?.erasures).toEqual([earlier, longer]);
    expect(result[1]).toBe(far);
  });

  it("reaches as far in pixels across as down", () => {
    // The radius is 10 pixels: 0.05 of the width and 0.1 of the height.
    const reached = (x: number, y: number) =>
      applyEraserStroke([stroke("a", [[x, y]], { width: 0.0001 })], erasure, size)[0]?.erasures !== undefined;
    // The ink is almost without width, so the radius decides: 0.04 across is 8 pixels and 0.06 is
    // 12, while 0.09 down is 9 and 0.11 is 11.
    expect([reached(0.54, 0.5), reached(0.56, 0.5), reached(0.5, 0.59), reached(0.5, 0.61)]).toEqual([
      true,
      false,
      true,
      false,
    ]);
  });

  it("without points changes nothing", () => {
    const drawings = [drawn];
    // The same array comes back, not an equal one.
    expect(applyEraserStroke(drawings, { ...erasure, points: [] })).toBe(drawings);
  });
});

it.each<[DrawingShape, number[][]]>([
  [
    "arrow",
    [
      [0.6, 0.2],
      [0.2, 0.4],
    ],
  ],
  [
    "rectangle",
    [
      [0.2, 0.2],
      [0.6, 0.2],
      [0.6, 0.4],
      [0.2, 0.4],
    ],
  ],
  [
    "triangle",
    [
      [0.4, 0.2],
      [0.6, 0.4],
      [0.2, 0.4],
    ],
  ],
])("%s", (shape, points) => {
  const style = { color: "#123456", opacity: 0.5, width: 0.008, filled: true };
  // The drag runs from the upper right to the lower left. The arrow keeps this direction, whereas
  // rectangle and triangle are built from the sorted box and run clockwise from the top.
  const drawing = createShapeDrawing(shape, { x: 0.6, y: 0.2 }, { x: 0.2, y: 0.4 }, style);
  expect(places(drawing.points)).toEqual(points);
  expect(drawing).toMatchObject({ kind: "shape", shape, groupId: drawing.id, ...style });
  expect(isValidDrawingPathForSync(drawing)).toBe(true);
});

it("an ellipse fills its box, beginning at the right and going down", () => {
  const style = { color: "#123456", opacity: 0.5, width: 0.008 };
  const { points } = createShapeDrawing("ellipse", { x: 0.2, y: 0.2 }, { x: 0.6, y: 0.4 }, style);
  expect(points).toHaveLength(40);
  // Ten of the 40 points make a quarter turn around the centre (0.4, 0.3), so these four are the
  // ends of the axes.
  expect(places([points[0]!, points[10]!, points[20]!, points[30]!])).toEqual([
    [0.6, 0.3],
    [0.4, 0.4],
    [0.2, 0.3],
    [0.4, 0.2],
  ]);
});
