import type { NuvrelNote } from "@vantorel/protocol";
import { type PinPosition, SEEN_AT_ONCE, type Size, UNKNOWN_POSITION } from "../geometry/board.js";
import { findNewestPin } from "../geometry/freeSlot.js";
import {
  computeCardFocusZoom,
  fitPinsInViewport,
  type PinsExtent,
  SMALLEST_READABLE_ZOOM,
} from "../geometry/zoom.js";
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
): PinsExtent | null {
  const extent = {
    left: Infinity,
    top: Infinity,
    right: -Infinity,
    bottom: -Infinity,
    beginningsBottom: -Infinity,
  };
  for (const pin of pins) {
    const { left, top, width, height } = cardOf(board, pin);
    extent.left = Math.min(extent.left, left);
    extent.top = Math.min(extent.top, top);
    extent.right = Math.max(extent.right, left + width);
    extent.bottom = Math.max(extent.bottom, top + height);
    extent.beginningsBottom = Math.max(extent.beginningsBottom, top + Math.min(height, SEEN_AT_ONCE));
  }
  return pins.length === 0 ? null : extent;
}

/** Lets the window show every pin beside its tools and the bars: some lie at the edge of the board, or beyond it. */
export function reachAllPins(board: Board): void {
  const extent = findExtent(board);
  if (extent) board.viewport.reach(extent);
}

/**
 * Shows a part of the board: at this zoom as a whole, or its beginning where nobody could read it like that. Whatever brings
 * pins into view does it with this, but for the button that fits all.
 */
export function lookAt(board: Board, part: PinPosition & Size, whole: number): void {
  reachAllPins(board);
  const { viewport } = board;
  const { left, top, width, height } = part;
  const zoom = Math.max(whole, SMALLEST_READABLE_ZOOM);
  viewport.zoomToTarget({ centerX: left + width / 2, centerY: top + height / 2, zoom });
  if (zoom > whole) viewport.reveal(part);
}

/** Shows a card, with so many board units below it. */
export function lookAtCard(board: Board, card: PinPosition & Size, below = 0): void {
  const { width, height } = board.viewport.size;
  lookAt(board, card, computeCardFocusZoom({ ...card, height: card.height + below }, width, height));
}

/** Shows these pins together; where nobody could read them like that, the newest with as many others as one can. */
export function lookAtPins(board: Board, pins: readonly NuvrelNote[]): void {
  const extent = findExtent(board, pins);
  if (!extent) return;
  reachAllPins(board);
  const { width, height } = board.viewport.size;
  const fit = fitPinsInViewport(extent, { width, height });
  const newest = cardOf(board, findNewestPin(pins)!);
  if (fit.zoom >= SMALLEST_READABLE_ZOOM) board.viewport.zoomToTarget(fit);
  else lookAt(board, newest, Math.min(SMALLEST_READABLE_ZOOM, computeCardFocusZoom(newest, width, height)));
}

/** Shows again what was seen before new pins were shown. */
export function returnToLeftView({ leftView, viewport }: Board): void {
  const { worldX: centerX, worldY: centerY, zoom } = leftView!.view;
  viewport.zoomToTarget({ centerX, centerY, zoom });
}
