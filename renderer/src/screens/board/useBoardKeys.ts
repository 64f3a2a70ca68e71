import { useEffect, useEffectEvent } from "react";
import { isWrittenIn } from "../../controls/isWrittenIn.js";
import { letterOf } from "../../controls/letterOf.js";
import { copyPinText } from "../content/copyNote.js";
import { focusCard, focusedCard, focusResult, pinAround } from "./cards/Cards.js";
import { movePins } from "./cards/dragging.js";
import type { Board } from "./state/Board.js";
import { isAsking, NOTHING_SELECTED } from "./state/boardState.js";
import { duplicatePins, openPin, pushUndoSnapshot, requestDeletion } from "./state/pinActions.js";
import { redoBoardChange, undoBoardChange } from "./state/undoBoard.js";

/** Board units by which an arrow key moves selected pins: from dot to dot. Pixels by which it moves the board without any. */
const MOVE_STEP = 24;
const SCROLL_STEP = 80;

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

function moveByKey(board: Board, [x, y]: readonly [number, number]): void {
  const { selection } = board.getState();
  if (selection.length === 0) {
    board.viewport.scrollBy(x * SCROLL_STEP, y * SCROLL_STEP);
    return;
  }
  const before = board.layout;
  const positions = movePins(board, selection, before.positions, x * MOVE_STEP, y * MOVE_STEP);
  board.change({ positions: new Map([...before.positions, ...positions]), isManual: true });
  pushUndoSnapshot(board, before, selection);
}

/**
 * The browser under the window has a use of its own for this key. The window keeps it from that before the page hears of
 * it, so that it looks as if somebody had taken it.
 */
const isDuplicating = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.metaKey) && letterOf(event) === "d";

/** The pins that keys mean: what is selected, else the card that the keyboard is at. Both have a ring. */
function listMeantPins(board: Board, target: EventTarget | null): readonly string[] {
  const { selection } = board.getState();
  const focused = selection.length === 0 && target ? focusedCard(target) : null;
  return focused === null ? selection : [focused];
}

function findAction(board: Board, event: KeyboardEvent): (() => void) | null {
  const { selection, editing } = board.getState();
  const meant = listMeantPins(board, event.target);
  const key = letterOf(event);
  if (event.ctrlKey || event.metaKey) {
    if (event.altKey) return null;
    if (key === "a") {
      const ids = board.visiblePins.map(({ id }) => id);
      return () => board.change({ ...NOTHING_SELECTED, selection: ids, anchor: ids.at(-1) ?? null });
    }
    const pin = meant.length === 1 ? board.findPin(meant[0]!) : undefined;
    if (key === "c" && pin) return () => void copyPinText(pin);
    if (key === "d" && meant.length > 0) return () => duplicatePins(board, meant);
    if (key === "z") return () => (event.shiftKey ? redoBoardChange : undoBoardChange)(board, event.repeat);
    return key === "y" ? () => redoBoardChange(board, event.repeat) : null;
  }
  // Whoever is at work in a pin means what is in it, wherever the focus has got to: Backspace would delete it all.
  if (event.altKey || editing !== null) return null;
  const arrow = ARROWS[event.key];
  if (arrow) return () => moveByKey(board, arrow);
  if (meant.length === 0) return null;
  if (key === "delete" || key === "backspace") return () => requestDeletion(board, meant);
  const isOnButton = event.target instanceof HTMLButtonElement;
  const [only] = selection;
  return key === "enter" && selection.length === 1 && !isOnButton ? () => openPin(board, only!) : null;
}

/** The focus goes from an open pin to its card before the editor closes, and from the search to what was found. */
function leaveFields(board: Board, target: EventTarget | null): void {
  const pin = target && pinAround(target);
  if (pin === null) focusResult(board);
  else if (isWrittenIn(target)) focusCard(pin);
}

/** The keys of the whole window. Fields and the open pin take theirs first. */
export function useBoardKeys(board: Board): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if ((event.defaultPrevented && !isDuplicating(event)) || event.isComposing) return;
    const state = board.getState();
    const close = () => {
      // Who has read a message goes on where he was.
      if (state.error !== null) return board.change({ error: null });
      // Who keeps the selected pins after all still has them selected.
      if (state.panel === "delete") return board.change({ panel: null });
      leaveFields(board, event.target);
      board.change({ ...NOTHING_SELECTED, hovered: null, panel: null, shownEntry: null });
    };
    const action =
      event.key === "Escape"
        ? close
        : isWrittenIn(event.target) || isAsking(state)
          ? null
          : findAction(board, event);
    if (!action) return;
    event.preventDefault();
    action();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
