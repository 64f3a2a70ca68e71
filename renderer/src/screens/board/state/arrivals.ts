import type { NuvrelNote } from "@vantorel/protocol";
import { arrangePinsToFit, layoutPinsInRows } from "../geometry/arrange.js";
import { PIN_BOARD_CENTRE, PIN_BOARD_SIZE } from "../geometry/board.js";
import { resolvePinCardSize } from "../geometry/cardSize.js";
import { createSlotFinder, findNewestPin, findNewestPinAnchor } from "../geometry/freeSlot.js";
import type { Board } from "./Board.js";
import type { BoardView } from "./boardRecords.js";
import { keepPresent } from "./boardState.js";
import { cardOf, findExtent, lookAtCard, returnToLeftView } from "./extent.js";
import { filePins } from "./pinActions.js";
import { keepWrittenPins } from "./undoBoard.js";

/**
 * Gives pins that came from elsewhere a place near the newest of the others, and shows the newest of them. Whoever looks
 * at others, has selected something, or searches, is at work there: what they see stays where it is, or a press would hit
 * another pin, and what the keys mean is always their own choice. A board that opens begins with what came meanwhile.
 */
export function placeArrivedPins(board: Board): void {
  const { host, document } = board;
  keepWrittenPins(board);
  if (!host.isSynchronized && host.primaryJournalArrivalRevision === 0) return;
  const { positions, isManual } = board.getState();
  const known = board.knownPinIds;
  board.knownPinIds = new Set(document.pins.map(({ id }) => id));
  const isFirst = !board.hasSeenFirstSync;
  board.hasSeenFirstSync = true;
  if (isFirst && !isManual) return;
  const arrived = document.pins.filter(({ id }) => !known.has(id));
  if (arrived.length === 0) return;
  const isNew = ({ id }: NuvrelNote) => !known.has(id) && !positions.has(id);
  givePlaces(board, arrived.filter(isNew));

  const pins = board.visiblePins;
  const seesPins = pins.some((pin) => !isNew(pin) && board.viewport.shows(cardOf(board, pin)));
  // Others may bring pins back that have a place here: they lie where they were, which may be out of sight.
  const shown = pins.filter((pin) => (seesPins ? isNew(pin) : !known.has(pin.id)));
  if (shown.length > 0 && !isAtWork(board, seesPins && !isFirst))
    lookAtArrived(board, shown, board.viewport.view);
}

function isAtWork(board: Board, seesPins: boolean): boolean {
  const { selection, panel } = board.getState();
  return selection.length > 0 || panel === "search" || (seesPins && board.isInUse());
}

function lookAtArrived(board: Board, arrived: readonly NuvrelNote[], view: BoardView): void {
  lookAtCard(board, cardOf(board, findNewestPin(arrived)!));
  board.leftView = { view, since: board.viewport.view, arrived };
}

/**
 * Whoever was led to a pin that is gone again sees the others that came with it, else what they saw before: the live note of a
 * computer that joins is a pin for a moment.
 */
function leaveGonePins(board: Board): void {
  const { leftView, viewport } = board;
  if (leftView?.since !== viewport.view) return;
  const left = leftView.arrived.flatMap(({ id }) => board.findPin(board.idOf(id)) ?? []);
  if (left.length === leftView.arrived.length) return;
  const seesPins = board.visiblePins.some((pin) => viewport.shows(cardOf(board, pin)));
  if (isAtWork(board, seesPins)) board.leftView = null;
  else if (left.length > 0) lookAtArrived(board, left, leftView.view);
  else returnToLeftView(board);
}

/** The pins lie near the newest of the others, on top of all. */
function givePlaces(board: Board, arrived: readonly NuvrelNote[]): void {
  if (arrived.length === 0) return;
  const { document, order } = board;
  const { positions, isManual } = board.getState();
  board.measureLongPins(isManual ? arrived : document.pins);
  const { sizes } = board.getState();
  const ids = new Set(arrived.map(({ id }) => id));
  const others = document.pins.filter(({ id }) => !ids.has(id));
  const rows = layoutPinsInRows(others, sizes, PIN_BOARD_SIZE, PIN_BOARD_SIZE);
  const placed = new Map([...rows, ...positions]);
  const anchor =
    others.length > 0
      ? findNewestPinAnchor(others, placed, sizes)
      : { x: PIN_BOARD_CENTRE, y: PIN_BOARD_CENTRE };
  const findSlot = createSlotFinder(anchor, others, placed, sizes);
  for (const pin of arrived.toReversed()) placed.set(pin.id, findSlot(resolvePinCardSize(pin, sizes)));
  board.change({
    positions: placed,
    order: [...order.filter((id) => !ids.has(id)), ...ids],
    isManual: true,
  });
}

/**
 * Pins that nobody has arranged yet stay from now on where the automatic rows have put them. Where these reach beyond the board,
 * as a long pin pushes them there, nobody would find them: then they are arranged. One begins with the newest: in the middle of the
 * board, there may be nothing.
 */
export function keepFirstLayout(board: Board): void {
  const [newest] = board.newestFirst;
  if (board.getState().isManual || !newest) return;
  board.measureLongPins(board.document.pins);
  const { width, height } = board.viewport.size;
  const positions =
    findExtent(board)!.bottom <= PIN_BOARD_SIZE
      ? board.positions
      : arrangePinsToFit(board.newestFirst, board.getState().sizes, width, height).positions;
  board.change({ positions, order: board.order, isManual: true });
  board.viewport.reveal(cardOf(board, newest));
}

/**
 * Pins that were deleted elsewhere are no longer selected. Whoever deleted the open one filed it as they knew it, so what was
 * written here is filed as well. What the history can't keep isn't deleted.
 */
export function leaveDeletedPins(board: Board): void {
  leaveGonePins(board);
  if (board.deletedPin) board.catchUp(); // the screen may be behind what was just written
  const { written, deletedPin } = board;
  if (written && deletedPin && (filePins(board, [written]) || board.bringBackDeletedPin()))
    board.written = null;
  const { selection, editing } = board.getState();
  if (selection.length === 0 && editing === null) return;
  const isPresent = (id: string) => board.findPin(id) !== undefined;
  if (selection.every(isPresent) && (editing === null || isPresent(editing))) return;
  board.change(keepPresent(board.getState(), isPresent));
}
