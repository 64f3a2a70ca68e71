import type { DrawingPath, DrawingPoint } from "../../../src/note/types.js";
import { path } from "../../note/samples.js";

/** A pen stroke through the points, given as [x, y]. */
export const stroke = (id: string, points: [number, number][], fields: object = {}): DrawingPath =>
  path({ id, points: points.map(([x, y]) => ({ x, y })), ...fields });

/** Coordinates rounded to a millionth, for results that pass through a square root or a sine. */
export const places = (points: readonly DrawingPoint[] | undefined): number[][] =>
  (points ?? []).map(({ x, y }) => [x, y].map((value) => Math.round(value * 1e6) / 1e6 + 0));
