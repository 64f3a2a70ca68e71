import {
  createShapeDrawing,
  type DrawingPath,
  type DrawingPoint,
  drawingPointBounds,
  isWithinDrawingLimits,
} from "@vantorel/protocol";
import type { Gesture, GestureCanvas } from "../gesture.js";
import { clampPointToDrawingBounds, keepInDrawableArea } from "../surface.js";

/** Fractions of the surface's shorter side. */
const SHAPE_WIDTH = 0.008;
/** Fractions of the surface; what is smaller was a tap. */
const MIN_SIZE = 0.006;

/** A shape between two corners. Null when the note can't hold another one. */
export function startShape(canvas: GestureCanvas, start: DrawingPoint): Gesture | null {
  const { shape, shapeFilled: filled, color, opacity } = canvas.settings;
  const base = canvas.drawings;
  const keepInside = (point: DrawingPoint) => clampPointToDrawingBounds(canvas.surface, point, SHAPE_WIDTH);
  const corner = keepInside(start);
  const createTo = (end: DrawingPoint) =>
    createShapeDrawing(shape, corner, end, { color, opacity, width: SHAPE_WIDTH, filled });
  let draft = createTo(corner);
  if (!isWithinDrawingLimits([...base, draft])) return null;

  return {
    move(points) {
      draft = createTo(keepInside(points.at(-1)!));
      canvas.beginChange();
      canvas.showDraft(base, draft);
    },
    finish() {
      if (isLargeEnough(draft))
        canvas.commit(keepInDrawableArea(canvas.surface, [...base, draft], [draft.id]));
      else canvas.withdraw();
    },
  };
}

/** Lines and arrows may be level or upright, so for them one direction is enough. */
function isLargeEnough({ shape, points }: DrawingPath): boolean {
  const { minX, minY, maxX, maxY } = drawingPointBounds(points);
  const isLine = shape === "line" || shape === "arrow";
  const reaches = [maxX - minX > MIN_SIZE, maxY - minY > MIN_SIZE];
  return isLine ? reaches.includes(true) : !reaches.includes(false);
}
