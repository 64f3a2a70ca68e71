import type { DrawingErasure, DrawingPath } from "../../note/types.js";
import { drawingPointBounds } from "./drawingBounds.js";
import { clampUnit, type DrawingPosition } from "./drawingPoints.js";

const DEFAULT_TOLERANCE = 0.025;

export function distanceToSegment(
  point: DrawingPosition,
  from: DrawingPosition,
  to: DrawingPosition,
): number {
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  const squaredLength = dx * dx + dy * dy;
  const along = squaredLength === 0 ? 0 : ((point.x - from.x) * dx + (point.y - from.y) * dy) / squaredLength;
  const nearest = clampUnit(along);
  return Math.hypot(point.x - from.x - nearest * dx, point.y - from.y - nearest * dy);
}

/** Whether a line to the right of the point crosses the polygon's outline an odd number of times. */
export function isPointInPolygon(point: DrawingPosition, polygon: readonly DrawingPosition[]): boolean {
  let inside = false;
  let previous = polygon.at(-1);
  for (const vertex of polygon) {
    const from = previous!;
    previous = vertex;
    if (from.y > point.y === vertex.y > point.y) continue;
    const crossing = vertex.x + ((from.x - vertex.x) * (point.y - vertex.y)) / (from.y - vertex.y);
    if (point.x < crossing) inside = !inside;
  }
  return inside;
}

const isNearLine = (point: DrawingPosition, line: readonly DrawingPosition[], distance: number): boolean =>
  line.some((to, index) => index > 0 && distanceToSegment(point, line[index - 1]!, to) <= distance);

const isCovered = (point: DrawingPosition, { points, radius }: DrawingErasure): boolean =>
  points.length === 1
    ? distanceToSegment(point, points[0]!, points[0]!) <= radius
    : isNearLine(point, points, radius);

/** Whether an eraser has gone over this point of the drawing. */
export const isPointErased = (drawing: DrawingPath, point: DrawingPosition): boolean =>
  drawing.erasures?.some((erasure) => isCovered(point, erasure)) ?? false;

/** The id of the topmost drawing at the point, or null. What is erased lets the drawings below through. */
export function hitTestDrawing(
  drawings: readonly DrawingPath[],
  point: DrawingPosition,
  tolerance: number = DEFAULT_TOLERANCE,
): string | null {
  const hit = drawings.findLast(
    (drawing) =>
      (isNearLine(point, drawing.points, tolerance + drawing.width / 2) ||
        (drawing.filled === true && isPointInPolygon(point, drawing.points))) &&
      !isPointErased(drawing, point),
  );
  return hit?.id ?? null;
}

/** The ids of the drawings that have a point, or else their centre, within the lasso. */
export function lassoSelectDrawings(
  drawings: readonly DrawingPath[],
  lasso: readonly DrawingPosition[],
): string[] {
  if (lasso.length < 3) return [];
  return drawings
    .filter(({ points }) => {
      if (points.some((point) => isPointInPolygon(point, lasso))) return true;
      const { minX, minY, maxX, maxY } = drawingPointBounds(points);
      return isPointInPolygon({ x: (minX + maxX) / 2, y: (minY + maxY) / 2 }, lasso);
    })
    .map((drawing) => drawing.id);
}
