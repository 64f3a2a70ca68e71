import type { DrawingPath, DrawingPoint } from "../../note/types.js";
import { type DrawingSurfaceSize, drawingPointBounds } from "./drawingBounds.js";
import { distanceToSegment, isPointInPolygon } from "./geometry.js";

/** Fractions of the surface's shorter side between two places that are looked at: about two pixels. */
const STEP = 0.005;
/** Places times eraser points; more would hold up a window. What is left then counts as visible. */
const MAX_COMPARISONS = 2_000_000;

/** What may be spent on all drawings that are looked at together. */
export interface ErasureBudget {
  comparisons: number;
}
export const createErasureBudget = (): ErasureBudget => ({ comparisons: MAX_COMPARISONS });

const known = new WeakMap<DrawingPath, boolean>();

/**
 * Whether an eraser has gone over all of a drawing's ink. Such a drawing may still lie in a note, since every device
 * decides for itself what to do with it. Records are never changed in place, so each is looked at once.
 */
export function isWhollyErased(
  drawing: DrawingPath,
  size: DrawingSurfaceSize,
  budget: ErasureBudget = createErasureBudget(),
): boolean {
  if (!drawing.erasures?.length) return false;
  const before = known.get(drawing);
  if (before !== undefined) return before;
  const isFirst = budget.comparisons === MAX_COMPARISONS;
  const isErased = isCovered(drawing, size, budget);
  // Where others have spent it, the next look may come further.
  if (budget.comparisons > 0 || isFirst) known.set(drawing, isErased);
  return isErased;
}

function isCovered(
  drawing: DrawingPath,
  { width, height }: DrawingSurfaceSize,
  budget: ErasureBudget,
): boolean {
  const shorterSide = Math.min(width, height);
  const place = ({ x, y }: DrawingPoint): DrawingPoint => ({
    x: (x * width) / shorterSide,
    y: (y * height) / shorterSide,
  });
  const line = drawing.points.map(place);
  const erasures = drawing.erasures!.map(({ points, radius }) => ({ points: points.map(place), radius }));
  const isErased = (point: DrawingPoint): boolean =>
    erasures.some(({ points, radius }) => {
      budget.comparisons -= points.length;
      return points.some((to, index) => distanceToSegment(point, points[index - 1] ?? to, to) <= radius);
    });
  for (const point of placesOfInk(drawing, line))
    if (budget.comparisons <= 0 || !isErased(point)) return false;
  return true;
}

/** Places all over the ink: along the line, across its width, and within a shape that is filled. */
function* placesOfInk(drawing: DrawingPath, line: readonly DrawingPoint[]): Generator<DrawingPoint> {
  // The points first: nearly every drawing that isn't erased shows it there.
  yield* line;
  const isClosed = drawing.kind === "shape" && line.length > 2;
  const reach = drawing.width / 2;
  const rows = Math.max(1, Math.ceil(reach / STEP));
  for (const [index, to] of line.entries()) {
    const from = line[index - 1] ?? (isClosed ? line.at(-1)! : to);
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    const length = Math.hypot(dx, dy);
    const [normalX, normalY] = length > 0 ? [-dy / length, dx / length] : [0, 1];
    for (let along = 0; along <= length; along += STEP) {
      const share = length > 0 ? along / length : 0;
      for (let row = -rows; row <= rows; row++) {
        const across = (reach * row) / rows;
        yield { x: from.x + dx * share + normalX * across, y: from.y + dy * share + normalY * across };
      }
    }
  }
  if (!drawing.filled || !isClosed) return;
  const { minX, minY, maxX, maxY } = drawingPointBounds(line);
  for (let y = minY; y <= maxY; y += 2 * STEP)
    for (let x = minX; x <= maxX; x += 2 * STEP) if (isPointInPolygon({ x, y }, line)) yield { x, y };
}
