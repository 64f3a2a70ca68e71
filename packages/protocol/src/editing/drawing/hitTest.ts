import type { DrawingErasure, DrawingPath } from "../../note/types.js";
import { type DrawingSurfaceSize, drawingPointBounds } from "./drawingBounds.js";
import type { DrawingPosition } from "./drawingPoints.js";
import { distanceToSegment, isPointInPolygon } from "./geometry.js";
import { createErasureBudget, isWhollyErased } from "./isWhollyErased.js";

const DEFAULT_TOLERANCE = 0.025;

const isNearLine = (point: DrawingPosition, line: readonly DrawingPosition[], distance: number): boolean =>
  line.some((to, index) => index > 0 && distanceToSegment(point, line[index - 1]!, to) <= distance);

const isCovered = (point: DrawingPosition, { points, radius }: DrawingErasure): boolean =>
  points.length === 1
    ? distanceToSegment(point, points[0]!, points[0]!) <= radius
    : isNearLine(point, points, radius);

/** Whether an eraser has gone over this point of the drawing. */
export const isPointErased = (drawing: DrawingPath, point: DrawingPosition): boolean =>
  drawing.erasures?.some((erasure) => isCovered(point, erasure)) ?? false;

/**
 * The id of the topmost drawing at the point, or null. What is erased lets the drawings below through; with the size
 * of the surface, a drawing without any ink left isn't found near it either.
 */
export function hitTestDrawing(
  drawings: readonly DrawingPath[],
  point: DrawingPosition,
  tolerance: number = DEFAULT_TOLERANCE,
  size?: DrawingSurfaceSize,
): string | null {
  const budget = createErasureBudget();
  const hit = drawings.findLast(
    (drawing) =>
      (isNearLine(point, drawing.points, tolerance + drawing.width / 2) ||
        (drawing.filled === true && isPointInPolygon(point, drawing.points))) &&
      !isPointErased(drawing, point) &&
      !(size && isWhollyErased(drawing, size, budget)),
  );
  return hit?.id ?? null;
}

/**
 * The ids of the drawings that have a point, or else their centre, within the lasso; with the size of the surface,
 * only of those that have ink left.
 */
export function lassoSelectDrawings(
  drawings: readonly DrawingPath[],
  lasso: readonly DrawingPosition[],
  size?: DrawingSurfaceSize,
): string[] {
  if (lasso.length < 3) return [];
  const budget = createErasureBudget();
  return drawings
    .filter((drawing) => {
      const { points } = drawing;
      const { minX, minY, maxX, maxY } = drawingPointBounds(points);
      const centre = { x: (minX + maxX) / 2, y: (minY + maxY) / 2 };
      const isWithin = [...points, centre].some((point) => isPointInPolygon(point, lasso));
      return isWithin && !(size && isWhollyErased(drawing, size, budget));
    })
    .map((drawing) => drawing.id);
}
