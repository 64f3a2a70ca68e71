import type { DrawingErasure, DrawingPath } from "../../note/types.js";
import { type DrawingSurfaceSize, drawingPointBounds } from "./drawingBounds.js";

/**
 * Attaches an eraser stroke to every drawing that it may touch; no point of a drawing is ever removed. A stroke
 * that goes on is applied again under its id and replaces its shorter self.
 */
export function applyEraserStroke(
  drawings: DrawingPath[],
  erasure: DrawingErasure,
  size: DrawingSurfaceSize = { width: 1, height: 1 },
): DrawingPath[] {
  if (erasure.points.length === 0) return drawings;
  const width = Math.max(Number.EPSILON, size.width);
  const height = Math.max(Number.EPSILON, size.height);
  const shorterSide = Math.min(width, height);
  const erased = drawingPointBounds(erasure.points);
  return drawings.map((drawing) => {
    const bounds = drawingPointBounds(drawing.points);
    const reach = (erasure.radius + drawing.width / 2) * shorterSide;
    const isNear =
      erased.maxX + reach / width >= bounds.minX &&
      erased.minX - reach / width <= bounds.maxX &&
      erased.maxY + reach / height >= bounds.minY &&
      erased.minY - reach / height <= bounds.maxY;
    if (!isNear) return drawing;
    const others = drawing.erasures?.filter(({ id }) => id !== erasure.id) ?? [];
    return { ...drawing, erasures: [...others, erasure] };
  });
}
