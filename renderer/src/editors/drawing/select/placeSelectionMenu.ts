export interface Rectangle {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** All in pixels. */
export interface MenuPlacement {
  selection: Rectangle;
  viewportWidth: number;
  viewportTop?: number;
  viewportHeight: number;
  menuWidth: number;
  menuHeight: number;
  /** Kept free between the menu and the viewport's edges. */
  edge?: number;
  /** Between the menu and the selection. */
  gap?: number;
  /** What stands above and below the selection and must stay free. */
  aboveClearance?: number;
  belowClearance?: number;
}

/** Pixels between a floating menu and the edges of what it floats over. */
const EDGE = 8;

const clamp = (value: number, low: number, high: number): number =>
  Math.max(low, Math.min(value, Math.max(low, high)));

/** A place for the menu below the selection, or above it where there is no room below. */
export function placeSelectionMenu({
  selection,
  viewportWidth,
  viewportTop = 0,
  viewportHeight,
  menuWidth,
  menuHeight,
  edge = EDGE,
  gap = 16,
  aboveClearance = 0,
  belowClearance = 0,
}: MenuPlacement): { width: number; left: number; top: number } {
  const viewportBottom = viewportTop + Math.max(0, viewportHeight);
  const below = selection.top + selection.height + belowClearance + gap;
  const above = selection.top - aboveClearance - gap - menuHeight;
  const top = below + menuHeight <= viewportBottom - edge ? below : above;
  const left = selection.left + selection.width / 2 - menuWidth / 2;
  return {
    width: menuWidth,
    left: clamp(left, edge, viewportWidth - menuWidth - edge),
    top: clamp(top, viewportTop + edge, viewportBottom - edge - menuHeight),
  };
}

/** The shift in pixels that brings a menu inside the viewport; its top left corner matters most. */
export const clampMenuIntoViewport = (
  { left, top, width, height }: Rectangle,
  viewportWidth: number,
  viewportHeight: number,
  topMargin: number = EDGE,
): { x: number; y: number } => ({
  x: clamp(left, EDGE, viewportWidth - width - EDGE) - left,
  y: clamp(top, topMargin, viewportHeight - height - EDGE) - top,
});
