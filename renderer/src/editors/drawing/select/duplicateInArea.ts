import { type DrawingPath, DUPLICATE_OFFSET, duplicateDrawings, moveDrawings } from "@vantorel/protocol";
import { type DrawingSurface, keepInDrawableArea } from "../surface.js";

/** The list with copies of the drawings on top, a little to the right and down but inside the drawable area. */
export function duplicateInArea(
  surface: DrawingSurface,
  drawings: readonly DrawingPath[],
  selection: readonly string[],
): { drawings: DrawingPath[]; ids: string[] } {
  const copied = duplicateDrawings(drawings, selection, 0);
  const moved = moveDrawings(copied.drawings, copied.ids, DUPLICATE_OFFSET, DUPLICATE_OFFSET, {
    unbounded: true,
  });
  return { drawings: keepInDrawableArea(surface, moved, copied.ids), ids: copied.ids };
}
