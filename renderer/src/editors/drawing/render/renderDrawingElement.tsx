import {
  type DrawingPath,
  type DrawingSurfaceSize,
  drawingPointBounds,
  inkStrokeSvgPath,
} from "@vantorel/protocol";
import type { ReactElement } from "react";
import { polylineDrawingPath, toSurfacePoint } from "./drawingPaths.js";

/** Radians between an arrow's shaft and each side of its head. */
const ARROW_HEAD_ANGLE = 0.55;
/** Pixels; thin arrows still need a head that can be seen. */
const MIN_ARROW_HEAD = 12;

/** The name of a mask, different for each place where the drawing is shown. */
export const maskName = (prefix: string, drawing: DrawingPath, instanceId: string): string =>
  `${prefix}-${drawing.id.replace(/[^\w-]/g, "")}-${instanceId}`;

const getStrokeWidth = ({ width }: DrawingPath, size: DrawingSurfaceSize): number =>
  width * Math.min(size.width, size.height);

const getArrowHead = (strokeWidth: number): number => Math.max(MIN_ARROW_HEAD, 4 * strokeWidth);

/**
 * The part of the surface that can hold ink of the drawing. The browser paints every mask as a picture of its own: as
 * large as the surface, a few hundred of them take a fifth of a second for each move of the eraser.
 */
export function getMaskArea(drawing: DrawingPath, size: DrawingSurfaceSize, surfaceHeight: number) {
  const { minX, minY, maxX, maxY } = drawingPointBounds(drawing.points);
  const strokeWidth = getStrokeWidth(drawing, size);
  const reach = strokeWidth + (drawing.shape === "arrow" ? getArrowHead(strokeWidth) : 0);
  const [x, y] = [Math.max(0, minX * size.width - reach), Math.max(0, minY * size.height - reach)];
  return {
    x,
    y,
    width: Math.max(0, Math.min(size.width, maxX * size.width + reach) - x),
    height: Math.max(0, Math.min(surfaceHeight, maxY * size.height + reach) - y),
  };
}

/** What may be painted with: other text, as `url(…)`, could have the window call whatever address somebody wrote there. */
const COLOUR = /^(#[\da-f]{3,8}|[a-z]+|(rgba?|hsla?|hwb|(ok)?l(ab|ch)|color)\([^()]*\))$/i;
const DEFAULT_COLOUR = "#FFFFFF";

/** The drawing without what was erased from it, or null where there is nothing to see. */
export function renderDrawingElement(
  given: DrawingPath,
  size: DrawingSurfaceSize,
  surfaceHeight: number,
  instanceId: string,
): ReactElement | null {
  const drawing = COLOUR.test(given.color) ? given : { ...given, color: DEFAULT_COLOUR };
  if (drawing.kind === "shape") return renderShape(drawing, size);
  const outline = inkStrokeSvgPath(drawing, size);
  if (outline === "") return null;
  const { color, opacity } = drawing;
  if (drawing.kind === "pen") return <path d={outline} fill={color} fillOpacity={opacity} />;
  const mask = maskName("drawing-overlap", drawing, instanceId);
  return (
    <>
      {/* Open where the stroke lies on itself: the winding rules differ exactly there. */}
      <mask id={mask} maskUnits="userSpaceOnUse" {...getMaskArea(drawing, size, surfaceHeight)}>
        <path d={outline} fill="white" fillRule="nonzero" />
        <path d={outline} fill="black" fillRule="evenodd" />
      </mask>
      <path d={outline} fill={color} fillOpacity={opacity} fillRule="nonzero" />
      <path d={outline} fill={color} fillOpacity={opacity} fillRule="nonzero" mask={`url(#${mask})`} />
    </>
  );
}

function renderShape(drawing: DrawingPath, size: DrawingSurfaceSize): ReactElement {
  const { shape, color, opacity, filled } = drawing;
  const points = drawing.points.map((point) => toSurfacePoint(point, size));
  const strokeWidth = getStrokeWidth(drawing, size);
  const [from, to] = points;
  if (shape === "arrow" && from && to) {
    const angle = Math.atan2(to.y - from.y, to.x - from.x);
    const head = getArrowHead(strokeWidth);
    const sides = [-ARROW_HEAD_ANGLE, ARROW_HEAD_ANGLE].map((turn) => ({
      x: to.x - Math.cos(angle + turn) * head,
      y: to.y - Math.sin(angle + turn) * head,
    }));
    return (
      // The opacity is the group's, so the lines are no darker where they meet.
      <g
        opacity={opacity}
        stroke={color}
        strokeWidth={strokeWidth}
        fill="none"
        strokeLinecap="round"
        strokeLinejoin="round"
      >
        <line x1={from.x} y1={from.y} x2={to.x} y2={to.y} />
        {sides.map((end, index) => (
          <line key={index === 0 ? "left" : "right"} x1={to.x} y1={to.y} x2={end.x} y2={end.y} />
        ))}
      </g>
    );
  }
  const isClosed = shape !== "line" && shape !== "arrow";
  return (
    <path
      d={polylineDrawingPath(points, isClosed)}
      fill={filled && isClosed ? color : "none"}
      fillOpacity={filled ? opacity : 0}
      stroke={color}
      strokeOpacity={opacity}
      strokeWidth={strokeWidth}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  );
}
