import type { NoteColor } from "@vantorel/protocol";
import { arrangePinsToFit } from "../geometry/arrange.js";
import type { PinPosition, Size } from "../geometry/board.js";
import {
  fitPinsInViewport,
  PIN_FIT_PADDING_X,
  type Point,
  SMALLEST_READABLE_ZOOM,
} from "../geometry/zoom.js";
import { ZOOM_TOLERANCE } from "../viewport/BoardViewport.js";
import { FLOATING_EDGE, RESULTS_BOTTOM, ROOM_AROUND_PINS, ZOOM_CORNER } from "../viewport/bars.js";
import type { Board } from "./Board.js";
import { filterPins } from "./boardLists.js";
import { type BoardState, NOTHING_SELECTED } from "./boardState.js";
import { cardOf, findExtent, lookAt, lookAtCard } from "./extent.js";
import { pushUndoSnapshot } from "./pinActions.js";

/** Pixels that the bars at the top need, with some air. */
const ROOM_FOR_BARS = 78;

/** Lays out all pins, the newest first, and shows them together, or the newest where that would be too small. */
export function arrangeNewestFirst(board: Board): void {
  const pins = board.newestFirst;
  board.measureLongPins(pins);
  const before = board.layout;
  const { width, height } = board.viewport.size;
  const { zoom, ...layout } = arrangePinsToFit(
    pins,
    before.sizes,
    width,
    height,
    PIN_FIT_PADDING_X,
    ROOM_FOR_BARS,
  );
  board.change({ positions: layout.positions, isManual: true, filter: [], panel: null, ...NOTHING_SELECTED });
  pushUndoSnapshot(
    board,
    before,
    pins.map(({ id }) => id),
  );
  if (pins.length > 0) lookAt(board, layout, zoom);
}

/** Shows all pins that the filter lets through. */
export function fitAllPins(board: Board): void {
  const extent = findExtent(board, board.visiblePins);
  if (!extent) return;
  const { viewport } = board;
  const fit = fitPinsInViewport(extent, viewport.size);
  if (Math.abs(viewport.view.zoom - fit.zoom) <= ZOOM_TOLERANCE)
    viewport.glideTo({ x: fit.centerX, y: fit.centerY });
  else viewport.zoomToTarget(fit);
}

/** Where the current result has what is searched for, in board units from the corner of its card. */
const findPlaces = (board: Board): readonly Point[] =>
  board.currentResult ? board.findMatches(board.currentResult.id, board.getState().query) : [];

/** The current result's card, or as much of it as the window shows around a place there; null without a result. */
function findResultPart(board: Board, place = findPlaces(board)[0]): (PinPosition & Size) | null {
  const pin = board.currentResult;
  if (!pin || !place) return null;
  const { size, view } = board.viewport;
  const cut = (start: number, length: number, room: number, middle: number) => {
    const seen = Math.min(length, room / view.zoom);
    return [start + Math.max(0, Math.min(length - seen, middle - seen / 2)), seen] as const;
  };
  const card = cardOf(board, pin);
  const [left, width] = cut(card.left, card.width, size.width - 2 * FLOATING_EDGE, place.x);
  const [top, height] = cut(card.top, card.height, size.height - 2 * ROOM_AROUND_PINS, place.y);
  return { left, top, width, height };
}

const middleOf = ({ left, top, width, height }: PinPosition & Size): Point => ({
  x: left + width / 2,
  y: top + height / 2,
});

/** Looks at the first of the pins that are found now, also when others arrive before it. */
export function changeSearch(board: Board, change: Partial<Pick<BoardState, "query" | "filter">>): void {
  board.change({ ...change, result: null });
  board.change({ result: board.results[0] ?? null });
}

/** Shows the current result where it lies out of sight or below the bars. */
export function revealResult(board: Board): void {
  const part = findResultPart(board);
  if (part) board.viewport.reveal(part, RESULTS_BOTTOM);
}

/** Which of the places in the current result the window shows. */
function findSeenPlaces(board: Board, places: readonly Point[]): readonly boolean[] {
  const { viewport, currentResult } = board;
  const { width, height } = viewport.size;
  const card = cardOf(board, currentResult!);
  return places.map((place) => {
    const { x, y } = viewport.toWindow({ x: card.left + place.x, y: card.top + place.y });
    return x > 0 && x < width && y > RESULTS_BOTTOM && y < height - ZOOM_CORNER.height;
  });
}

/**
 * Goes to the next or the previous result, and from the last one to the first; 0 goes to the current one. A long pin first shows
 * the places that it has beyond those in sight.
 */
export function stepSearchResult(board: Board, delta: 1 | 0 | -1): void {
  if (!board.currentResult) return;
  const places = findPlaces(board);
  const seen = findSeenPlaces(board, places);
  const nearest = delta > 0 ? seen.lastIndexOf(true) : seen.indexOf(true);
  let place = delta !== 0 && nearest >= 0 ? places[nearest + delta] : undefined;
  if (!place) {
    const { results } = board;
    const result = results[(board.resultIndex + delta + results.length) % results.length]!;
    if (result.id !== board.getState().result?.id) board.change({ result });
    place = findPlaces(board).at(delta < 0 ? -1 : 0);
  }
  const part = findResultPart(board, place);
  if (part) board.viewport.glideTo(middleOf(part));
}

/** For who presses Enter in the search field: the current result first, and what follows it when that is in sight. */
export function followSearch(board: Board, delta: 1 | -1): void {
  if (!board.currentResult) return;
  const isInSight = findSeenPlaces(board, findPlaces(board)).includes(true);
  stepSearchResult(board, isInSight ? delta : 0);
}

/**
 * Goes to where the pins are when none that one asks for is in sight: those of the colour that joins the filter, else all that the
 * filter lets through. Where all would be too small, it goes to the newest.
 */
export function toggleColourFilter(board: Board, color: NoteColor): void {
  const { filter } = board.getState();
  const isAdded = !filter.includes(color);
  changeSearch(board, { filter: isAdded ? [...filter, color] : filter.filter((other) => other !== color) });
  const wanted = isAdded ? filterPins(board.visiblePins, [color]) : board.visiblePins;
  const [newest] = wanted;
  if (!newest || wanted.some((pin) => board.viewport.shows(cardOf(board, pin)))) return;
  fitAllPins(board);
  if (board.viewport.view.zoom < SMALLEST_READABLE_ZOOM) lookAtCard(board, cardOf(board, newest));
}
