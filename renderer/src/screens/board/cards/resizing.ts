/*
 * Resizes a pin, or all selected pins as one group, by a single factor. A press or a key first
 * takes a snapshot of pins, sizes, layout and surrounding box; the distance moved then gives a
 * factor, and the cards are laid out from that snapshot. Since each pointer move starts from the
 * snapshot again, factors don't pile up, and going back to the start restores the sizes. One undo
 * step with the earlier layout closes the whole gesture.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { PIN_CARD_MAX_WIDTH, type PinCardSize, type PinPosition, type Size } from "../geometry/board.js";
import { minimumPinCardSize } from "../geometry/cardSize.js";
import type { BoardRect } from "../geometry/zoom.js";
import type { Board } from "../state/Board.js";
import type { BoardLayout } from "../state/boardRecords.js";
import { findExtent } from "../state/extent.js";
import { pushUndoSnapshot } from "../state/pinActions.js";
import { followPointer } from "../viewport/followPointer.js";
import { DRAG_BEGINS_AFTER } from "./dragging.js";

/**
 * The corner that is moved; the one opposite stays where it is.
 */
export interface CardCorner {
  readonly horizontal: "left" | "right";
  readonly vertical: "top" | "bottom";
}

interface ResizeStart {
  readonly pins: readonly NuvrelNote[];
  /**
   * In the order of the pins: the same index means the same card.
   */
  readonly sizes: readonly Size[];
  readonly before: BoardLayout;
  readonly box: BoardRect;
}

/** By which the cards grow when their common corner is moved outwards by so many board units. */
export function computeResizeFactor(
  { pins, sizes, box }: Pick<ResizeStart, "pins" | "sizes" | "box">,
  outX: number,
  outY: number,
): number {
  const [width, height] = [box.right - box.left, box.bottom - box.top];
  const byWidth = (width + outX) / Math.max(1, width);
  const byHeight = (height + outY) / Math.max(1, height);
  // The side that changes more, relative to its length, decides for both. A box of 400 by 200
  // pulled out by 40 each way gives 1.1 and 1.2, so 1.2 is taken.
  const wanted = Math.abs(byWidth - 1) >= Math.abs(byHeight - 1) ? byWidth : byHeight;
  const least = pins.map((pin, index) => {
    const minimum = minimumPinCardSize(pin);
    // The smallest factor that this card bears: with a minimum width of 100, one that is 200 wide
    // can't go below 0.5.
    return Math.max(minimum.width / sizes[index]!.width, minimum.height / sizes[index]!.height);
  });
  const most = sizes.map((size) => PIN_CARD_MAX_WIDTH / size.width);
  // The card nearest to its limit stops the whole group. Where the limits contradict each other,
  // the minimum wins; it also catches a corner pulled past the fixed one, where the wanted factor
  // turns negative.
  return Math.max(Math.max(...least), Math.min(Math.min(...most), wanted));
}

/** The pins that a corner of this one resizes: all that are selected with it. */
function startResize(board: Board, id: string): ResizeStart {
  const { selection } = board.getState();
  // A pin outside the selection replaces it and is resized alone.
  const ids = selection.includes(id) ? selection : [id];
  board.change({ selection: ids, anchor: id, editing: null, initialPlace: null });
  const pins = ids.flatMap((other) => board.findPin(other) ?? []);
  const sizes = pins.map((pin) => board.sizeOf(pin));
  return { pins, sizes, before: board.layout, box: findExtent(board, pins)! };
}

/** All cards together, around the corner that stays. */
function resizeSelectedPins(board: Board, start: ResizeStart, corner: CardCorner, factor: number): void {
  const { pins, before, box } = start;
  const fixedX = corner.horizontal === "right" ? box.left : box.right;
  const fixedY = corner.vertical === "bottom" ? box.top : box.bottom;
  const places = pins.map((pin) => {
    const { left, top } = before.positions.get(pin.id)!;
    // Gaps grow with the cards: with the fixed side at 100, a card at 300 goes to 400 for a factor
    // of 1.5.
    return { left: fixedX + (left - fixedX) * factor, top: fixedY + (top - fixedY) * factor };
  });
  // Onto the board again, or as far out as they lay before.
  const backX = Math.max(0, Math.min(0, box.left) - Math.min(...places.map(({ left }) => left)));
  // If the topmost card would land at -30 and the box began at 50, all move down by 30. A box that
  // began at -20 may return only to -20.
  const backY = Math.max(0, Math.min(0, box.top) - Math.min(...places.map(({ top }) => top)));
  // Copies, so that pins outside the group keep their entries.
  const positions = new Map<string, PinPosition>(board.positions);
  const sizes = new Map<string, PinCardSize>(board.getState().sizes);
  for (const [index, { id }] of pins.entries()) {
    const { left, top } = places[index]!;
    const { width, height } = start.sizes[index]!;
    positions.set(id, { left: left + backX, top: top + backY });
    sizes.set(id, { width: width * factor, height: height * factor, manual: true });
  }
  board.change({ positions, sizes, isManual: true });
}

const finishResize = (board: Board, { before, pins }: ResizeStart): void =>
  pushUndoSnapshot(
    board,
    before,
    pins.map(({ id }) => id),
  );

export function beginPinResize(
  board: Board,
  event: PointerEvent,
  id: string,
  corner: CardCorner,
  signal: AbortSignal,
): void {
  const start = startResize(board, id);
  const { zoom } = board.viewport.view;
  let isMoved = false;
  followPointer(event, signal, {
    move(x, y) {
      // Stays true once reached, so the cards also follow back to where they began. At zoom 0.5,
      // two pixels are enough for four units.
      isMoved ||= Math.hypot(x, y) / zoom >= DRAG_BEGINS_AFTER;
      if (!isMoved) return;
      board.change({ isHolding: true });
      // Outwards counts as positive: a left corner pulled 30 pixels to the left gives 30.
      const outX = corner.horizontal === "right" ? x : -x;
      const outY = corner.vertical === "bottom" ? y : -y;
      resizeSelectedPins(board, start, corner, computeResizeFactor(start, outX / zoom, outY / zoom));
    },
    end() {
      board.change({ isHolding: false });
      // A press without movement leaves no undo step, though it has already set the selection.
      if (isMoved) finishResize(board, start);
    },
  });
}

/** By a key on a corner, outwards or inwards. */
export function stepPinResize(board: Board, id: string, corner: CardCorner, units: number): void {
  const start = startResize(board, id);
  // Only the width is given, but the height follows by the same factor: 24 units on a box 400 wide
  // make both 1.06 times as large, within the limits.
  resizeSelectedPins(board, start, corner, computeResizeFactor(start, units, 0));
  finishResize(board, start);
}
