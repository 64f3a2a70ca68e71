import type { Edges } from "../pageReports.js";
import type { Rect } from "../types.js";
import { fitLimits, type SizeLimits } from "./sizeLimits.js";

export interface DragStart extends SizeLimits {
  edges: Edges;
  bounds: Rect;
  /** What the window's display has free for windows. */
  area: Rect;
}

/** Where a window belongs whose edges, or which as a whole, the pointer has taken this far. */
export function draggedBounds(start: DragStart, dx: number, dy: number): Rect {
  const { edges, bounds, area } = start;
  const { minimum, ratio } = fitLimits(start, area);
  if (edges === "") return { ...bounds, x: bounds.x + dx, y: bounds.y + dy };
  const [west, north] = [edges.includes("w"), edges.includes("n")];
  const across = west || edges.includes("e");
  let width = Math.max(minimum.width, bounds.width + (across ? (west ? -dx : dx) : 0));
  let height = Math.max(
    minimum.height,
    bounds.height + (edges === "e" || edges === "w" ? 0 : north ? -dy : dy),
  );
  if (ratio !== null) {
    // The edge that moves leads; the other side follows, and neither falls below the minimum.
    if (!across) width = height * ratio;
    // The pointer ends at the edge of the screen, and so does the side that follows it: else nobody could get at what is there.
    const room = {
      width: west ? bounds.x + bounds.width - area.x : area.x + area.width - bounds.x,
      height: north ? bounds.y + bounds.height - area.y : area.y + area.height - bounds.y,
    };
    width = Math.min(width, Math.max(bounds.width, Math.min(room.width, room.height * ratio)));
    width = Math.max(width, minimum.width, minimum.height * ratio);
    height = width / ratio;
  }
  [width, height] = [Math.round(width), Math.round(height)];
  return {
    x: west ? bounds.x + bounds.width - width : bounds.x,
    y: north ? bounds.y + bounds.height - height : bounds.y,
    width,
    height,
  };
}

/** The normal bounds under a pointer that pulls a maximised window off its place by the title bar. */
export const pulledOff = (maximized: Rect, normal: Rect, x: number): Rect => ({
  ...normal,
  x: Math.round(x - ((x - maximized.x) / maximized.width) * normal.width),
  y: maximized.y,
});
