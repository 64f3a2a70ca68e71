import {
  type DrawingErasure,
  type DrawingPath,
  type DrawingSurfaceSize,
  deepEqual,
} from "@vantorel/protocol";
import { memo, useId, useState } from "react";
import { smoothDrawingPath, toSurfacePoint } from "./drawingPaths.js";
import { getMaskArea, maskName, renderDrawingElement } from "./renderDrawingElement.js";

export interface DrawingElementProps {
  drawing: DrawingPath;
  size: DrawingSurfaceSize;
  /** Pixels down to which erased parts are hidden; the height of `size` by default. With 0 the drawing shows whole. */
  surfaceHeight?: number;
}

/** One drawing as vector graphics, with what was erased left out. */
export const DrawingElement = memo(function DrawingElement({
  drawing,
  size,
  surfaceHeight = size.height,
}: DrawingElementProps) {
  const instanceId = useId().replace(/[^\w-]/g, "");
  const graphics = useGraphics(drawing, size, surfaceHeight, instanceId);
  if (!graphics || !drawing.erasures?.length || surfaceHeight === 0) return graphics;
  const mask = maskName("drawing-erase", drawing, instanceId);
  const area = getMaskArea(drawing, size, surfaceHeight);
  return (
    <>
      <mask id={mask} maskUnits="userSpaceOnUse" {...area}>
        <rect {...area} fill="white" />
        {drawing.erasures.map((erasure) => (
          <ErasedPart key={erasure.id} erasure={erasure} size={size} />
        ))}
      </mask>
      <g mask={`url(#${mask})`}>{graphics}</g>
    </>
  );
}, hasSameGraphics);

/** Only masks depend on the height of the surface, which changes whenever a note grows. */
const hasMask = ({ kind, erasures = [] }: DrawingPath): boolean =>
  kind === "highlighter" || erasures.length > 0;

/** Pixels that the masks of a sheet may cover together: so many take the browser about a second. */
const MAX_MASKED_PIXELS = 400_000_000;

/**
 * How many drawings of a sheet, from the first one on, can have what was erased of them hidden. A sketch has room for
 * that in a maximised window too, but a note from elsewhere could hold up its window for good.
 */
export function countMaskable(
  drawings: readonly DrawingPath[],
  size: DrawingSurfaceSize,
  surfaceHeight: number,
): number {
  let pixels = 0;
  const first = drawings.findIndex((drawing) => {
    if (!hasMask(drawing)) return false;
    const { width, height } = getMaskArea(drawing, size, surfaceHeight);
    pixels += width * height;
    return pixels > MAX_MASKED_PIXELS;
  });
  return first === -1 ? drawings.length : first;
}

/** A note that came back from the relay holds new records; comparing them costs far less than an outline. */
function hasSameGraphics(before: DrawingElementProps, after: DrawingElementProps): boolean {
  return (
    before.size === after.size &&
    (before.surfaceHeight === after.surfaceHeight || !hasMask(after.drawing)) &&
    deepEqual(before.drawing, after.drawing)
  );
}

/**
 * The outline is made for one place, and shown elsewhere while the drawing is only moved: to make it anew takes most
 * of the time. It outlives the strokes of an eraser too, which change nothing but the mask.
 */
function useGraphics(
  drawing: DrawingPath,
  size: DrawingSurfaceSize,
  surfaceHeight: number,
  instanceId: string,
) {
  const maskHeight = drawing.kind === "highlighter" ? surfaceHeight : 0;
  const make = () => ({
    drawing,
    size,
    maskHeight,
    graphics: renderDrawingElement(drawing, size, maskHeight, instanceId),
  });
  const [made, setMade] = useState(make);
  let current = made;
  if (made.size !== size || made.maskHeight !== maskHeight || !isMoved(made.drawing, drawing)) {
    current = make();
    setMade(current);
  }
  if (!current.graphics) return null;
  const [from, to] = [current.drawing.points[0], drawing.points[0]];
  const isInPlace = !from || !to || (from.x === to.x && from.y === to.y);
  const transform = isInPlace
    ? undefined
    : `translate(${(to.x - from.x) * size.width} ${(to.y - from.y) * size.height})`;
  return <g transform={transform}>{current.graphics}</g>;
}

/** Fractions of the surface; sums of fractions aren't exact. */
const TOLERANCE = 1e-9;

/** Whether a drawing has the ink of another, at its place or elsewhere. */
function isMoved(before: DrawingPath, after: DrawingPath): boolean {
  const { points, erasures: _, ...look } = after;
  const { points: places, erasures: __, ...earlierLook } = before;
  if (points === places) return deepEqual(look, earlierLook);
  const [to, from] = [points[0]!, places[0]!];
  return (
    points.length === places.length &&
    points.every((point, index) => {
      const place = places[index]!;
      return (
        point.pressure === place.pressure &&
        Math.abs(point.x - place.x - (to.x - from.x)) < TOLERANCE &&
        Math.abs(point.y - place.y - (to.y - from.y)) < TOLERANCE
      );
    }) &&
    deepEqual(look, earlierLook)
  );
}

const ErasedPart = memo(function ErasedPart({
  erasure,
  size,
}: {
  erasure: DrawingErasure;
  size: DrawingSurfaceSize;
}) {
  const points = erasure.points.map((point) => toSurfacePoint(point, size));
  const radius = erasure.radius * Math.min(size.width, size.height);
  const [only] = points;
  if (only && points.length === 1) return <circle cx={only.x} cy={only.y} r={radius} fill="black" />;
  return (
    <path
      d={smoothDrawingPath(points, false)}
      fill="none"
      stroke="black"
      strokeWidth={2 * radius}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  );
});
