import type { DesktopShell, Rect, ShellWindow } from "@vantorel/shell";
import { centredBounds } from "./windowDefaults.js";

export type WorkArea = Rect & { primary: boolean };

const MIN_REACHABLE_PX = 80; // in both directions: enough of a window to take hold of it
const ROUNDING_PX = 1; // the browser rounds a scaled screen down, and the shell a window to the nearest pixel

const overlap = (a: Rect, b: Rect) => ({
  width: Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)),
  height: Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)),
});

/** The work area that shows most of the bounds; without bounds, or when none shows any, the primary one. */
export function bestWorkArea(workAreas: readonly WorkArea[], bounds?: Rect): WorkArea {
  let best = workAreas.find(({ primary }) => primary) ?? workAreas[0]!;
  let largest = 0;
  for (const area of bounds ? workAreas : []) {
    const { width, height } = overlap(area, bounds!);
    if (width * height <= largest) continue;
    best = area;
    largest = width * height;
  }
  return best;
}

/**
 * Where a window has to go because no display shows enough of it, or because it is larger than all of them together, as
 * after these were scaled; null when it can stay.
 */
export function reachableBounds(bounds: Rect, workAreas: readonly WorkArea[]): Rect | null {
  const isReachable = workAreas.some((area) => {
    const { width, height } = overlap(area, bounds);
    return width >= MIN_REACHABLE_PX && height >= MIN_REACHABLE_PX;
  });
  const reach = (start: "x" | "y", length: "width" | "height") =>
    Math.max(...workAreas.map((area) => area[start] + area[length])) -
    Math.min(...workAreas.map((area) => area[start]));
  const hasRoom =
    bounds.width <= reach("x", "width") + ROUNDING_PX && bounds.height <= reach("y", "height") + ROUNDING_PX;
  return isReachable && hasRoom ? null : centredBounds(bestWorkArea(workAreas, bounds), bounds);
}

/** The nearest bounds at which a work area shows the whole window, or as much of it as it has room for. */
export function boundsOnScreen(bounds: Rect, workAreas: readonly WorkArea[]): Rect {
  const area = bestWorkArea(workAreas, bounds);
  return {
    ...bounds,
    x: Math.max(area.x, Math.min(bounds.x, area.x + area.width - bounds.width)),
    y: Math.max(area.y, Math.min(bounds.y, area.y + area.height - bounds.height)),
  };
}

/** Whether the bounds belong to the platform: changing them would break its layout. */
export const isManagedWindowLayout = ({ state }: ShellWindow): boolean =>
  state.maximized || state.fullscreen || state.snapped;

/** Brings back a window whose display has been removed or scaled, unless the platform does that. */
export async function ensureWindowIsReachable(
  window: ShellWindow,
  shell: Pick<DesktopShell, "workAreas">,
): Promise<void> {
  const bounds = isManagedWindowLayout(window) ? null : reachableBounds(window.bounds, shell.workAreas());
  if (bounds) await window.setBounds(bounds);
}
