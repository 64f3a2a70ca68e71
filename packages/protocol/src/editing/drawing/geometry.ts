/*
 * Plane geometry on bare positions: how far a point is from a segment, and whether a polygon holds
 * it.
 */
import { clampUnit, type DrawingPosition } from "./drawingPoints.js";

export function distanceToSegment(
  point: DrawingPosition,
  from: DrawingPosition,
  to: DrawingPosition,
): number {
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  const squaredLength = dx * dx + dy * dy;
  // A segment of no length would divide by zero, so its start counts as the nearest place.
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
    // Skips edges with both ends on one side, level ones included, so the division below is never
    // by zero.
    if (from.y > point.y === vertex.y > point.y) continue;
    const crossing = vertex.x + ((from.x - vertex.x) * (point.y - vertex.y)) / (from.y - vertex.y);
    if (point.x < crossing) inside = !inside;
  }
  return inside;
}
