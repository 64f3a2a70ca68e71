import {
  type DrawingErasure,
  type DrawingPath,
  type DrawingSurfaceSize,
  deepEqual,
} from "@vantorel/protocol";
import { memo, useId, useMemo } from "react";
import { smoothDrawingPath, toSurfacePoint } from "./drawingPaths.js";
import { getMaskArea, maskName, renderDrawingElement } from "./renderDrawingElement.js";

export interface DrawingElementProps {
  drawing: DrawingPath;
  size: DrawingSurfaceSize;
  /** Pixels down to which erased parts are hidden; the height of `size` by default. */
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
  if (!graphics || !drawing.erasures?.length) return graphics;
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

/** A note that came back from the relay holds new records; comparing them costs far less than an outline. */
function hasSameGraphics(before: DrawingElementProps, after: DrawingElementProps): boolean {
  return (
    before.size === after.size &&
    (before.surfaceHeight === after.surfaceHeight || !hasMask(after.drawing)) &&
    deepEqual(before.drawing, after.drawing)
  );
}

/** The outline outlives the strokes of an eraser, which change nothing but the mask. */
function useGraphics(
  drawing: DrawingPath,
  size: DrawingSurfaceSize,
  surfaceHeight: number,
  instanceId: string,
) {
  const { id, kind, shape, points, color, opacity, width, filled } = drawing;
  const maskHeight = kind === "highlighter" ? surfaceHeight : 0;
  return useMemo(
    () =>
      renderDrawingElement(
        { id, kind, shape, points, color, opacity, width, filled } as DrawingPath,
        size,
        maskHeight,
        instanceId,
      ),
    [id, kind, shape, points, color, opacity, width, filled, size, maskHeight, instanceId],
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
