import type { Board } from "../state/Board.js";
import { NOTHING_SELECTED } from "../state/boardState.js";
import { followPointer } from "./followPointer.js";

/** Pixels that a press may tremble. */
const PAN_BEGINS_AFTER = 3;

/** Moves the board with the pointer. A press that doesn't move ends what is selected and written. */
export function beginBoardPan(board: Board, event: PointerEvent, signal: AbortSignal): void {
  const { viewport } = board;
  const { worldX, worldY, zoom } = viewport.view;
  let isMoved = false;
  followPointer(event, signal, {
    move(x, y) {
      isMoved ||= Math.hypot(x, y) > PAN_BEGINS_AFTER;
      if (isMoved) viewport.scrollTo(worldX - x / zoom, worldY - y / zoom);
    },
    end() {
      if (!isMoved) board.change({ ...NOTHING_SELECTED, hovered: null });
    },
  });
}

/** Factor of the zoom for each pixel of the wheel, as an exponent. */
const WHEEL_SPEED = 0.0018;
const PIXELS_PER_LINE = 16;
/** Pixels. One event changes the zoom by half at the most. */
const MOST_PER_EVENT = 240;

export function zoomWithWheel(board: Board, event: WheelEvent, origin: { left: number; top: number }): void {
  event.preventDefault();
  event.stopPropagation();
  if (event.deltaY === 0) return;
  const pixels =
    event.deltaMode === WheelEvent.DOM_DELTA_LINE ? event.deltaY * PIXELS_PER_LINE : event.deltaY;
  const delta = Math.max(-MOST_PER_EVENT, Math.min(MOST_PER_EVENT, pixels));
  // The actions of a card come back when the pointer moves: meanwhile other cards pass below it.
  board.change({ hovered: null });
  const { viewport } = board;
  viewport.zoomAroundPoint(viewport.view.zoom * Math.exp(-WHEEL_SPEED * delta), {
    x: event.clientX - origin.left,
    y: event.clientY - origin.top,
  });
}
