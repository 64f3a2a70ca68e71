/*
 * Keeps the limits used while drawing in step with those that a note is checked against, and
 * checks how many points a new stroke may still take.
 */
import { expect, it } from "vitest";
import { countFreeStrokePoints, isWithinDrawingLimits } from "../../../src/editing/drawing/drawingLimits.js";
import { isValidNuvrelNoteForSync } from "../../../src/note/note.js";
import type { DrawingPath } from "../../../src/note/types.js";
import { note } from "../../note/samples.js";
import { stroke } from "./exampleDrawings.js";

const drawings = (count: number, points: number, erasures = 0): DrawingPath[] =>
  Array.from({ length: count }, (_, index) =>
    stroke(`d${index}`, Array(points).fill([0, 0]), {
      erasures: Array.from({ length: erasures }, (_, id) => ({
        id: `e${id}`,
        radius: 0.1,
        points: [{ x: 0, y: 0 }],
      })),
    }),
  );

// The pairs sit exactly at a limit and one above it. For the points in all that is 5 × 50,000 =
// 250,000, and one more.
it.each([
  ["drawings", drawings(2048, 1), drawings(2049, 1)],
  ["points of a drawing", drawings(1, 50_000), drawings(1, 50_001)],
  ["points in all", drawings(5, 50_000), [...drawings(5, 50_000), stroke("last", [[0, 0]])]],
  ["erasures", drawings(1, 1, 2048), drawings(1, 1, 2049)],
])("the limit of %s is the note's", (_, most, tooMany) => {
  // Both checks must agree, otherwise a drawing could be accepted on the board and then make its
  // note invalid for sync.
  for (const list of [most, tooMany])
    expect(isWithinDrawingLimits(list)).toBe(isValidNuvrelNoteForSync(note({ drawings: list })));
  expect([isWithinDrawingLimits(most), isWithinDrawingLimits(tooMany)]).toEqual([true, false]);
});

// An empty note has 250,000 points free, but one stroke may take 50,000. In the second case
// erasure points count too: 10 × 21,000 + 10 × 1000 = 220,000, which leaves 30,000. With 2048
// drawings no further stroke fits, whatever points are free.
it.each([
  [50_000, []],
  [30_000, drawings(10, 21_000, 1_000)],
  [0, drawings(2048, 1)],
])("a stroke may have %i more points", (free, list) => {
  expect(countFreeStrokePoints(list)).toBe(free);
});
