import {
  createId,
  type DrawingBounds,
  type DrawingPath,
  drawingPointBounds,
  uniteDrawingBounds,
} from "@vantorel/protocol";
import type { DrawingList } from "./types.js";

/** Strokes written close together in time and place, such as a word. */
export interface InkGroup {
  groupId: string;
  /** When its last stroke ended, in milliseconds. */
  time: number;
  bounds: DrawingBounds;
}

/** Milliseconds after which a stroke begins a new group. */
const MAX_PAUSE = 1500;
/** Fractions of the surface: a flat stroke, such as a dash, counts as this high. */
const MIN_HEIGHT = 0.025;

/** The group that a new stroke belongs to: the last one when it is written on, else a new one. */
export function resolveInkGroupId(
  { points }: Pick<DrawingPath, "points">,
  last: InkGroup | null,
  now: number,
): string {
  if (
    points.length > 0 &&
    last &&
    now - last.time <= MAX_PAUSE &&
    continues(drawingPointBounds(points), last)
  )
    return last.groupId;
  return createId("ink-group");
}

/** Whether a stroke follows the group to the right or lies over or just above or below it. */
function continues(stroke: DrawingBounds, { bounds: group }: InkGroup): boolean {
  const height = Math.max(MIN_HEIGHT, group.maxY - group.minY);
  const gapX = Math.max(0, stroke.minX - group.maxX);
  const gapY = Math.max(0, stroke.minY - group.maxY, group.minY - stroke.maxY);
  const overlaps = stroke.minX <= group.maxX && stroke.maxX >= group.minX;
  return (
    (gapX <= Math.min(0.075, 0.72 * height) && gapY <= Math.max(0.045, 0.8 * height)) ||
    (overlaps && gapY <= Math.max(0.08, 1.1 * height))
  );
}

/** The box around every drawing of the group, which must have one. */
export const unionInkGroupBounds = (drawings: DrawingList, groupId: string): DrawingBounds =>
  uniteDrawingBounds(
    drawings.filter((drawing) => drawing.groupId === groupId).map(({ points }) => drawingPointBounds(points)),
  )!;
