import {
  clampNonNegative,
  clampUnit,
  type DrawingBounds,
  type DrawingPath,
  type DrawingPoint,
  type DrawingSurfaceSize,
  distanceIntoArea,
  drawingSelectionExtent,
  keepDrawingSelectionInArea,
  MAX_SYNC_DRAWING_Y,
  type NoteLayout,
  strokeReach,
} from "@vantorel/protocol";

/** The surface that the canvas draws on, as it lies there now. */
export interface DrawingSurface {
  /** Its width and the layout's height at that width, in pixels. */
  size: DrawingSurfaceSize;
  /** Pixels of the canvas that are in view. */
  elementHeight: number;
  /** Pixels that the note's content can scroll. */
  maximumScroll: number;
  /** Pixels kept free between drawings and the edges. */
  edgePadding: number;
  /** Whether drawings may go below the content, which then grows. */
  growsDown: boolean;
}

/** Fractions of the surface. */
export type DrawingShift = Pick<DrawingPoint, "x" | "y">;

/** Pixels between the kept points of a stroke, an eraser stroke and a lasso. */
const STROKE_SPACING = 0.65;
export const ERASURE_SPACING = 0.5;
export const LASSO_SPACING = 2;

/** Room for the next line of a drawing below the lowest one, in pixels. */
const ROOM_BELOW = 80;

export const createSurfaceSize = (layout: NoteLayout, width: number): DrawingSurfaceSize => ({
  width,
  height: Math.max(1, (layout.height * width) / Math.max(1, layout.width)),
});

/** The value within the range, or the middle of a range that is inside out. */
export const clampOrCentre = (value: number, low: number, high: number): number =>
  low > high ? (low + high) / 2 : Math.max(low, Math.min(high, value));

/** Where drawings may lie, in fractions of the surface. */
export const getDrawableArea = ({ size, elementHeight, maximumScroll }: DrawingSurface): DrawingBounds => ({
  minX: 0,
  minY: 0,
  maxX: 1,
  maxY: Math.max(0, (elementHeight + maximumScroll) / size.height),
});

/** The point moved inside the drawable area, so that a stroke of that width stays clear of its edges. */
export function clampPointToDrawingBounds(
  surface: DrawingSurface,
  point: DrawingPoint,
  width = 0,
  kind: DrawingPath["kind"] = "shape",
  hasInset = true,
): DrawingPoint {
  const { size } = surface;
  const inset = Math.max(hasInset ? surface.edgePadding : 0, strokeReach({ width, kind }, size));
  const insetX = inset / size.width;
  const insetY = inset / size.height;
  const bottom = getDrawableArea(surface).maxY - insetY;
  return {
    ...point,
    x: clampOrCentre(point.x, insetX, 1 - insetX),
    y: Math.min(
      MAX_SYNC_DRAWING_Y,
      clampOrCentre(point.y, insetY, surface.growsDown ? Math.max(bottom, point.y) : bottom),
    ),
  };
}

/** The drawings with the named ones brought inside the drawable area; the same list when they lie there. */
export function keepInDrawableArea(
  surface: DrawingSurface,
  drawings: DrawingPath[],
  ids: readonly string[],
): DrawingPath[] {
  const { size, edgePadding, growsDown } = surface;
  const area = getDrawableArea(surface);
  const extent = drawingSelectionExtent(drawings, size, ids);
  if (extent && growsDown) area.maxY = Math.max(area.maxY, extent.maxY + edgePadding / size.height);
  return keepDrawingSelectionInArea(drawings, ids, size, area, edgePadding);
}

/** A shift of drawings in a box, as far as they stay inside the drawable area. */
export function limitShift(
  surface: DrawingSurface,
  box: DrawingBounds,
  { x, y }: DrawingShift,
): DrawingShift {
  const area = getDrawableArea(surface);
  if (surface.growsDown) area.maxY = Number.POSITIVE_INFINITY;
  const moved = { minX: box.minX + x, maxX: box.maxX + x, minY: box.minY + y, maxY: box.maxY + y };
  const back = distanceIntoArea(moved, area);
  return { x: x + back.x, y: y + back.y };
}

/** The points with those of the new ones that keep their distance in pixels; the same list when none does. */
export function appendThinnedPoints(
  current: readonly DrawingPoint[],
  added: readonly DrawingPoint[],
  size: DrawingSurfaceSize,
  spacing: number = STROKE_SPACING,
): readonly DrawingPoint[] {
  let last = current.at(-1);
  const kept = added.filter((point) => {
    const isApart =
      !last || Math.hypot((point.x - last.x) * size.width, (point.y - last.y) * size.height) >= spacing;
    if (isApart) last = point;
    return isApart;
  });
  return kept.length > 0 ? [...current, ...kept] : current;
}

/** Pixels from the top of the surface to its end, below everything that is drawn on it. */
export const drawingSurfaceHeight = (
  size: DrawingSurfaceSize,
  elementHeight: number,
  bottomExtent: number,
  lasso: readonly DrawingPoint[] = [],
): number =>
  Math.max(
    elementHeight,
    size.height,
    bottomExtent + ROOM_BELOW,
    ...lasso.map(({ y }) => y * size.height + ROOM_BELOW),
  );

/** Where the canvas lies on the screen, and how far its content is scrolled. */
export interface CanvasPlace {
  rectangle: Pick<DOMRect, "left" | "top" | "width">;
  size: DrawingSurfaceSize;
  contentOffset: number;
}

/** The place on the surface under a place on the screen, at any zoom. */
export function clientPointToDrawingPoint(
  { clientX, clientY }: Pick<PointerEvent, "clientX" | "clientY">,
  { rectangle, size, contentOffset }: CanvasPlace,
): Pick<DrawingPoint, "x" | "y"> {
  const shownWidth = Math.max(0.0001, rectangle.width);
  const zoom = Math.max(0.0001, shownWidth / size.width);
  return {
    x: clampUnit((clientX - rectangle.left) / shownWidth),
    y: clampNonNegative(((clientY - rectangle.top) / zoom + clampNonNegative(contentOffset)) / size.height),
  };
}

/** Every place that the pointer went through since its last event, with the pressure of a pen. */
export function readPointerPoints(event: PointerEvent, place: CanvasPlace): DrawingPoint[] {
  const events = event.getCoalescedEvents?.() ?? [];
  return (events.length > 0 ? events : [event]).map((part) => ({
    ...clientPointToDrawingPoint(part, place),
    ...(event.pointerType === "pen" && part.pressure > 0 ? { pressure: Math.min(1, part.pressure) } : {}),
    timestamp: part.timeStamp,
  }));
}
