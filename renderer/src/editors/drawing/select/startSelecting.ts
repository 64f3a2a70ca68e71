/*
 * Decides which gesture a press with the select tool starts. The order of the tests is the rule:
 * handles come first, then a toggling press, the selection's box, a drawing, and last the empty
 * surface. The gesture returned then takes the pointer's moves.
 */
import type { DrawingPoint } from "@vantorel/protocol";
import type { Gesture, GestureCanvas } from "../gesture.js";
import { getDrawableArea } from "../surface.js";
import { findDrawingAt } from "./findDrawingAt.js";
import { hitTestSelectionHandle, isInMiddle, rotateHandlePlacement } from "./handles.js";
import { getSelectionBounds, startLasso, startMove, startResize, startRotate } from "./selectionGestures.js";

export interface SelectingCanvas extends GestureCanvas {
  selectGroup(id: string, toggle: boolean): void;
}

/** What a press with the select tool begins: on a handle, in the selection, on a drawing or beside all of them. */
export function startSelecting(
  canvas: SelectingCanvas,
  point: DrawingPoint,
  toggles: boolean,
): Gesture | null {
  const bounds = getSelectionBounds(canvas);
  const { surface } = canvas;
  const { size } = surface;
  if (bounds) {
    // Includes what can still be scrolled to, not just the part in view.
    const bottom = getDrawableArea(surface).maxY * size.height;
    const placement = rotateHandlePlacement(bounds, size, bottom);
    const handle = hitTestSelectionHandle(point, bounds, size, placement);
    if (handle === "rotate") return startRotate(canvas, bounds, point);
    if (handle) return startResize(canvas, bounds, handle);
  }
  const hit = findDrawingAt(canvas.drawings, point, size);
  // A toggling press only changes the selection and never starts a drag, though a handle still
  // wins over it.
  if (toggles) {
    if (hit) canvas.selectGroup(hit, true);
    return null;
  }
  // The middle counts as well, since a flat line's box has no height to hit.
  const isInside =
    bounds &&
    (isInMiddle(point, bounds, size) ||
      (point.x >= bounds.minX && point.x <= bounds.maxX && point.y >= bounds.minY && point.y <= bounds.maxY));
  if (isInside) return startMove(canvas, point);
  if (hit) {
    if (canvas.selection.includes(hit)) canvas.select(canvas.selection);
    else canvas.selectGroup(hit, false);
    // The selection must be set before this, as startMove reads it when it begins.
    return startMove(canvas, point);
  }
  canvas.select([]);
  return startLasso(canvas, point);
}
