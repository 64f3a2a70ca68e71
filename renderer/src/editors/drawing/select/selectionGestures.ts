import {
  type DrawingBounds,
  type DrawingPath,
  type DrawingPoint,
  drawingSelectionExtent,
  lassoSelectDrawings,
  moveDrawings,
  rotateDrawings,
  scaleDrawings,
  selectedDrawingsBounds,
} from "@vantorel/protocol";
import type { Gesture, GestureCanvas } from "../gesture.js";
import {
  appendThinnedPoints,
  clampPointToDrawingBounds,
  type DrawingShift,
  type DrawingSurface,
  keepInDrawableArea,
  LASSO_SPACING,
  limitShift,
} from "../surface.js";
import { widenToGroups } from "./groups.js";
import { type ResizeCorner, resizeCornerGeometry } from "./handles.js";

/** Fractions of the surface; a press that moves less was a click. */
const MOVE_THRESHOLD = 0.008;
/** The smallest share of its size to which one drag can shrink a selection. */
const MIN_SCALE = 0.08;
/** Square pixels; keeps the scale finite for a selection without size. */
const MIN_SQUARED_DIAGONAL = 0.001;

/** The drawings once the pointer is at a point. */
type Transform = (
  base: DrawingPath[],
  ids: readonly string[],
  point: DrawingPoint,
  surface: DrawingSurface,
) => DrawingPath[];

/** Drags the selection; nothing is delivered unless it changes. */
function startTransform(canvas: GestureCanvas, transform: Transform): Gesture {
  const base = canvas.drawings;
  const ids = canvas.selection;
  let hasChanged = false;
  return {
    move(points) {
      const { surface } = canvas;
      const transformed = transform(base, ids, points.at(-1)!, surface);
      hasChanged = true;
      canvas.beginChange();
      canvas.preview(keepInDrawableArea(surface, transformed, ids));
    },
    finish() {
      if (hasChanged) canvas.commit(canvas.drawings);
    },
  };
}

/**
 * Moves the selection once the pointer has left the place of its press. The ink is only shown elsewhere meanwhile: to
 * make a thousand strokes anew for each step would take half a second.
 */
export function startMove(canvas: GestureCanvas, start: DrawingPoint): Gesture {
  const { drawings: base, selection: ids, surface } = canvas;
  const box = drawingSelectionExtent(base, surface.size, ids, surface.edgePadding);
  let shift: DrawingShift | null = null;
  const createMoved = () => {
    const moved = moveDrawings(base, ids, shift!.x, shift!.y, { unbounded: true });
    return keepInDrawableArea(canvas.surface, moved, ids);
  };
  return {
    move(points) {
      const { x, y } = points.at(-1)!;
      const wanted = { x: x - start.x, y: y - start.y };
      if (!box || (!shift && Math.hypot(wanted.x, wanted.y) < MOVE_THRESHOLD)) return;
      shift = limitShift(canvas.surface, box, wanted);
      canvas.beginChange();
      canvas.showShift(base, shift, createMoved);
    },
    finish() {
      if (shift) canvas.commit(createMoved());
    },
  };
}

/** Scales the selection evenly from the corner opposite to the dragged one. */
export function startResize(canvas: GestureCanvas, bounds: DrawingBounds, corner: ResizeCorner): Gesture {
  const { origin, handle } = resizeCornerGeometry(bounds, corner);
  canvas.beginChange();
  return startTransform(canvas, (base, ids, point, { size }) => {
    const diagonal = { x: (handle.x - origin.x) * size.width, y: (handle.y - origin.y) * size.height };
    const reached = { x: (point.x - origin.x) * size.width, y: (point.y - origin.y) * size.height };
    const along = reached.x * diagonal.x + reached.y * diagonal.y;
    const length = Math.max(MIN_SQUARED_DIAGONAL, diagonal.x ** 2 + diagonal.y ** 2);
    const scale = Math.max(MIN_SCALE, along / length);
    return scaleDrawings(base, ids, origin, scale, scale, { unbounded: true });
  });
}

/** Turns the selection about its centre, in pixels, so that it keeps its shape on every surface. */
export function startRotate(canvas: GestureCanvas, bounds: DrawingBounds, start: DrawingPoint): Gesture {
  const center = { x: (bounds.minX + bounds.maxX) / 2, y: (bounds.minY + bounds.maxY) / 2 };
  canvas.beginChange();
  return startTransform(canvas, (base, ids, point, { size }) => {
    const angleOf = ({ x, y }: DrawingPoint) =>
      Math.atan2((y - center.y) * size.height, (x - center.x) * size.width);
    const angle = angleOf(point) - angleOf(start);
    return rotateDrawings(base, ids, center, angle, { unbounded: true, size });
  });
}

/** Selects what the line is drawn around, in whole groups. */
export function startLasso(canvas: GestureCanvas, start: DrawingPoint): Gesture {
  let lasso: readonly DrawingPoint[] = [start];
  return {
    move(points) {
      const { surface } = canvas;
      const inside = points.map((point) => clampPointToDrawingBounds(surface, point, 0, "shape", false));
      lasso = appendThinnedPoints(lasso, inside, surface.size, LASSO_SPACING);
      canvas.showLasso(lasso);
    },
    finish() {
      const { drawings, surface } = canvas;
      canvas.select(widenToGroups(drawings, lassoSelectDrawings(drawings, lasso, surface.size)));
    },
  };
}

/** The box around the selection as the handles see it, or null without one. */
export const getSelectionBounds = ({
  drawings,
  selection,
}: Pick<GestureCanvas, "drawings" | "selection">): DrawingBounds | null =>
  selection.length > 0 ? selectedDrawingsBounds(drawings, selection) : null;
