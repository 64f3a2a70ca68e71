import type { DrawingPath } from "../../note/types.js";
import type { DrawingSurfaceSize } from "./drawingBounds.js";
import { isWhollyErased } from "./isWhollyErased.js";

/** How far down the drawings reach, in pixels, with the width of their strokes. What is all erased takes no room. */
export function drawingsBottomExtent(drawings: readonly DrawingPath[], size: DrawingSurfaceSize): number {
  const height = Math.max(0, size.height);
  const shorterSide = Math.min(height, Math.max(0, size.width));
  let bottom = 0;
  for (const drawing of drawings) {
    if (isWhollyErased(drawing, size)) continue;
    const halfStroke = (Math.max(0, drawing.width) * shorterSide) / 2;
    for (const { y } of drawing.points) bottom = Math.max(bottom, y * height + halfStroke);
  }
  return bottom;
}
