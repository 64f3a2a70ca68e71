import type { PinPosition, PinPositions } from "../geometry/board.js";
import { NATURAL_CARD, PIN_BOARD_SIZE, UNKNOWN_POSITION } from "../geometry/board.js";
import type { Board } from "../state/Board.js";
import type { BoardLayout } from "../state/boardRecords.js";
import { selectOnlyPin } from "../state/boardState.js";
import { pushUndoSnapshot } from "../state/pinActions.js";
import { followPointer } from "../viewport/followPointer.js";

/** Board units that a press on a card may tremble. */
export const DRAG_BEGINS_AFTER = 4;
/** Pixels from the window's edges within which the board scrolls during a drag, and how far with each frame. */
const SCROLL_EDGE = 72;
const SCROLL_STEP = 24;

/**
 * The positions with those pins moved together, as far as all of them stay on the board. Pins that lie beyond it, where
 * there are more than it has room for, go no farther out and are not thrown back.
 */
export function movePins(
  board: Board,
  ids: readonly string[],
  origins: PinPositions,
  x: number,
  y: number,
): PinPositions {
  const places = ids.map((id) => origins.get(id) ?? UNKNOWN_POSITION);
  const sizes = ids.map((id) => {
    const pin = board.findPin(id);
    return pin ? board.sizeOf(pin) : NATURAL_CARD;
  });
  const limit = (wanted: number, starts: number[], lengths: number[]) => {
    const last = Math.max(...starts.map((start, index) => start + lengths[index]!));
    const farthest = { back: Math.min(0, -Math.min(...starts)), on: Math.max(0, PIN_BOARD_SIZE - last) };
    return Math.min(farthest.on, Math.max(farthest.back, wanted));
  };
  const shiftX = limit(
    x,
    places.map(({ left }) => left),
    sizes.map(({ width }) => width),
  );
  const shiftY = limit(
    y,
    places.map(({ top }) => top),
    sizes.map(({ height }) => height),
  );
  const moved = new Map<string, PinPosition>(board.getState().positions);
  for (const [index, id] of ids.entries()) {
    const { left, top } = places[index]!;
    moved.set(id, { left: left + shiftX, top: top + shiftY });
  }
  return moved;
}

/** How far the board scrolls in one frame while the pointer is there, faster towards the edge. */
export function computeScrollStep(place: number, low: number, high: number): number {
  if (place < low + SCROLL_EDGE)
    return -SCROLL_STEP * Math.min(1, (low + SCROLL_EDGE - place) / SCROLL_EDGE) ** 2;
  if (place > high - SCROLL_EDGE)
    return SCROLL_STEP * Math.min(1, (place - high + SCROLL_EDGE) / SCROLL_EDGE) ** 2;
  return 0;
}

/** A press on a card selects it, and moves it with all that are selected. With a modifier key it only selects. */
export function beginPinDrag(
  board: Board,
  event: PointerEvent,
  id: string,
  origin: { left: number; top: number },
  signal: AbortSignal,
): void {
  const { selection } = board.getState();
  if (event.ctrlKey || event.metaKey || event.shiftKey) {
    const others = selection.filter((other) => other !== id);
    const isAdded = others.length === selection.length;
    const next = isAdded ? [...selection, id] : others;
    board.change({ selection: next, anchor: next.at(-1) ?? null, editing: null, initialPlace: null });
    return;
  }
  const isSelected = selection.includes(id);
  const ids = isSelected ? selection : [id];
  board.change(isSelected ? { anchor: id } : selectOnlyPin(id));
  dragSelectedPins(board, event, ids, origin, signal);
}

function dragSelectedPins(
  board: Board,
  event: PointerEvent,
  ids: readonly string[],
  origin: { left: number; top: number },
  signal: AbortSignal,
): void {
  const { viewport } = board;
  const before: BoardLayout = board.layout;
  const toBoard = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
    viewport.toBoard({ x: clientX - origin.left, y: clientY - origin.top });
  const start = toBoard(event);
  let pointer = { clientX: event.clientX, clientY: event.clientY };
  let isMoved = false;
  let frame = 0;

  const drag = () => {
    const { x, y } = toBoard(pointer);
    const [dx, dy] = [x - start.x, y - start.y];
    if (!isMoved && Math.hypot(dx, dy) < DRAG_BEGINS_AFTER) return;
    if (!isMoved) board.change({ positions: before.positions, isManual: true });
    isMoved = true;
    board.change({ positions: movePins(board, ids, before.positions, dx, dy), isHolding: true });
  };
  const autoScrollWhileDragging = () => {
    frame = 0;
    const { width, height } = viewport.size;
    const x = computeScrollStep(pointer.clientX, origin.left, origin.left + width);
    const y = computeScrollStep(pointer.clientY, origin.top, origin.top + height);
    if ((x === 0 && y === 0) || signal.aborted) return;
    if (viewport.scrollBy(x, y)) drag();
    frame = requestAnimationFrame(autoScrollWhileDragging);
  };
  followPointer(event, signal, {
    move(_x, _y, { clientX, clientY }) {
      pointer = { clientX, clientY };
      drag();
      if (isMoved && frame === 0) frame = requestAnimationFrame(autoScrollWhileDragging);
    },
    end() {
      cancelAnimationFrame(frame);
      board.change({ isHolding: false });
      if (!isMoved) return;
      pushUndoSnapshot(board, before, ids);
      board.records.flush(); // the application may end at any moment
    },
  });
}
