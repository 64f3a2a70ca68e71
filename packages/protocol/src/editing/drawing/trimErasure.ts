import type { DrawingErasure, DrawingPath, DrawingPoint } from "../../note/types.js";
import { type DrawingSurfaceSize, drawingPointBounds } from "./drawingBounds.js";

/**
 * The drawings with the erasure of that id cut down, in each of them, to the part that can hide something there.
 * One sweep over a written page touches many strokes, and each would otherwise carry the whole sweep.
 */
export const trimErasure = (
  drawings: readonly DrawingPath[],
  id: string,
  size: DrawingSurfaceSize,
): DrawingPath[] =>
  drawings.map((drawing) => {
    const erasure = drawing.erasures?.find((candidate) => candidate.id === id);
    if (!erasure) return drawing;
    const points = selectNearPoints(drawing, erasure, size);
    if (points.length === erasure.points.length) return drawing;
    const others = drawing.erasures!.filter((candidate) => candidate !== erasure);
    const { erasures: _, ...unerased } = drawing;
    const erasures = points.length > 0 ? [...others, { ...erasure, points }] : others;
    return erasures.length > 0 ? { ...drawing, erasures } : unerased;
  });

/** The points from the first to the last segment near the drawing, and one more at each end for the curve. */
function selectNearPoints(
  drawing: DrawingPath,
  { points, radius }: DrawingErasure,
  size: DrawingSurfaceSize,
): DrawingPoint[] {
  const { minX, minY, maxX, maxY } = drawingPointBounds(drawing.points);
  // The whole width instead of half of it: pressure makes strokes wider.
  const reach = (radius + drawing.width) * Math.min(size.width, size.height);
  const reachX = reach / size.width;
  const reachY = reach / size.height;
  const isNear = (point: DrawingPoint, index: number): boolean => {
    const before = points[index - 1] ?? point;
    return (
      Math.max(point.x, before.x) >= minX - reachX &&
      Math.min(point.x, before.x) <= maxX + reachX &&
      Math.max(point.y, before.y) >= minY - reachY &&
      Math.min(point.y, before.y) <= maxY + reachY
    );
  };
  const first = points.findIndex(isNear);
  return first < 0 ? [] : points.slice(Math.max(0, first - 2), points.findLastIndex(isNear) + 2);
}
