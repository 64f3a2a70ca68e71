import { type DrawingPath, duplicateDrawings, moveDrawings } from "@vantorel/protocol";
import { type DrawingSurface, keepInDrawableArea } from "../surface.js";

/** Fractions of the surface between a drawing and its copy. */
const OFFSET = 0.035;

/** The list with copies of the drawings on top, a little to the right and down but inside the drawable area. */
export function duplicateInArea(
  surface: DrawingSurface,
  drawings: readonly DrawingPath[],
  selection: readonly string[],
): { drawings: DrawingPath[]; ids: string[] } {
  const copied = duplicateDrawings(drawings, selection, 0);
  const moved = moveDrawings(copied.drawings, copied.ids, OFFSET, OFFSET, { unbounded: true });
  return { drawings: keepInDrawableArea(surface, moved, copied.ids), ids: copied.ids };
}
