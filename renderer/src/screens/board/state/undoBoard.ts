import {
  type AutoDeletedNote,
  createId,
  hasSameContent,
  MAX_SYNC_PINS,
  NOTE_TEXT_METRICS,
  type NuvrelNote,
  newNoteIds,
  textEditSpan,
} from "@vantorel/protocol";
import { findPushedOut } from "../../content/findPushedOut.js";
import { repeatChange } from "../../undo/noteHistory.js";
import type { PinPosition, Size } from "../geometry/board.js";
import { isPinSlotFree } from "../geometry/freeSlot.js";
import { SMALLEST_READABLE_ZOOM } from "../geometry/zoom.js";
import { BARS_BOTTOM } from "../viewport/bars.js";
import type { Board } from "./Board.js";
import { keepPresent } from "./boardState.js";
import { fileEmptied, takeBackEmptied } from "./emptiedPins.js";
import { cardOf, lookAtCard, lookAtPins } from "./extent.js";
import { explainRefusal, filePins, findPlace, removePins } from "./pinActions.js";
import { applyLayout, type BoardStep, type PinChange, renameInStep, renamePins } from "./undoSteps.js";

/** Takes back the newest action. A key that is held down ends at what is out of sight. */
export const undoBoardChange = (board: Board, isHeld = false): void =>
  moveStep(board, "done", "undone", 0, isHeld);

/** Repeats what was taken back last. */
export const redoBoardChange = (board: Board, isHeld = false): void =>
  moveStep(board, "undone", "done", 1, isHeld);

type Stack = "done" | "undone";

/**
 * Nothing changes that nobody sees: where the step's pins are out of sight, this shows them, and the next call changes them. A step
 * that the session refuses stays where it is, for when there is room: it may be all that is left of a pin.
 */
function moveStep(board: Board, from: Stack, to: Stack, side: 0 | 1, isHeld: boolean): void {
  board.catchUp();
  keepWrittenPins(board);
  const step = findStep(board, from, side);
  if (!step) return;
  const added = step.pins.filter((change) => comesBack(board, change, side)).length;
  if (added > 0 && board.document.pins.length + added > MAX_SYNC_PINS) {
    explainRefusal(board, added);
    return;
  }
  const pins = findPins(board, step);
  const seen = listSeen(board, step);
  if (added === 0 && pins.length > 0 && seen.length === 0) {
    if (!isHeld) showStep(board, step);
    return;
  }
  const { applied, filed, isDone } = applyStep(board, step, side);
  if (isDone && side === 0) fileEmptied(board, pins, filed);
  if (isDone && side === 1) takeBackEmptied(board, findPins(board, applied));
  const { history } = board;
  const others = history[from].slice(0, -1);
  board.history = isDone
    ? { ...history, [from]: others, [to]: [...history[to], applied] }
    : { ...history, [from]: [...others, applied] };
  if (isDone) makeWay(board, applied);
  const isLost = listSeen(board, applied).length <= seen.length / 2;
  if (isDone && isLost) showStep(board, applied);
}

const findPins = (board: Board, { pins }: BoardStep): NuvrelNote[] =>
  pins.flatMap(({ id }) => board.findPin(id) ?? []);

/** The step's pins that one sees beside the bars, and can read where something is written in them. */
function listSeen(board: Board, step: BoardStep): NuvrelNote[] {
  const { viewport } = board;
  const isWritten = step.pins.some(({ note }) => note?.[0] && note[1]);
  if (isWritten && viewport.view.zoom < SMALLEST_READABLE_ZOOM) return [];
  const visible = new Set(board.visiblePins);
  return findPins(board, step).filter(
    (pin) => visible.has(pin) && viewport.shows(findPart(board, pin, step), -BARS_BOTTOM),
  );
}

/** The pin's card; of one that is longer than the window, the line in which the step changes something. */
function findPart(board: Board, pin: NuvrelNote, { pins }: BoardStep): PinPosition & Size {
  const card = cardOf(board, pin);
  const { size, view } = board.viewport;
  const length = card.height * Math.max(view.zoom, SMALLEST_READABLE_ZOOM);
  const [before, after] = pins.find(({ id }) => id === pin.id)?.note ?? [];
  if (!before || !after || before.text === after.text || length < size.height) return card;
  const { prefix } = textEditSpan(before.text, after.text);
  const line = before.text.slice(0, prefix).split("\n").length - 1;
  return { ...card, top: card.top + board.findLine(pin.id, line).y, height: NOTE_TEXT_METRICS.lineHeight };
}

/** Pins that came since the step lie where there was room then: they make way for those that return there. */
function makeWay(board: Board, step: BoardStep): void {
  const known = new Set(step.order.flat());
  const moved = step.pins.filter(({ place: [from, to] }) => from.position !== to.position);
  const cards = findPins(board, { ...step, pins: moved }).map((pin) => cardOf(board, pin));
  for (const pin of board.document.pins.filter(({ id }) => !known.has(id))) {
    const card = cardOf(board, pin);
    if (!isPinSlotFree(card, card, cards))
      board.change({ positions: new Map(board.positions).set(pin.id, findPlace(board, pin)) });
  }
}

function showStep(board: Board, step: BoardStep): void {
  const pins = findPins(board, step);
  const visible = new Set(board.visiblePins);
  if (!pins.every((pin) => visible.has(pin))) board.change({ filter: [] });
  const [only, ...others] = pins;
  if (only && others.length === 0) lookAtCard(board, findPart(board, only, step));
  else lookAtPins(board, pins);
}

/** The newest step that still has a pin to change; those whose pins others have deleted are forgotten. */
function findStep(board: Board, stack: Stack, side: 0 | 1): BoardStep | undefined {
  const steps = board.history[stack];
  const hasPin = ({ pins }: BoardStep) =>
    pins.length === 0 || pins.some((change) => board.findPin(change.id) || comesBack(board, change, side));
  const newest = steps.findLastIndex(hasPin);
  board.history = { ...board.history, [stack]: steps.slice(0, newest + 1) };
  return steps[newest];
}

/**
 * Pins that were deleted here and stay under the next id, as others were writing in them: they are where they were, and to take back
 * their deletion brings no second one.
 */
export function keepWrittenPins(board: Board): void {
  const arrived = board.document.pins.filter(({ id }) => !board.knownPinIds.has(id)).map(({ id }) => id);
  if (arrived.length === 0) return;
  const names = new Map<string, string>();
  const positions = new Map(board.getState().positions);
  const deletions = board.history.done.filter(({ isDeletion }) => isDeletion);
  for (const { id, place, note } of deletions.flatMap(({ pins }) => pins)) {
    if (note?.[1] !== null || board.findPin(id)) continue;
    const next = newNoteIds(id).next().value;
    if (!arrived.includes(next)) continue;
    names.set(id, next);
    const [{ position }] = place;
    if (position && !positions.has(next)) positions.set(next, position);
  }
  if (names.size === 0) return;
  board.history = renamePins(board.history, names);
  board.change({ positions });
}

/** Whether the step brings the pin back: others may have done so already. */
const comesBack = (board: Board, { id, note }: PinChange, side: 0 | 1): boolean =>
  note !== undefined && note[side] !== null && note[1 - side] === null && !board.findPin(id);

/**
 * Leads the board to before (0) or after (1) the step, and returns the step as it is from then on, with what the history got.
 * Everything that the step didn't do stays.
 */
function applyStep(board: Board, step: BoardStep, side: 0 | 1) {
  const archived = archivePins(board, step, side);
  if (!archived) return { applied: step, filed: [], isDone: false };
  const { removed, filed } = archived;
  const { returned, names } = bringBackPins(board, removed, side);
  if (step.pushedOut?.length) board.host.returnToHistory(step.pushedOut);
  board.history = renamePins(board.history, names);
  const renamed = renameInStep(removed, names);

  const gone = new Set<string>();
  const changed = new Map<string, readonly [from: NuvrelNote, to: NuvrelNote]>();
  for (const { id, note } of renamed.pins) {
    if (!note) continue;
    const [from, to] = [note[1 - side]!, note[side]];
    if (!to) gone.add(id);
    else if (from) changed.set(id, [from, to]);
  }
  const now = Date.now();
  const isDone = board.setDocument((document) => {
    const present = new Set(document.pins.map(({ id }) => id));
    const missing = returned.filter(({ id }) => !present.has(id));
    const replace = (note: NuvrelNote): NuvrelNote => {
      const change = changed.get(note.id);
      if (!change) return note;
      const joined = repeatChange(...change, note);
      return hasSameContent(joined, note) ? note : { ...joined, updatedAt: now };
    };
    const replaced = document.pins.map(replace);
    const isSame = replaced.every((pin, index) => pin === document.pins[index] && !gone.has(pin.id));
    // Cards that only move are nobody else's business.
    if (isSame && missing.length === 0) return document;
    const pins = [...missing, ...replaced];
    return removePins({ ...document, active: replace(document.active), pins }, gone, now);
  });
  if (!isDone) explainRefusal(board, returned.length);

  const state = board.getState();
  const layout = applyLayout({ ...state, positions: board.positions, order: board.order }, renamed, side);
  board.change({
    ...layout,
    ...keepPresent(state, (id) => board.findPin(id) !== undefined),
    editing: null,
    initialPlace: null,
  });
  return { applied: renamed, filed, isDone };
}

/** Pins that go are kept in the history, unless they are just as the undone action made them. Null: it can't take them, so they stay. */
function archivePins(
  board: Board,
  step: BoardStep,
  side: 0 | 1,
): { removed: BoardStep; filed: readonly AutoDeletedNote[] } | null {
  const history = board.host.autoDeletedNotes;
  const removed = step.pins.flatMap(({ id, note }) => {
    const made = note?.[1 - side];
    const pin = note?.[side] === null ? board.findPin(id) : undefined;
    return pin && made && (step.isDeletion || !hasSameContent(pin, made)) ? pin : [];
  });
  if (removed.length === 0) return { removed: { ...step, pushedOut: [] }, filed: [] };
  const entries = filePins(board, removed);
  if (!entries) return null;
  const pins = step.pins.map((change) => {
    const pin = removed.find(({ id }) => id === change.id);
    if (!pin) return change;
    const { historyId: _, ...rest } = change;
    const entry = entries.find(({ note }) => note.id === pin.id);
    const note = side === 0 ? ([null, pin] as const) : ([pin, null] as const);
    return { ...rest, note, ...(entry && { historyId: entry.id }) };
  });
  return { removed: { ...step, pins, pushedOut: findPushedOut(history, entries) }, filed: entries };
}

/**
 * Deleted pins come back as old as they were, under new ids: their own count as deleted everywhere. From the history where it
 * still has them, else as copies, which the document has yet to get.
 */
function bringBackPins(board: Board, step: BoardStep, side: 0 | 1) {
  const names = new Map<string, string>();
  const returned: NuvrelNote[] = [];
  for (const change of step.pins) {
    if (!comesBack(board, change, side)) continue;
    const { id } = change;
    const pin = change.note![side]!;
    // Who wrote on in the pin until he heard of its deletion has put another entry in place of the first.
    const historyId = board.host.autoDeletedNotes.find(({ note }) => note.id === id)?.id ?? change.historyId;
    const restored =
      historyId === undefined ? null : board.host.restoreAutoDeletedNote(historyId, pin.updatedAt);
    if (restored) board.showPin(restored);
    else returned.push({ ...pin, id: createId("note") });
    names.set(id, (restored ?? returned.at(-1)!).id);
  }
  return { returned, names };
}
