/*
 * Runs one eraser gesture as a single erasure that grows with the pointer. Each step applies it
 * afresh to the drawings as they were at the start and previews the result; finishing commits the
 * list without the drawings it erased completely.
 */
import {
  applyEraserStroke,
  createErasureBudget,
  createId,
  type DrawingErasure,
  type DrawingPath,
  type DrawingPoint,
  isWhollyErased,
  isWithinDrawingLimits,
  trimErasure,
} from "@vantorel/protocol";
import type { Gesture, GestureCanvas } from "../gesture.js";
import { appendThinnedPoints, clampPointToDrawingBounds, ERASURE_SPACING } from "../surface.js";

/** An eraser stroke over all drawings; a tap erases a disc. Null when the note can't hold another erasure. */
export function startErasing(canvas: GestureCanvas, start: DrawingPoint): Gesture | null {
  const base = canvas.drawings;
  const keepInside = (points: readonly DrawingPoint[]) => {
    const { surface } = canvas;
    return points.map((point) => clampPointToDrawingBounds(surface, point, 0, "shape", false));
  };
  const first = keepInside([start]);
  let erasure: DrawingErasure = {
    id: createId("erasure"),
    points: first,
    radius: canvas.settings.eraserSize,
  };
  // Starting from base keeps the growing stroke from being applied on top of its own earlier
  // previews.
  const erase = () => {
    const { size } = canvas.surface;
    return trimErasure(applyEraserStroke(base, erasure, size), erasure.id, size);
  };
  const erased = erase();
  // Refusing comes before beginChange, so a refused gesture neither starts a change nor previews
  // anything.
  if (!isWithinDrawingLimits(erased)) return null;
  canvas.showEraser(first[0]!);
  canvas.beginChange();
  canvas.preview(erased);

  return {
    move(points) {
      const inside = keepInside(points);
      canvas.showEraser(inside.at(-1)!);
      const longer = appendThinnedPoints(erasure.points, inside, canvas.surface.size, ERASURE_SPACING);
      // The same array back means that no point was added.
      if (longer === erasure.points) return;
      erasure = { ...erasure, points: [...longer] };
      canvas.preview(erase());
    },
    finish() {
      const { size } = canvas.surface;
      const budget = createErasureBudget();
      // The id test spares drawings this stroke did not touch, and one budget is shared by all
      // checks.
      const isGone = (drawing: DrawingPath) =>
        drawing.erasures?.some(({ id }) => id === erasure.id) && isWhollyErased(drawing, size, budget);
      canvas.commit(canvas.drawings.filter((drawing) => !isGone(drawing)));
    },
  };
}
