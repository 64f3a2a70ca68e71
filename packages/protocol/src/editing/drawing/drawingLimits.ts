import { countDrawingPoints } from "../../note/drawing.js";
import {
  MAX_SYNC_DRAWINGS_PER_NOTE,
  MAX_SYNC_ERASURES_PER_DRAWING,
  MAX_SYNC_POINTS_PER_DRAWING,
  MAX_SYNC_TOTAL_DRAWING_POINTS_PER_NOTE,
} from "../../note/limits.js";
import type { DrawingPath } from "../../note/types.js";

const countPoints = (drawings: readonly DrawingPath[]): number =>
  drawings.reduce((total, drawing) => total + countDrawingPoints(drawing), 0);

/** Whether one note can hold that many drawings, points and erasures. */
export const isWithinDrawingLimits = (drawings: readonly DrawingPath[]): boolean =>
  drawings.length <= MAX_SYNC_DRAWINGS_PER_NOTE &&
  countPoints(drawings) <= MAX_SYNC_TOTAL_DRAWING_POINTS_PER_NOTE &&
  drawings.every(
    ({ points, erasures = [] }) =>
      points.length <= MAX_SYNC_POINTS_PER_DRAWING &&
      erasures.length <= MAX_SYNC_ERASURES_PER_DRAWING &&
      erasures.every((erasure) => erasure.points.length <= MAX_SYNC_POINTS_PER_DRAWING),
  );

/** How many points one more stroke may have in a note with these drawings. */
export function countFreeStrokePoints(drawings: readonly DrawingPath[]): number {
  if (drawings.length >= MAX_SYNC_DRAWINGS_PER_NOTE) return 0;
  const free = MAX_SYNC_TOTAL_DRAWING_POINTS_PER_NOTE - countPoints(drawings);
  return Math.max(0, Math.min(MAX_SYNC_POINTS_PER_DRAWING, free));
}
