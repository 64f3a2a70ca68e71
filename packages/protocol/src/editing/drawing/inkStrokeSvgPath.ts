/*
 * Turns the stored points of a freehand stroke into a filled outline for SVG. Points are scaled
 * from fractions to pixels, perfect-freehand lays an outline around them with the settings of the
 * pen or the highlighter, and that outline is written as one closed, smoothed path. Shapes get no
 * path here.
 */
import { getStroke, type StrokeOptions } from "perfect-freehand";
import type { DrawingPath } from "../../note/types.js";
import type { DrawingSurfaceSize } from "./drawingBounds.js";
import { clampUnit } from "./drawingPoints.js";

const EVEN_PRESSURE = 0.5;
/** Pixels; a stroke of no width has no outline. */
const MIN_DIAMETER = 0.0001;

const PEN: StrokeOptions = {
  thinning: 0.34,
  smoothing: 0.78,
  streamline: 0.46,
  start: { cap: true, taper: 0 },
  end: { cap: true, taper: 0 },
};
const HIGHLIGHTER: StrokeOptions = {
  thinning: 0,
  smoothing: 0.9,
  streamline: 0.38,
  start: { cap: false, taper: 0 },
  end: { cap: false, taper: 0 },
};

/** The outline of a pen or highlighter stroke in pixels as SVG path data, or "" where there is nothing to draw. */
export function inkStrokeSvgPath(drawing: DrawingPath, size: DrawingSurfaceSize): string {
  const { kind, points, width } = drawing;
  // The negated comparison also turns away a size that is NaN.
  if (kind === "shape" || points.length === 0 || !(size.width > 0 && size.height > 0)) return "";
  const isPen = kind === "pen";
  // One point with pressure above zero is enough to use the recorded values; without any, every
  // point gets 0.5 and the library simulates pressure for a pen.
  const hasPressure = isPen && points.some(({ pressure = 0 }) => pressure > 0);
  const outline = getStroke(
    points.map(({ x, y, pressure = EVEN_PRESSURE }) => [
      x * size.width,
      y * size.height,
      hasPressure ? clampUnit(pressure) : EVEN_PRESSURE,
    ]),
    {
      ...(isPen ? PEN : HIGHLIGHTER),
      size: Math.max(MIN_DIAMETER, width * Math.min(size.width, size.height)),
      simulatePressure: isPen && !hasPressure,
      easing: (pressure) => pressure,
      last: true,
    },
  );
  return writeSmoothPath(outline);
}

/** A curve through the middles of the outline's edges, which rounds its corners. */
function writeSmoothPath(outline: readonly (readonly number[])[]): string {
  if (outline.length < 4) return "";
  const [first, second, third] = outline;
  // The slice starts at outline[2], so index + 3 is the point after it: five points give the
  // middles of 2–3 and 3–4. These follow a single "T", which SVG repeats for each further pair of
  // coordinates.
  const middles = outline.slice(2, -1).flatMap((point, index) => writeMiddle(point, outline[index + 3]!));
  return [
    ["M", ...writePoint(first!), "Q", ...writePoint(second!), ...writeMiddle(second!, third!), "T"],
    middles,
    "Z",
  ]
    .flat()
    .join(" ");
}

/**
 * Four decimals keep the path short: 12.345678 becomes 12.3457.
 */
const writeCoordinate = (value: number): string => String(Math.round(value * 10_000) / 10_000);
const writePoint = ([x, y]: readonly number[]): string[] => [writeCoordinate(x!), writeCoordinate(y!)];
const writeMiddle = (from: readonly number[], to: readonly number[]): string[] =>
  writePoint([(from[0]! + to[0]!) / 2, (from[1]! + to[1]!) / 2]);
