import { type DrawingPath, type DrawingPoint, hitTestDrawing } from "@vantorel/protocol";
import type { DrawingList } from "../types.js";

/** The id of the topmost drawing at the point, or null; a shape is also found at the side that closes it. */
export const findDrawingAt = (drawings: DrawingList, point: Pick<DrawingPoint, "x" | "y">): string | null =>
  hitTestDrawing(drawings.map(closeShape), point);

const closeShape = (drawing: DrawingPath): DrawingPath =>
  drawing.kind === "shape" && drawing.points.length > 2
    ? { ...drawing, points: [...drawing.points, drawing.points[0]!] }
    : drawing;
