/*
 * Turns pointer movement into a pen or highlighter stroke. Moves extend a draft shown over the
 * drawings that existed at the start, and finishing gives it a group id and commits it. Pen
 * strokes also leave their group in the shared memory, where the next pen stroke looks for it.
 */
import { countFreeStrokePoints, createId, type DrawingPath, type DrawingPoint } from "@vantorel/protocol";
import type { Gesture, GestureCanvas } from "../gesture.js";
import { type InkGroup, resolveInkGroupId, unionInkGroupBounds } from "../inkGroups.js";
import { appendThinnedPoints, clampPointToDrawingBounds, keepInDrawableArea } from "../surface.js";

/** Where the canvas remembers the ink that the next pen stroke may belong to. */
export interface InkMemory {
  lastInkGroup: InkGroup | null;
}

/** A pen or highlighter stroke; a tap leaves nothing. Null when the note can't hold another stroke. */
export function startStroke(
  canvas: GestureCanvas,
  start: DrawingPoint,
  memory: InkMemory,
  now: () => number = Date.now,
): Gesture | null {
  const { tool, color, opacity, penWidth, highlighterWidth } = canvas.settings;
  const kind = tool === "highlighter" ? "highlighter" : "pen";
  const width = kind === "highlighter" ? highlighterWidth : penWidth;
  const base = canvas.drawings;
  const capacity = countFreeStrokePoints(base);
  // A stroke needs two points to be kept, so less room than that refuses the gesture.
  if (capacity < 2) return null;
  const keepInside = (points: readonly DrawingPoint[]) => {
    const { surface } = canvas;
    return points.map((point) => clampPointToDrawingBounds(surface, point, width, kind));
  };
  let draft: DrawingPath = {
    id: createId("drawing"),
    kind,
    points: keepInside([start]),
    color,
    opacity,
    width,
  };

  return {
    move(points) {
      const longer = appendThinnedPoints(draft.points, keepInside(points), canvas.surface.size);
      if (longer === draft.points) return;
      // With room for 100 points and 103 collected, the first 100 stay and the canvas is told to
      // stop.
      draft = { ...draft, points: longer.slice(0, capacity) };
      canvas.beginChange();
      canvas.showDraft(base, draft);
      if (longer.length > capacity) canvas.stopAtLimit();
    },
    finish() {
      // A tap never got past its first point, so no change was begun and nothing needs undoing.
      if (draft.points.length < 2) return;
      const time = now();
      const groupId =
        kind === "pen" ? resolveInkGroupId(draft, memory.lastInkGroup, time) : createId("ink-group");
      const drawings = keepInDrawableArea(canvas.surface, [...base, { ...draft, groupId }], [draft.id]);
      canvas.commit(drawings);
      // A highlighter stroke leaves the memory alone, so it does not replace the group that the
      // next pen stroke is compared with.
      if (kind === "pen")
        memory.lastInkGroup = { groupId, time, bounds: unionInkGroupBounds(drawings, groupId) };
    },
  };
}
