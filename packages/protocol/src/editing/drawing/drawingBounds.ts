import type { DrawingPath, DrawingPoint } from "../../note/types.js";

/** In fractions of the surface, like the points themselves. */
export interface DrawingBounds {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

/** In pixels. */
export interface DrawingSurfaceSize {
  width: number;
  height: number;
}

/** The box around the points; infinite and inside out when there are none. */
export function drawingPointBounds(points: readonly DrawingPoint[]): DrawingBounds {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (const { x, y } of points) {
    if (x < bounds.minX) bounds.minX = x;
    if (x > bounds.maxX) bounds.maxX = x;
    if (y < bounds.minY) bounds.minY = y;
    if (y > bounds.maxY) bounds.maxY = y;
  }
  return bounds;
}

/** The smallest box around all boxes; null without any that holds a point. */
export function uniteDrawingBounds(boxes: readonly DrawingBounds[]): DrawingBounds | null {
  const union = drawingPointBounds([]);
  for (const { minX, minY, maxX, maxY } of boxes) {
    union.minX = Math.min(union.minX, minX);
    union.minY = Math.min(union.minY, minY);
    union.maxX = Math.max(union.maxX, maxX);
    union.maxY = Math.max(union.maxY, maxY);
  }
  return union.minX <= union.maxX ? union : null;
}

/** The drawings with these ids, in their order. */
export function selectDrawings(drawings: readonly DrawingPath[], ids: readonly string[]): DrawingPath[] {
  const selected = new Set(ids);
  return drawings.filter((drawing) => selected.has(drawing.id));
}

/**
 * The box around the points of the drawings with these ids, of all drawings without `ids`; null when there are
 * no points. The width of the strokes doesn't count.
 */
export const selectedDrawingsBounds = (
  drawings: readonly DrawingPath[],
  ids?: readonly string[],
): DrawingBounds | null =>
  uniteDrawingBounds(
    (ids ? selectDrawings(drawings, ids) : drawings).map((drawing) => drawingPointBounds(drawing.points)),
  );
