import type { DrawingPath } from "../../note/types.js";
import { type DrawingSurfaceSize, drawingPointBounds } from "./drawingBounds.js";
import { createErasureBudget, isWhollyErased } from "./isWhollyErased.js";

/** How far down the drawings reach, in pixels, with the width of their strokes. What is all erased takes no room. */
export function drawingsBottomExtent(drawings: readonly DrawingPath[], size: DrawingSurfaceSize): number {
  const height = Math.max(0, size.height);
  const shorterSide = Math.min(height, Math.max(0, size.width));
  const budget = createErasureBudget();
  let bottom = 0;
  for (const drawing of drawings) {
    const halfStroke = (Math.max(0, drawing.width) * shorterSide) / 2;
    const reach = drawingPointBounds(drawing.points).maxY * height + halfStroke;
    if (reach > bottom && !isWhollyErased(drawing, size, budget)) bottom = reach;
  }
  return bottom;
}
