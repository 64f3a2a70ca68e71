import type { DrawingBounds, DrawingPoint, DrawingSurfaceSize } from "@vantorel/protocol";

export type ResizeCorner = "top-left" | "top-right" | "bottom-left" | "bottom-right";
export type RotateHandlePlacement = "above" | "below" | "inside";

type Place = Pick<DrawingPoint, "x" | "y">;

/** Pixels around a handle that belong to it. */
const HANDLE_REACH = 18;
/** Pixels around the middle of a selection that no handle takes. */
const MIN_MIDDLE = 6;
/** Pixels between the selection and its rotate handle, outside and inside the box. */
const ROTATE_HANDLE_DISTANCE = { above: -24, below: 24, inside: 18 };
/** Pixels that the rotate handle needs outside the box. */
export const ROTATE_HANDLE_ROOM = 31;

export const RESIZE_CORNERS: readonly ResizeCorner[] = [
  "top-left",
  "top-right",
  "bottom-left",
  "bottom-right",
];

/** Where the rotate handle has room: above the selection if it can be. */
export function rotateHandlePlacement(
  bounds: DrawingBounds,
  size: DrawingSurfaceSize,
  surfaceHeight: number,
): RotateHandlePlacement {
  if (bounds.minY * size.height >= ROTATE_HANDLE_ROOM) return "above";
  return surfaceHeight - bounds.maxY * size.height >= ROTATE_HANDLE_ROOM ? "below" : "inside";
}

/** The dragged corner and the opposite one, which stays where it is. */
export function resizeCornerGeometry(
  { minX, minY, maxX, maxY }: DrawingBounds,
  corner: ResizeCorner,
): { origin: Place; handle: Place } {
  const isLeft = corner === "top-left" || corner === "bottom-left";
  const isTop = corner === "top-left" || corner === "top-right";
  return {
    origin: { x: isLeft ? maxX : minX, y: isTop ? maxY : minY },
    handle: { x: isLeft ? minX : maxX, y: isTop ? minY : maxY },
  };
}

/** The place of the rotate handle in pixels. */
export function rotateHandlePlace(
  bounds: DrawingBounds,
  size: DrawingSurfaceSize,
  placement: RotateHandlePlacement,
): Place {
  const edge = placement === "below" ? bounds.maxY : bounds.minY;
  return {
    x: ((bounds.minX + bounds.maxX) / 2) * size.width,
    y: edge * size.height + ROTATE_HANDLE_DISTANCE[placement],
  };
}

/** Whether a point lies in the middle of the selection, which moves it however small it is. */
export function isInMiddle({ x, y }: Place, bounds: DrawingBounds, size: DrawingSurfaceSize): boolean {
  const { minX, minY, maxX, maxY } = bounds;
  const isNear = (value: number, low: number, high: number, pixels: number) =>
    Math.abs(value - (low + high) / 2) * pixels <= Math.max(MIN_MIDDLE, ((high - low) * pixels) / 6);
  return isNear(x, minX, maxX, size.width) && isNear(y, minY, maxY, size.height);
}

/** The handle of the selection under the point, or null. */
export function hitTestSelectionHandle(
  point: Place,
  bounds: DrawingBounds,
  size: DrawingSurfaceSize,
  placement: RotateHandlePlacement,
): ResizeCorner | "rotate" | null {
  if (isInMiddle(point, bounds, size)) return null;
  const distanceTo = (place: Place) => ({
    x: Math.abs(point.x * size.width - place.x),
    y: Math.abs(point.y * size.height - place.y),
  });
  // Around a small selection several corners are within reach.
  const corners = RESIZE_CORNERS.map((name) => {
    const { handle } = resizeCornerGeometry(bounds, name);
    return { name, ...distanceTo({ x: handle.x * size.width, y: handle.y * size.height }) };
  }).filter(({ x, y }) => x <= HANDLE_REACH && y <= HANDLE_REACH);
  const corner = corners.sort((left, right) => left.x + left.y - right.x - right.y)[0]?.name;
  if (corner) return corner;
  const { x, y } = distanceTo(rotateHandlePlace(bounds, size, placement));
  return Math.hypot(x, y) <= HANDLE_REACH ? "rotate" : null;
}
