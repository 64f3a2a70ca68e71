import {
  type DrawingPath,
  type DrawingPoint,
  type DrawingSurfaceSize,
  hitTestDrawing,
} from "@vantorel/protocol";
import type { DrawingList } from "../types.js";

/**
 * The id of the topmost drawing at the point of a surface, or null; a shape is also found at the side that closes it.
 */
export const findDrawingAt = (
  drawings: DrawingList,
  point: Pick<DrawingPoint, "x" | "y">,
  size?: DrawingSurfaceSize,
): string | null => hitTestDrawing(drawings.map(closeShape), point, undefined, size);

const closeShape = (drawing: DrawingPath): DrawingPath =>
  drawing.kind === "shape" && drawing.points.length > 2
    ? { ...drawing, points: [...drawing.points, drawing.points[0]!] }
    : drawing;
