import type { DrawingPoint } from "../../note/types.js";

export type DrawingPosition = Pick<DrawingPoint, "x" | "y">;

export interface DrawingTransformOptions {
  /** Lets points leave the surface: for the steps of a drag, which are brought back before they are stored. */
  unbounded?: boolean;
}

export const clampUnit = (value: number): number => Math.max(0, Math.min(1, value));
export const clampNonNegative = (value: number): number => Math.max(0, value);

/** The point at another place, kept on the surface unless the options say otherwise. */
export const moveDrawingPoint = (
  point: DrawingPoint,
  x: number,
  y: number,
  options: DrawingTransformOptions = {},
): DrawingPoint =>
  options.unbounded === true ? { ...point, x, y } : { ...point, x: clampUnit(x), y: clampNonNegative(y) };
