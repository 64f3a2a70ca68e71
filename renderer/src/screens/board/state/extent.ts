import type { NuvrelNote } from "@vantorel/protocol";
import { type PinPosition, type Size, UNKNOWN_POSITION } from "../geometry/board.js";
import { type BoardRect, SMALLEST_READABLE_ZOOM } from "../geometry/zoom.js";
import { FLOATING_EDGE, RESULTS_BOTTOM } from "../viewport/bars.js";
import type { Board } from "./Board.js";

/** Where a pin lies, and how much it takes. */
export const cardOf = (board: Board, pin: NuvrelNote): PinPosition & Size => ({
  ...(board.positions.get(pin.id) ?? UNKNOWN_POSITION),
  ...board.sizeOf(pin),
});

/** The part of the board that the pins take; null without any. */
export function findExtent(
  board: Board,
  pins: readonly NuvrelNote[] = board.document.pins,
): BoardRect | null {
  const extent = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const pin of pins) {
    const { left, top, width, height } = cardOf(board, pin);
    extent.left = Math.min(extent.left, left);
    extent.top = Math.min(extent.top, top);
    extent.right = Math.max(extent.right, left + width);
    extent.bottom = Math.max(extent.bottom, top + height);
  }
  return pins.length === 0 ? null : extent;
}

/** Lets the window show every pin beside its tools and the bars: some lie at the edge of the board, or beyond it. */
export function reachAllPins(board: Board): void {
  const extent = findExtent(board);
  if (!extent) return;
  const { left, top, right, bottom } = extent;
  const margin = (RESULTS_BOTTOM + FLOATING_EDGE) / SMALLEST_READABLE_ZOOM;
  board.viewport.reach({
    left: left - margin,
    top: top - margin,
    right: right + margin,
    bottom: bottom + margin,
  });
}
