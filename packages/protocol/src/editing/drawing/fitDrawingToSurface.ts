import {
  MAX_SYNC_DRAWING_WIDTH,
  MAX_SYNC_DRAWING_Y,
  MAX_SYNC_ERASURES_PER_DRAWING,
} from "../../note/limits.js";
import type { DrawingErasure, DrawingPath, DrawingPoint } from "../../note/types.js";
import { createId } from "../../values/identifiers.js";
import type { DrawingBounds, DrawingSurfaceSize } from "./drawingBounds.js";

/** As far as points can lie from the surface's origin. */
const SURFACE: DrawingBounds = { minX: 0, minY: 0, maxX: 1, maxY: MAX_SYNC_DRAWING_Y };

const isWithin = ({ minX, minY, maxX, maxY }: DrawingBounds, { x, y }: DrawingPoint): boolean =>
  x >= minX && x <= maxX && y >= minY && y <= maxY;

const clamp = (value: number, from: number, to: number): number => Math.max(from, Math.min(to, value));
const clampPoint = (point: DrawingPoint): DrawingPoint =>
  isWithin(SURFACE, point)
    ? point
    : { ...point, x: clamp(point.x, 0, SURFACE.maxX), y: clamp(point.y, 0, SURFACE.maxY) };
/** Repeated shrinking must not end in a stroke of no width. */
const clampThickness = (value: number): number => clamp(value, Number.EPSILON, MAX_SYNC_DRAWING_WIDTH);

/**
 * The drawing as a note can store it, the same one where nothing is amiss. An eraser often went beyond what it
 * erased; the part of it that comes to lie off the surface is left out, so that it hides nothing else there.
 */
export function fitDrawingToSurface(drawing: DrawingPath, size: DrawingSurfaceSize): DrawingPath {
  const { points, width, erasures = [] } = drawing;
  if (
    points.every((point) => isWithin(SURFACE, point)) &&
    width === clampThickness(width) &&
    erasures.every(
      (erasure) =>
        erasure.radius === clampThickness(erasure.radius) &&
        erasure.points.every((point) => isWithin(SURFACE, point)),
    )
  )
    return drawing;
  const fitting = { ...drawing, points: points.map(clampPoint), width: clampThickness(width) };
  if (drawing.erasures) fitting.erasures = fitErasures(erasures, size);
  return fitting;
}

function fitErasures(erasures: readonly DrawingErasure[], size: DrawingSurfaceSize): DrawingErasure[] {
  const thick = erasures.map((erasure) => ({ ...erasure, radius: clampThickness(erasure.radius) }));
  const cut = thick.flatMap((erasure) => cutErasure(erasure, size));
  const kept = cut.length <= MAX_SYNC_ERASURES_PER_DRAWING ? cut : thick;
  return kept.map((erasure) => ({ ...erasure, points: erasure.points.map(clampPoint) }));
}

/**
 * The pieces of an eraser stroke on the surface and up to half its radius around it. What lies there hides more
 * than it should once it is moved to the edge, what lies further out would hide less if it were: half the radius
 * is where both errors are smallest.
 */
function cutErasure(erasure: DrawingErasure, size: DrawingSurfaceSize): DrawingErasure[] {
  const margin = (erasure.radius * Math.min(size.width, size.height)) / 2;
  const area: DrawingBounds = {
    minX: SURFACE.minX - margin / size.width,
    minY: SURFACE.minY - margin / size.height,
    maxX: SURFACE.maxX + margin / size.width,
    maxY: SURFACE.maxY + margin / size.height,
  };
  if (erasure.points.every((point) => isWithin(area, point))) return [erasure];
  return cutLine(erasure.points, area).map((points, index) => ({
    ...erasure,
    id: index === 0 ? erasure.id : createId("erasure"),
    points,
  }));
}

/** The pieces of a line that lie within the area, in their order. */
function cutLine(line: readonly DrawingPoint[], area: DrawingBounds): DrawingPoint[][] {
  const pieces: DrawingPoint[][] = [];
  let piece: DrawingPoint[] = [];
  for (const [index, to] of line.entries()) {
    const from = line[index - 1];
    if (from) {
      const [start, end] = cutSegment(from, to, area);
      if (start > end) continue;
      if (start > 0) piece.push(pointBetween(from, to, start));
      if (end < 1) piece.push(pointBetween(from, to, end));
    }
    if (isWithin(area, to)) piece.push(to);
    else if (piece.length > 0) {
      pieces.push(piece);
      piece = [];
    }
  }
  if (piece.length > 0) pieces.push(piece);
  return pieces;
}

/** Where a segment enters and leaves the area, as shares of its length; start above end where it misses it. */
function cutSegment(from: DrawingPoint, to: DrawingPoint, area: DrawingBounds): [number, number] {
  let start = 0;
  let end = 1;
  const sides: [number, number, number, number][] = [
    [from.x, to.x, area.minX, area.maxX],
    [from.y, to.y, area.minY, area.maxY],
  ];
  for (const [a, b, min, max] of sides) {
    if (a === b) {
      if (a < min || a > max) return [1, 0];
      continue;
    }
    const shares = [(min - a) / (b - a), (max - a) / (b - a)];
    start = Math.max(start, Math.min(...shares));
    end = Math.min(end, Math.max(...shares));
  }
  return [start, end];
}

const pointBetween = (from: DrawingPoint, to: DrawingPoint, share: number): DrawingPoint => ({
  ...to,
  x: from.x + (to.x - from.x) * share,
  y: from.y + (to.y - from.y) * share,
});
