import type { DrawingPoint, DrawingSurfaceSize } from "@vantorel/protocol";

/** A place on the surface in pixels. */
export interface SurfacePoint {
  x: number;
  y: number;
}

/** Pixels; a line must have a length for its round ends to show as a dot. */
const DOT_LENGTH = 0.0001;

/** The point in surface pixels, with its other fields. */
export const toSurfacePoint = (point: DrawingPoint, size: DrawingSurfaceSize): DrawingPoint => ({
  ...point,
  x: point.x * size.width,
  y: point.y * size.height,
});

/** Straight lines from point to point, as SVG path data. */
export function polylineDrawingPath(points: readonly SurfacePoint[], closed: boolean): string {
  if (points.length === 0) return "";
  const [first, ...rest] = points.map(({ x, y }) => `${x} ${y}`);
  return [`M ${first}`, ...rest.map((point) => `L ${point}`), ...(closed ? ["Z"] : [])].join(" ");
}

/** A curve through the middles between the points, as SVG path data; a closed path has straight sides. */
export function smoothDrawingPath(points: readonly SurfacePoint[], closed: boolean): string {
  const [first] = points;
  const last = points.at(-1);
  if (!first || !last) return "";
  if (points.length === 1) return `M ${first.x} ${first.y} L ${first.x + DOT_LENGTH} ${first.y + DOT_LENGTH}`;
  if (closed) return polylineDrawingPath(points, true);
  const curves = points.slice(1, -1).map(({ x, y }, index) => {
    const next = points[index + 2]!;
    return `Q ${x} ${y} ${(x + next.x) / 2} ${(y + next.y) / 2}`;
  });
  return [`M ${first.x} ${first.y}`, ...curves, `L ${last.x} ${last.y}`].join(" ");
}
