/*
 * Runs the board's actions against a TestRoom in memory and compares the texts, places, stacking
 * order, history and view that come out. An action reaches the room through its host, which
 * replaces the document or the history there. Tests then call follow where the board has to take
 * over what the room holds, and receive where others change the pins. Between an action and follow
 * the board still knows the former state, and several tests act just then. The board, its viewport
 * and its undo steps are shared by the steps of one test, so the order of calls inside a test
 * matters, while each test opens a board of its own.
 */
import {
  createManualDeleteHistoryEntry,
  MAX_SYNC_PINS,
  type NuvrelNote,
  newNoteIds,
} from "@vantorel/protocol";
import { expect, test } from "vitest";
import { movePins } from "../../../src/screens/board/cards/dragging.js";
import { PIN_BOARD_SIZE } from "../../../src/screens/board/geometry/board.js";
import { keepFirstLayout } from "../../../src/screens/board/state/arrivals.js";
import type { Board } from "../../../src/screens/board/state/Board.js";
import {
  NOTHING_SELECTED,
  openPinInPlace,
  selectOnlyPin,
} from "../../../src/screens/board/state/boardState.js";
import { cardOf, reachAllPins } from "../../../src/screens/board/state/extent.js";
import {
  changeClosedPin,
  clearPinBoard,
  createNewPin,
  deletePins,
  duplicatePins,
  leaveNewPin,
  movePinInZOrder,
  openPin,
  pushUndoSnapshot,
  restoreHistoryPinToBoard,
  writeInPin,
} from "../../../src/screens/board/state/pinActions.js";
import { redoBoardChange, undoBoardChange } from "../../../src/screens/board/state/undoBoard.js";
import { readNoteHistory } from "../../../src/screens/board/state/undoSteps.js";
import {
  arrangeNewestFirst,
  changeSearch,
  fitAllPins,
  followSearch,
  revealResult,
  stepSearchResult,
  toggleColourFilter,
} from "../../../src/screens/board/state/viewActions.js";
import { BARS_BOTTOM, RESULTS_BOTTOM, ZOOM_CORNER } from "../../../src/screens/board/viewport/bars.js";
import { NoteEditing } from "../../../src/screens/note/NoteEditing.js";
import type { Continuation } from "../../../src/screens/undo/noteHistory.js";
import { createPin } from "./createPin.js";
import { openTestBoard } from "./openTestBoard.js";

/**
 * The id comes from the text, so open("milk") gives a pin with the id "id of milk". Texts in one
 * call have to differ, or two pins would share an id. An empty text gives "id of ", with the space
 * at its end.
 */
const open = (...texts: string[]) => {
  const opened = openTestBoard(texts.map((text) => createPin(`id of ${text}`, text)));
  // Tests that call openTestBoard themselves don't get this step; those that need it make the call
  // on their own.
  keepFirstLayout(opened.board);
  return opened;
};

/**
 * The layout is read before the change, because it is what the undo step goes back to. The change
 * of positions and the undo step are two separate calls, and a test that calls only board.change
 * moves pins without a step.
 */
function move(board: Board, id: string, x: number): void {
  const before = board.layout;
  board.change({ positions: movePins(board, [id], before.positions, x, 0) });
  pushUndoSnapshot(board, before, [id]);
}

/**
 * The pin as it was found goes along as the base of the change, so that writeInPin can tell what
 * was written here from what others wrote. The time is one later than the pin's own. The result
 * carries the id that the pin has in the room, which may differ from the one asked for.
 */
function write(board: Board, id: string, change: (text: string) => string): NuvrelNote | null {
  const pin = board.findPin(id)!;
  return writeInPin(board, { ...pin, text: change(pin.text), updatedAt: pin.updatedAt + 1 }, pin);
}

/**
 * Each call stands for opening the pin anew: the editor starts with the steps that the board's
 * history has for this pin, so its undo and redo reach back to what was done before it existed.
 * What it writes goes through writeInPin, and so into the same history.
 */
function openEditor(board: Board, id: string): NoteEditing {
  const host = {
    write: (...change: [NuvrelNote, NuvrelNote, Continuation?]) => writeInPin(board, ...change),
    deletedNotes: board.host,
    showTextLimit() {},
    dropRefused() {},
  };
  return new NoteEditing(board.findPin(id)!, () => host, undefined, readNoteHistory(board.history, id));
}

test("only the copy offers its actions, not also the pin under it where the pointer was", () => {
  const { board } = open("a");
  // The pointer is put on the pin first, so that the null expected below is the work of
  // duplicatePins and not just the state at the start.
  board.change({ hovered: "id of a" });
  duplicatePins(board, ["id of a"]);
  expect(board.getState()).toMatchObject({ hovered: null, anchor: board.getState().selection[0] });
});

test("an opened pin stays where it lies, and comes nearer only where nobody could read what he writes", () => {
  const { board } = open("a");
  const { viewport } = board;
  const before = viewport.view;
  openPin(board, "id of a");
  // Compares the object itself, so a new view with equal numbers would fail too.
  expect(viewport.view).toBe(before);
  viewport.zoomToTarget({ centerX: 0, centerY: 0, zoom: 0.2 });
  openPin(board, "id of a");
  expect(viewport.view.zoom).toBeGreaterThan(0.5);
});

// With two results, the first call only goes to result 0, which is out of sight. The second goes
// on to 1, and the third starts again at 0.
test("Enter in the search goes to a result that is out of sight, and from one that is seen to the next", () => {
  const { board } = open("milk 1", "milk 2");
  board.change({ panel: "search", query: "milk" });
  board.viewport.scrollTo(7000, 7000);
  const find = () => {
    followSearch(board, 1);
    return board.resultIndex;
  };
  expect([find(), find(), find()]).toEqual([0, 1, 0]);
});

test("who writes in what he has found, or deletes it, goes on with the next result", () => {
  // The times fall from 5000 to 4996, so that "a" is the newest. Writing gives a pin 6000 or more
  // and puts it before the others, which must not make the search lose its place.
  const { board } = openTestBoard(
    ["a", "b", "c", "d", "e"].map((id, index) => createPin(id, "mlik", { updatedAt: 5000 - index })),
  );
  board.change({ panel: "search" });
  changeSearch(board, { query: "mlik" });
  const seen: string[] = [];
  const look = () => seen.push(board.currentResult!.id);
  const change = (id: string, text: string, updatedAt: number) => {
    const pin = board.findPin(id)!;
    writeInPin(board, { ...pin, text, updatedAt }, pin);
  };
  for (const [index, id] of ["a", "b", "c"].entries()) {
    change(id, "mlik, tea", 6000 + index);
    // A step of 0 stays with the result that was just written in, and a step of 1 goes on. "mlik,
    // tea" still holds the word that is searched for, so a, b and c remain results.
    stepSearchResult(board, 0);
    look();
    stepSearchResult(board, 1);
  }
  deletePins(board, ["d"]);
  look();
  // "milk" no longer matches, so "e" drops out while it is the current result. The search goes to
  // "c", which with 6002 has the latest time of those that are left.
  change("e", "milk", 7000);
  look();
  expect(seen).toEqual(["a", "b", "c", "e", "c"]);
});

test("a filter that would leave an empty window goes to its pins", () => {
  const { board } = open("milk", "bread");
  board.viewport.zoomToTarget({ centerX: 1000, centerY: 1000, zoom: 1 });
  // No pin is green, so there is nothing to go to and the view stays. Once yellow joins, both pins
  // pass the filter and have to be in sight.
  toggleColourFilter(board, "green");
  expect(board.viewport.view.worldX).toBe(1000);
  toggleColourFilter(board, "yellow");
  expect(board.visiblePins.map((pin) => board.viewport.shows(cardOf(board, pin)))).toEqual([true, true]);
});

test("a colour that joins the filter shows its pins, also where those of another one are in sight", () => {
  const { board, room, follow } = open("milk", "bread");
  const [milk, bread] = room.document.pins as [NuvrelNote, NuvrelNote];
  // Assigning the document calls nothing in the room, unlike a change through its host, so follow
  // is needed before the board knows the new colour.
  room.document = { ...room.document, pins: [milk, { ...bread, color: "green" }] };
  follow();
  // At 7000 the green pin is far from the view around 1000, so one view can't happen to show both.
  // After the first toggle the yellow one is in sight, and that must not keep the board from going
  // to the green one.
  const positions = new Map(board.positions).set(bread.id, { left: 7000, top: 7000 });
  board.change({ positions, isManual: true });
  board.viewport.zoomToTarget({ centerX: 1000, centerY: 1000, zoom: 1 });
  const isShown = (pin: NuvrelNote) => board.viewport.shows(cardOf(board, pin));
  toggleColourFilter(board, "yellow");
  expect([isShown(milk), isShown(bread)]).toEqual([true, false]);
  toggleColourFilter(board, "green");
  expect(isShown(bread)).toBe(true);
});

test("a board that is opened for the first time shows the newest pin, and long ones push none beyond the board", () => {
  // Both lengths are laid out together with 17 short pins. The highest top of them has to stay
  // under PIN_BOARD_SIZE, so a card of 3000 lines must not push the rest down by its own height.
  for (const lines of [80, 3000]) {
    const { board } = open(
      "line\n".repeat(lines),
      ...Array.from({ length: 17 }, (_, index) => `pin ${index}`),
    );
    const { left, top } = cardOf(board, board.newestFirst[0]!);
    // Asks for the corner alone, one unit wide and high, so that a view of some middle part of a
    // long card doesn't pass.
    expect(board.viewport.shows({ left, top, width: 1, height: 1 })).toBe(true);
    expect(Math.max(...board.newestFirst.map((pin) => cardOf(board, pin).top))).toBeLessThan(PIN_BOARD_SIZE);
  }
});

test("a result that lies below the bars, or far away, comes out from there", () => {
  const { board } = open("milk", "bread");
  board.change({ panel: "search", query: "milk" });
  const { left, top } = board.positions.get("id of milk")!;
  // 300 is a start near the card and 3000 one far from it. In both cases the card's top has to end
  // at RESULTS_BOTTOM or lower in the window.
  for (const distance of [300, 3000]) {
    board.viewport.scrollTo(left, top + distance);
    revealResult(board);
    expect(board.viewport.toWindow({ x: left, y: top }).y).toBeGreaterThanOrEqual(RESULTS_BOTTOM);
  }
});

test("a card that is looked for lies beside the zoom controls, not under them", () => {
  const { viewport } = open().board;
  const [width, height] = [300, 200];
  // The card starts with its corner at three places along the height 900. It is clear of the
  // controls if its right edge ends before their width or its bottom edge above their height; one
  // of the two is enough. Its size is added to window coordinates as it is, as at a zoom of 1.
  for (const x of [1300, 910, 500]) {
    const corner = viewport.toBoard({ x, y: 900 });
    viewport.reveal({ left: corner.x, top: corner.y, width, height });
    const shown = viewport.toWindow(corner);
    const isBeside =
      shown.x + width <= viewport.size.width - ZOOM_CORNER.width ||
      shown.y + height <= viewport.size.height - ZOOM_CORNER.height;
    expect(isBeside, `from ${x}`).toBe(true);
  }
});

test("what comes late for a closed pin is in that pin, or in the history where the pin was deleted", () => {
  const { board, room, follow, textsOf } = open("a", "b");
  const add = (pin: NuvrelNote) => ({ ...pin, text: `${pin.text} late` });
  // With b open, a is a closed pin for the calls that follow.
  openPin(board, "id of b");
  changeClosedPin(board, "id of a", add);
  expect(textsOf()).toEqual(["a late", "b"]);
  deletePins(board, ["id of a"]);
  follow();
  // The pin is gone, so the same change has to find the note in the history. The entry holds "a
  // late" from the first call and becomes "a late late".
  changeClosedPin(board, "id of a", add);
  expect(room.history.map(({ note }) => note.text)).toEqual(["a late late"]);
});

test("what is written before the board hears of the pin's other id is in the pin, and can be taken back", () => {
  const { board, room, follow, textsOf } = open("a");
  openPin(board, "id of a");
  // No follow comes after the rename, so the board still looks for "id of a" while the room has
  // "new id". writeInPin has to go by the room's renames, which setDocument hands to the change.
  room.rename("id of a", "new id");
  expect(write(board, "id of a", (text) => `${text}!`)).toMatchObject({ id: "new id", text: "a!" });
  follow();
  expect(textsOf()).toEqual(["a!"]);
  // The pin that is being edited has to move over to the new id as well, or the open pin would be
  // lost when the board follows.
  expect(board.getState().editing).toBe("new id");
  undoBoardChange(board);
  expect(textsOf()).toEqual(["a"]);
});

test("what is deleted, copied or taken back before the board hears of the pin's other id is so", () => {
  const { board, room, follow, textsOf } = open("a", "b");
  write(board, "id of a", (text) => `${text}!`);
  follow();
  room.rename("id of a", "new id");
  // The undo step was recorded under the former id, and the board hasn't followed yet, so the id
  // has to be translated when the step is taken back.
  undoBoardChange(board);
  expect(textsOf()).toEqual(["a", "b"]);
  room.rename("id of b", "other id");
  duplicatePins(board, ["id of b"]);
  deletePins(board, ["id of b"]);
  follow();
  // Of b and its copy one is deleted, so a single "b" is left. Had either call missed the renamed
  // pin, there would be two or none.
  expect(textsOf()).toEqual(["a", "b"]);
  undoBoardChange(board);
  expect(textsOf()).toEqual(["a", "b", "b"]);
});

test("whatever was done comes back step by step, and is done again", () => {
  const { board, room, follow, textsOf, placeOf } = open("a", "b", "c");
  // The stacking order is compared by text and not by id, because a deleted pin may come back
  // under another id.
  const look = () => [textsOf(), textsOf().map(placeOf), board.order.map((id) => board.findPin(id)?.text)];
  // Each action starts from what the ones before it left. For example, the copy is made of a pin
  // that was moved, and the deletion takes one that was written in and one that was sent to the
  // back.
  const actions: (() => void)[] = [
    () => move(board, "id of a", 100),
    () => duplicatePins(board, ["id of a"], 5000),
    () => write(board, "id of b", (text) => `${text}!`),
    () => movePinInZOrder(board, "id of c", "back"),
    () => deletePins(board, ["id of b", "id of c"]),
    () => arrangeNewestFirst(board),
    () => createNewPin(board, 9000),
  ];
  // Seven actions give eight states, the first being the one before anything was done.
  const states = [look()];
  for (const action of actions) {
    action();
    follow();
    states.push(look());
  }
  // The way back skips the last state, the current one, and the way forward skips the first. The
  // second round shows that steps which were redone can be undone again.
  for (let round = 0; round < 2; round++) {
    for (const state of states.toReversed().slice(1)) {
      undoBoardChange(board);
      follow();
      expect(look()).toEqual(state);
    }
    for (const state of states.slice(1)) {
      redoBoardChange(board);
      follow();
      expect(look()).toEqual(state);
    }
  }
  // Pins that went and came back several times must not share an id with another one.
  expect(new Set(room.document.pins.map(({ id }) => id)).size).toBe(room.document.pins.length);
});

test("an undo or redo changes nothing out of sight: it first shows the pins, also past the filter", () => {
  const { board, textsOf } = open("a", "b");
  const isSeen = () => board.viewport.shows(cardOf(board, board.findPin("id of a")!));
  write(board, "id of a", (text) => `${text} word`);
  // Three ways to lose sight of the pin: a scroll, a zoom out elsewhere, and a filter for a colour
  // that neither pin has. Each is tried before an undo and before a redo, and each pair ends with
  // "a word" again, so the next way starts from the same text.
  for (const leave of [
    () => board.viewport.scrollTo(500, 500),
    () => board.viewport.zoomToTarget({ centerX: 4000, centerY: 4000, zoom: 0.2 }),
    () => board.change({ filter: ["blue"] }),
  ])
    for (const step of [undoBoardChange, redoBoardChange]) {
      const before = textsOf();
      leave();
      const left = [board.viewport.view, board.getState()];
      // With true, as for a key that repeats, neither the view nor the state may change, so that
      // holding the key down doesn't run on into what can't be seen.
      step(board, true);
      expect([board.viewport.view, board.getState()], "while the key is held down").toEqual(left);
      // The first press only brings the pin into sight and lifts the filter; the text is still the
      // one from before. The second press changes it.
      step(board);
      expect([textsOf(), isSeen(), board.visiblePins.length]).toEqual([before, true, 2]);
      step(board);
      expect(textsOf()).toEqual([step === undoBoardChange ? "a" : "a word", "b"]);
    }
});

test("who opens a pin again takes back and repeats there what was done before, also on the board, and the other way round", () => {
  const { board, textsOf } = open("a");
  const seen: string[] = [];
  const run = (...steps: (() => unknown)[]) => {
    for (const step of steps) {
      step();
      seen.push(...textsOf());
    }
  };
  // The three words give "a one", "a one two" and "a one two three". The editor takes back "three"
  // and the board "two", which leaves "a one".
  const first = openEditor(board, "id of a");
  for (const word of [" one", " two", " three"])
    first.change((note) => ({ ...note, text: note.text + word }));
  run(
    () => first.undo(),
    () => undoBoardChange(board),
  );
  // Opened only now, after both undos, so it has to find the two words that can be redone in the
  // board's history. The last step is again on the board, and redoes the "one" that this editor
  // took back.
  const second = openEditor(board, "id of a");
  run(
    () => second.redo(),
    () => second.redo(),
    () => second.undo(),
    () => second.undo(),
    () => second.undo(),
    () => redoBoardChange(board),
  );
  const ends = ["two", "one", "two", "three", "two", "one", "a", "one"];
  expect(seen.map((text) => text.split(" ").at(-1))).toEqual(ends);
});

test("what is taken back in an open pin stays so, whatever was done since, here or by others", () => {
  const { board, receive, textsOf } = open("a", "b");
  for (const word of [" one", " two"]) write(board, "id of a", (text) => text + word);
  write(board, "id of b", (text) => `${text} other`);
  move(board, "id of a", 100);
  movePinInZOrder(board, "id of b", "back");
  receive((pins) => pins.map((pin) => (pin.id === "id of a" ? { ...pin, text: `So: ${pin.text}` } : pin)));
  const { order, positions } = board;
  // Each round opens the pin anew and takes back one word. The steps on b, the move and the
  // stacking order came later but aren't in the way, and "So: " stays because others wrote it.
  for (let step = 0; step < 2; step++) openEditor(board, "id of a").undo();
  expect(textsOf()).toEqual(["So: a", "b other"]);
  // What is left to take back is the stacking order, the move and b's text. The two words of a are
  // back already and must not be taken back a second time.
  for (let step = 0; step < 3; step++) undoBoardChange(board);
  expect(textsOf()).toEqual(["So: a", "b"]);
  // Two steps were taken back in the pin and three on the board, so five redos bring back
  // everything.
  for (let step = 0; step < 5; step++) redoBoardChange(board);
  expect([textsOf(), board.order, board.positions]).toEqual([["So: a one two", "b other"], order, positions]);
});

test("who takes back an arrangement or a deletion sees the pins where they lie then", () => {
  const { board, receive } = open("a", "b", "c");
  const ids = board.document.pins.map(({ id }) => id);
  const listSeen = () => {
    const pins = board.document.pins.filter((pin) => board.viewport.shows(cardOf(board, pin)));
    return pins.map(({ text }) => text).sort();
  };
  // The pins lie side by side at 0, 500 and 1000, where a card is 424 wide, so these places are
  // free of overlap and easy to tell from the arranged ones.
  const corner = new Map(ids.map((id, index) => [id, { left: 500 * index, top: 0 }]));
  board.change({ positions: corner });
  arrangeNewestFirst(board);
  receive((pins) => [...pins, createPin("new", "new")]);
  // At 100, 100 the new pin covers part of the place to which a returns. a gets its exact place
  // back, and the new one has to move below a's height of 425.
  board.change({ positions: new Map(board.positions).set("new", { left: 100, top: 100 }) });
  undoBoardChange(board);
  expect(listSeen()).toEqual(expect.arrayContaining(["a", "b", "c"]));
  expect(board.positions.get("id of a")).toEqual({ left: 0, top: 0 });
  expect(board.positions.get("new")!.top, "what came since makes way").toBeGreaterThan(425);
  receive((pins) => pins.filter(({ id }) => id !== "new"));
  deletePins(board, ids);
  // The deletion is undone from far away, so the pins are in sight only if the undo goes to them.
  board.viewport.scrollTo(7000, 7000);
  undoBoardChange(board);
  expect(listSeen()).toEqual(expect.arrayContaining(["a", "b", "c"]));
});

test("words that undos have taken out of a pin until it was blank are in the history, until redos bring them back", () => {
  const { board, room, follow, textsOf } = open("a");
  createNewPin(board);
  for (const word of ["Phone", " of the", " hotel 4711"])
    write(board, board.getState().editing!, (text) => text + word);
  board.change(NOTHING_SELECTED);
  const readHistory = () => room.history.map(({ note }) => note.text);
  const undoAll = () => {
    // The creation and the three words make four steps, so the last undo removes the pin itself.
    for (let step = 0; step < 4; step++) undoBoardChange(board);
    follow();
  };
  undoAll();
  expect([textsOf(), readHistory()]).toEqual([["a"], ["Phone of the hotel 4711"]]);
  for (let step = 0; step < 4; step++) redoBoardChange(board);
  follow();
  expect([textsOf(), readHistory()]).toEqual([["Phone of the hotel 4711", "a"], []]);
  undoAll();
  // A new change ends what could be redone. The redo after it does nothing, and the words stay in
  // the history, as no step brings them back any more.
  write(board, "id of a", (text) => `${text}!`);
  redoBoardChange(board);
  expect([textsOf(), readHistory()]).toEqual([["a!"], ["Phone of the hotel 4711"]]);

  createNewPin(board);
  const id = board.getState().editing!;
  const editor = openEditor(board, id);
  editor.change((note) => ({ ...note, text: "in the open pin" }));
  // The pin is blank now but still open, so its words aren't put in the history yet. That happens
  // in leaveNewPin.
  editor.undo();
  expect(readHistory()).toEqual(["Phone of the hotel 4711"]);
  board.change(NOTHING_SELECTED);
  leaveNewPin(board, id);
  expect(readHistory()).toContain("in the open pin");
  // The redo gives the words back to the pin and takes their entry out of the history, so they
  // aren't kept twice.
  openEditor(board, id).redo();
  expect([textsOf(), readHistory()]).toEqual([["a!", "in the open pin"], ["Phone of the hotel 4711"]]);
});

/**
 * Ten entries are as many as the history keeps, so one more would push out an old one. The times
 * fall from 100 to 91, newest first. The history is assigned directly, so follow has to pass it
 * on.
 */
function openWithFullHistory() {
  const opened = open("a");
  const older = Array.from({ length: 10 }, (_, index) => `older ${index}`);
  opened.room.history = older.map((text, index) =>
    createManualDeleteHistoryEntry(createPin(text, text), "default", 100 - index),
  );
  opened.follow();
  return { ...opened, older };
}

test("what undos take out of more pins than the history keeps, and redos bring back, leaves a full history as it was", () => {
  const { board, room, follow, older } = openWithFullHistory();
  // Twelve pins are two more than the history holds, so the words that the undos put there would
  // push out all ten older entries if these weren't kept elsewhere.
  for (const letter of "ABCDEFGHIJKL") {
    createNewPin(board);
    write(board, board.getState().editing!, () => letter);
    board.change(NOTHING_SELECTED);
  }
  // Creating and writing make 2 steps for each of 12 pins, 24 in all. 48 calls leave room for one
  // more call per step that only shows the pin.
  for (const move of [undoBoardChange, redoBoardChange])
    for (let step = 0; step < 48; step++) {
      move(board); // some only go to where the pin is
      follow();
    }
  expect(room.history.map(({ note }) => note.text)).toEqual(older);
});

test("a full history is as it was also after an undo that takes away what others wrote in the pin, and its redo", () => {
  const { board, room, receive, follow, textsOf, older } = openWithFullHistory();
  createNewPin(board);
  const id = board.getState().editing!;
  write(board, id, () => "Milk");
  board.change(NOTHING_SELECTED);
  // The undo takes away more than was written here: "Milk, tea" has to go to the full history and
  // come back whole with the redo.
  receive((pins) => pins.map((pin) => (pin.id === id ? { ...pin, text: "Milk, tea" } : pin)));
  for (const move of [undoBoardChange, undoBoardChange, redoBoardChange, redoBoardChange]) {
    move(board);
    follow();
  }
  expect([textsOf(), room.history.map(({ note }) => note.text)]).toEqual([["Milk, tea", "a"], older]);
});

// b is restored by hand before the undos, so the step that would bring it back has nothing left to
// do. Two undos therefore leave a single "b", and the redo must not delete it again.
test("undoing leaves alone what others did meanwhile, and pins that arrived or were restored", () => {
  const { board, room, receive, follow, textsOf, placeOf } = open("a", "b");
  deletePins(board, ["id of b"]);
  follow();
  move(board, "id of a", 100);
  receive((pins) => [...pins.map((pin) => ({ ...pin, text: `${pin.text} phone` })), createPin("new", "new")]);
  const [entry] = room.history;
  // The relay knows a deletion by its entry alone: the note has another id there.
  restoreHistoryPinToBoard(board, { ...entry!, note: { ...entry!.note, id: "other" } });
  follow();
  // The places are read before the undos. The move of a is taken back, while these two pins have
  // to stay where they were put.
  const places = ["new", "b"].map(placeOf);
  undoBoardChange(board);
  undoBoardChange(board);
  follow();
  expect(textsOf()).toEqual(["a phone", "b", "new"]);
  expect(["new", "b"].map(placeOf)).toEqual(places);
  redoBoardChange(board);
  expect(textsOf()).toEqual(["a phone", "b", "new"]);
});

// The empty text is a case of its own, because a blank pin gets no entry in the history when it is
// deleted. The only entry is then the one with the words of others.
test.each(["a", ""])(
  "the deleted pin '%s' comes back once, with what others wrote in it until they heard",
  (text) => {
    // Either the undo brings the pin back, or it is back already when the undo comes. Both have to
    // end with one pin and an empty history.
    for (const bringBack of [
      (_: Board) => {},
      (board: Board) => restoreHistoryPinToBoard(board, board.host.autoDeletedNotes[0]!),
    ]) {
      const { board, room, follow, textsOf } = open(text);
      const written = { ...room.document.pins[0]!, text: `${text} and more` };
      deletePins(board, [written.id]);
      // Their words are in an entry of their own, in place of the first one.
      room.history = [{ ...createManualDeleteHistoryEntry(written, "default"), id: "later" }];
      follow();
      bringBack(board);
      follow();
      undoBoardChange(board);
      expect(textsOf()).toEqual([written.text]);
      expect(room.history).toEqual([]);
    }
  },
);

test("a deleted pin comes back also where another one has had its next id all along", () => {
  // The bread pin is given the first id that newNoteIds derives from "a". An undo that took this
  // id without a look at the pins on the board would give two pins the same one.
  const nextId = newNoteIds("a").next().value;
  const { board, receive, textsOf } = openTestBoard([createPin("a", "milk"), createPin(nextId, "bread")]);
  deletePins(board, ["a"]);
  receive((pins) => [...pins, createPin("new", "tea")]);
  undoBoardChange(board);
  expect(textsOf()).toEqual(["bread", "milk", "tea"]);
});

test("after a pin was restored by hand, the next undo takes back what was done before that pin", () => {
  const { board, room, textsOf } = open("a", "b");
  write(board, "id of a", () => "changed");
  write(board, "id of b", (text) => `${text}!`);
  deletePins(board, ["id of b"]);
  restoreHistoryPinToBoard(board, room.history[0]!);
  // The steps of b, its deletion and its "b!", are passed over, since the pin was restored as it
  // is. The step before them is the change of a, which goes from "changed" back to "a".
  undoBoardChange(board);
  expect(textsOf()).toEqual(["a", "b!"]);
});

test("a blank pin takes no place in the history, and comes back all the same", () => {
  const { board, room, textsOf } = open("", "a");
  // The blank pin has no entry to be restored from, so the undo step has to keep it by itself.
  deletePins(board, ["id of ", "id of a"]);
  expect(room.history.map(({ note }) => note.text)).toEqual(["a"]);
  undoBoardChange(board);
  expect(textsOf()).toEqual(["", "a"]);
});

// An empty pin leaves nothing behind when its creation is undone. Once others have written in it,
// the undo would lose their words, so these go to the history, and the redo brings back the pin
// with them instead of an empty one.
test("a new pin that somebody has written in goes to the history when it is undone, an empty one doesn't", () => {
  const { board, room, receive, textsOf } = open();
  createNewPin(board);
  undoBoardChange(board);
  expect([room.document.pins, room.history]).toEqual([[], []]);
  redoBoardChange(board);
  receive((pins) => pins.map((pin) => ({ ...pin, text: "from the phone" })));
  undoBoardChange(board);
  expect(textsOf()).toEqual([]);
  expect(room.history.map(({ note }) => note.text)).toEqual(["from the phone"]);
  redoBoardChange(board);
  expect(textsOf()).toEqual(["from the phone"]);
});

test("a new pin that is closed goes where nothing was written in it, and stays where something was, or can be brought back", () => {
  const { board, textsOf } = open();
  const id = () => board.getState().editing!;
  const close = () => {
    // The id is read first, because closing clears what is being edited. leaveNewPin comes after
    // that, when the pin is no longer open.
    const closed = id();
    board.change(NOTHING_SELECTED);
    leaveNewPin(board, closed);
  };
  createNewPin(board);
  close();
  expect(textsOf()).toEqual([]);
  createNewPin(board);
  write(board, id(), () => "a word");
  close();
  expect(textsOf()).toEqual(["a word"]);
  board.change(openPinInPlace(board.document.pins[0]!.id));
  // This pin was opened again with a word in it, so emptying it doesn't remove it. It stays as a
  // blank pin, and the undo can give the word back.
  write(board, id(), () => "");
  close();
  expect(textsOf()).toEqual([""]);
  undoBoardChange(board);
  expect(textsOf()).toEqual(["a word"]);
});

test("what others have written in a new pin stays on the board while the history can't take it", () => {
  const { board, room, receive, textsOf } = open();
  createNewPin(board);
  receive((pins) => pins.map((pin) => ({ ...pin, text: "from the phone" })));
  // While this is set, the room archives nothing and keeps its document. The undo has to leave the
  // pin and also the step, so that the same undo works once there is room.
  room.isFull = true;
  undoBoardChange(board);
  room.isFull = false;
  expect(textsOf()).toEqual(["from the phone"]);
  undoBoardChange(board);
  expect([textsOf(), room.history.length]).toEqual([[], 1]);
});

test("of many deleted pins the history keeps the last ones, and an undo brings all back, also what was there before", () => {
  // Numbers from 10 to 21 have two digits each, so the texts are in the same order whether sorted
  // by number or as text.
  const texts = Array.from({ length: 12 }, (_, index) => `pin ${index + 10}`);
  const { board, room, follow, textsOf, placeOf } = open(...texts);
  const places = texts.map(placeOf);
  const timesOf = () => new Map(room.document.pins.map(({ text, updatedAt }) => [text, updatedAt]));
  const times = timesOf();
  const older = Array.from({ length: 10 }, (_, index) => `older ${index}`);
  // These values replace what a deletion by hand would record, so the check further down shows
  // that the older entries come back as they were and aren't made anew.
  const origin = { autoClearSeconds: 30, deletionReason: "timer" } as const;
  room.history = older.map((text, index) => ({
    ...createManualDeleteHistoryEntry(createPin(text, text), "default", 100 - index),
    ...origin,
  }));
  follow();
  deletePins(board, [...room.document.pins.map(({ id }) => id)]);
  // Ten of the twelve pins fit in the history and push out the older ones. The undo has to bring
  // back the other two, the times and the older entries from what it kept. The redo at the end
  // deletes the twelve again for the second round.
  for (let round = 0; round < 2; round++) {
    follow();
    expect(room.history.filter(({ note }) => texts.includes(note.text))).toHaveLength(10);
    undoBoardChange(board);
    follow();
    expect(textsOf()).toEqual(texts);
    expect(texts.map(placeOf)).toEqual(places);
    expect(timesOf()).toEqual(times);
    expect(room.history).toMatchObject(older.map((text) => ({ note: { text }, ...origin })));
    redoBoardChange(board);
  }
});

test("an undo for which there is no room is done as soon as there is, and no deleted pin is lost", () => {
  // With the 12 pins to be deleted the board is exactly full. After the deletion and the one from
  // the phone there are 11 free places, too few for 12 pins, so the undo brings back none of them.
  const others = Array.from({ length: MAX_SYNC_PINS - 12 }, (_, index) => `other ${index}`);
  const deleted = Array.from({ length: 12 }, (_, index) => `pin ${index + 10}`);
  const { board, room, receive, follow, textsOf, placeOf } = open(...deleted, ...others);
  const places = deleted.map(placeOf);
  deletePins(
    board,
    deleted.map((text) => `id of ${text}`),
  );
  receive((pins) => [...pins, createPin("phone", "from the phone")]);
  undoBoardChange(board);
  expect(board.getState().error).toBe("The pin board is full. Delete a pin, then try again.");
  expect([room.document.pins.length, room.history.length]).toEqual([others.length + 1, 10]);

  // What the history still has comes back, the copies of the others are refused.
  receive((pins) => pins.filter(({ id }) => id !== "phone"));
  // This stops setDocument and archiveDeletedNotes, but restoreAutoDeletedNote still works. The
  // first undo can therefore restore only what has an entry, and the second one adds the pins that
  // were refused. One redo then deletes the twelve together.
  room.isFull = true;
  undoBoardChange(board);
  room.isFull = false;
  undoBoardChange(board);
  follow();
  expect(textsOf()).toEqual([...deleted, ...others].sort());
  expect(deleted.map(placeOf)).toEqual(places);
  redoBoardChange(board);
  expect(textsOf()).toEqual(others.sort());
});

test("all pins come back after they were deleted at once, also those that the history has no room for", () => {
  const { board, room, follow, textsOf, placeOf } = open(
    ...Array.from({ length: 12 }, (_, index) => `${index}`),
  );
  // Gives one pin a place that the first layout didn't choose, so that bringing the pins back with
  // a fresh layout wouldn't pass.
  move(board, "id of 0", 50);
  const before = [textsOf(), textsOf().map(placeOf)];
  clearPinBoard(board);
  follow();
  // The places are gone from the state as well, so the undo has to have kept them itself.
  expect([room.document.pins, board.getState().positions.size]).toEqual([[], 0]);
  undoBoardChange(board);
  expect([textsOf(), textsOf().map(placeOf)]).toEqual(before);
});

test("what others write in the open pin is joined with what is written here, and stays when that is taken back", () => {
  const { board, room } = open("first, last");
  const [pin] = room.document.pins as [NuvrelNote];
  // The change that is made here began before the other one arrived.
  room.document = { ...room.document, pins: [{ ...pin, text: `phone ${pin.text}` }] };
  // The base is still "first, last", while the room has "phone first, last". Only the addition of
  // " desk" is carried over to the room's text, and the undo takes out that addition alone.
  writeInPin(board, { ...pin, text: `${pin.text} desk`, updatedAt: 2000 }, pin);
  expect(room.document.pins[0]!.text).toBe("phone first, last desk");
  undoBoardChange(board);
  expect(room.document.pins[0]!.text).toBe("phone first, last");
});

test("however much is written in a pin, what it replaced comes back, and what was done before", () => {
  const { board, textsOf } = open("original", "b");
  deletePins(board, ["id of b"]);
  write(board, "id of original", () => "");
  for (let word = 0; word < 200; word++) write(board, "id of original", (text) => `${text}word `);
  const undone = new Set<string>();
  // 100 undos are fewer than the 200 words, so steps have to be joined for the first text to be
  // reached. The set keeps the order in which texts first appear, so undos that no longer change
  // anything don't count.
  for (let step = 0; step < 100; step++) {
    undoBoardChange(board);
    undone.add(textsOf().join());
  }
  expect([...undone].slice(-2)).toEqual(["original", "b,original"]);
});

test("however much is moved, what was written last is taken back by itself, and what it replaced before comes back", () => {
  const { board, textsOf } = open("original", "b");
  write(board, "id of original", () => "changed");
  // The 150 moves lie between the first text and the last words. The latest word must still be a
  // step of its own, and the step that leads back to "original" must not be lost among the moves.
  for (let step = 1; step <= 150; step++) move(board, "id of b", step);
  for (const word of [" one", " two"]) write(board, "id of original", (text) => text + word);
  undoBoardChange(board);
  expect(textsOf()).toEqual(["b", "changed one"]);
  for (let step = 1; step < 200; step++) undoBoardChange(board); // some only go to where the moved pin is
  expect(textsOf()).toEqual(["b", "original"]);
});

test("who thinks in an open pin that somebody deletes writes on in it, where it lay, and takes that back", () => {
  const { board, room, receive, follow, textsOf, placeOf } = open("a", "b");
  createNewPin(board, Date.now() - 60_000);
  const blank = board.findPin(board.getState().editing)!;
  const place = placeOf("");
  receive((pins) => pins.filter(({ id }) => id !== blank.id));
  expect(textsOf()).toEqual(["a", "b"]);
  // The room no longer has the pin, but the board keeps it for as long as it is being edited.
  expect(board.findPin(board.getState().editing)).toEqual(blank);

  // Writing puts the pin back in the room. The next change starts from the returned note and not
  // from the blank one, since that is the pin the room has now.
  const letter = writeInPin(board, { ...blank, text: "T" }, blank)!;
  follow();
  writeInPin(board, { ...letter, text: "To do" }, letter);
  follow();
  expect(textsOf()).toEqual(["To do", "a", "b"]);
  expect(placeOf("To do")).toEqual(place);
  expect(board.getState().editing).toBe(room.document.pins[0]!.id);
  undoBoardChange(board);
  follow();
  expect(textsOf()).toEqual(["T", "a", "b"]);
});

test("what was written in a pin that somebody deletes is in the history, once, and the pin is gone when it is closed", () => {
  const { board, room, receive, follow } = open("a", "b");
  board.change(openPinInPlace("id of a"));
  write(board, "id of a", (text) => `${text} written here`);
  // The pin a is first in the document, so this is its deletion by somebody else. The words
  // written here are then the only copy, and they go to the history by themselves.
  receive((pins) => pins.slice(1));
  follow();
  expect(room.document.pins.map(({ text }) => text)).toEqual(["b"]);
  expect(room.history.map(({ note }) => note.text)).toEqual(["a written here"]);
  board.change(NOTHING_SELECTED);
  // Once the pin is closed, the board shows the room's own document object, without the pin that
  // it kept for the editor.
  expect(board.document).toBe(room.document);

  board.change(openPinInPlace("id of b"));
  const written = write(board, "id of b", (text) => `${text}!`)!;
  // The entry exists before the deletion arrives, so the board must not add a second one with the
  // same words.
  room.host.archiveDeletedNotes([written]); // the other device had it all
  receive(() => []);
  expect(room.history.map(({ note }) => note.text).sort()).toEqual(["a written here", "b!"]);
});

test("where the storage has no place for that, the pin stays", () => {
  const { board, room, receive, textsOf } = open("a", "b");
  board.change(openPinInPlace("id of a"));
  write(board, "id of a", (text) => `${text} written here`);
  // Only archiving is refused here, changes of the document still go through. Without an entry the
  // words would be lost, so the pin stays on the board even when it is closed.
  room.isHistoryFull = true;
  receive((pins) => pins.slice(1));
  board.change(NOTHING_SELECTED);
  expect(textsOf()).toEqual(["a written here", "b"]);
});

test("who deletes an open pin that somebody else has deleted has it in the history once, and brings it back", () => {
  const { board, room, receive, textsOf } = open("a", "b");
  board.change(openPinInPlace("id of a"));
  // This is the entry that the other device made. Deleting the pin here as well must not add
  // another, and the undo brings back a single pin.
  room.history = [createManualDeleteHistoryEntry(board.findPin("id of a")!, "default", 1000)];
  receive((pins) => pins.slice(1));
  deletePins(board, ["id of a"]);
  expect(room.history.map(({ note }) => note.text)).toEqual(["a"]);
  undoBoardChange(board);
  expect(textsOf()).toEqual(["a", "b"]);
});

test("an open pin stays where the filter hides its new colour, and goes when it is closed", () => {
  const { board, receive } = open("a", "b");
  // The filter lets both pins through at first. Then both turn blue, and only the open one stays,
  // until it is closed.
  board.change({ ...openPinInPlace("id of a"), filter: ["default"] });
  receive((pins) => pins.map((pin) => ({ ...pin, color: "blue" })));
  expect(board.visiblePins.map(({ text }) => text)).toEqual(["a"]);
  board.change(NOTHING_SELECTED);
  expect(board.visiblePins).toEqual([]);
});

test("who was led to a pin that is gone in a moment sees those that came with it, else what he saw before", () => {
  const { board, receive } = open("a");
  const { view } = board.viewport;
  const live = createPin("live", "the live note of a computer that joins", { updatedAt: 3000 });
  const leave = () => receive((pins) => pins.filter(({ id }) => id !== "live"));
  receive((pins) => [...pins, live]);
  expect(board.viewport.view).not.toEqual(view);
  leave();
  expect(board.viewport.view).toEqual(view);
  // This time another pin comes along with the one that leaves. The view goes to its middle: half
  // of 424 is 212, and half of 425 is 212.5.
  receive((pins) => [...pins, live, createPin("other", "other", { updatedAt: 2000 })]);
  leave();
  const { left, top } = board.positions.get("other")!;
  expect(board.viewport.view).toMatchObject({ worldX: left + 212, worldY: top + 212.5 });
});

test("who stays where a new pin was deleted isn't led away later", () => {
  const { board, receive } = open("a");
  receive((pins) => [...pins, createPin("new", "new", { updatedAt: 3000 })]);
  const { view } = board.viewport;
  board.isInUse = () => true;
  deletePins(board, ["new"]);
  // The board hears of the deletion while somebody is at work, so the view stays. It must then
  // also forget the view from before the pin came, or the next change that arrives would lead back
  // there.
  receive((pins) => pins);
  board.isInUse = () => false;
  receive((pins) => pins.map((pin) => ({ ...pin, text: "others write" })));
  expect(board.viewport.view).toEqual(view);
});

test("pins that arrive get a free place near the newest one and are shown, unless somebody is at work on the board", () => {
  const { board, receive } = open("a");
  const { left, top } = board.positions.get("id of a")!;
  receive((pins) => [...pins, createPin("first", "first", { updatedAt: 2000 })]);
  expect(board.getState().selection).toEqual([]);
  // A card is 424 by 425, so the new one lies up and to the left of the newest with gaps of 64 and
  // 54: 424 + 64 = 488 and 425 + 54 = 479.
  expect(board.positions.get("first")).toEqual({ left: left - 488, top: top - 479 });
  expect(board.order.at(-1)).toBe("first");
  expect(board.viewport.view).toMatchObject({ worldX: left - 488 + 212, worldY: top - 479 + 212.5 });

  board.change(selectOnlyPin("id of a"));
  const { view } = board.viewport;
  receive((pins) => [...pins, createPin("second", "second", { updatedAt: 3000 })]);
  // A selection counts as being at work: the pin gets its place, but the view and the selection
  // stay.
  expect([board.getState().selection, board.viewport.view]).toEqual([["id of a"], view]);
  expect(board.getState().positions.has("second")).toBe(true);

  board.change({ ...NOTHING_SELECTED, panel: "search" });
  changeSearch(board, { query: "a" });
  receive((pins) => [...pins, createPin("found", "a as well", { updatedAt: 3500 })]);
  // The new result is newer and comes before the current one. The search keeps to its pin, whose
  // index goes from 0 to 1.
  expect([board.viewport.view, board.currentResult?.id, board.resultIndex]).toEqual([view, "id of a", 1]);

  board.change({ panel: null });
  board.isInUse = () => true;
  receive((pins) => [...pins, createPin("pointed", "pointed", { updatedAt: 3700 })]);
  expect(board.viewport.view).toEqual(view);
  // Being at work holds the view only while some pin is in sight. From this empty corner the board
  // goes to the new pin although isInUse still says true.
  board.viewport.scrollTo(500, 500);
  receive((pins) => [...pins, createPin("seen", "seen by who saw none", { updatedAt: 3800 })]);
  expect(board.viewport.shows(cardOf(board, board.findPin("seen")!))).toBe(true);
  board.isInUse = () => false;
  // Goes back to the view that was kept above, so that the last check can compare with it.
  board.viewport.zoomToTarget({ centerX: view.worldX, centerY: view.worldY, zoom: view.zoom });

  // Nor does the board go to a pin that the filter hides.
  board.change({ filter: ["yellow"] });
  receive((pins) => [...pins, createPin("third", "third", { updatedAt: 4000, color: "blue" })]);
  expect(board.viewport.view).toEqual(view);
});

test("who sees no pin is led to those that come, also to known ones and past those that the filter hides", () => {
  const { board, receive } = open("a", "b");
  const isSeen = (id: string) => board.viewport.shows(cardOf(board, board.findPin(id)!));
  board.isInUse = () => true;
  const { pins } = board.document;
  receive(() => []);
  board.viewport.scrollTo(500, 500);
  // The same pins come back with ids that the board has seen before. They count as arrivals
  // because the window was empty.
  receive(() => pins);
  expect(isSeen("id of a")).toBe(true);

  board.change({ filter: ["blue"] });
  board.viewport.zoomToTarget({ centerX: 1000, centerY: 1000, zoom: 1 });
  // The pin lies in the middle of the window, but the filter hides it, so there is still nothing
  // to be seen. The blue pin passes the filter and is gone to, though its time of 500 doesn't make
  // it the newest.
  board.change({ positions: new Map(board.positions).set("id of a", { left: 900, top: 900 }) });
  receive((others) => [...others, createPin("blue", "blue", { updatedAt: 500, color: "blue" })]);
  expect(isSeen("blue")).toBe(true);
});

test("whatever shows a long pin shows its beginning, to be read, and leaves the others near; one button shows all, and none as a speck", () => {
  const long = createPin("long", "line\n".repeat(3000), { updatedAt: 5000 });
  const { board, room, follow, receive } = open(...Array.from({ length: 30 }, (_, index) => `pin ${index}`));
  const { viewport } = board;
  // Looks at the newest pin, which is the long one in the checks below. Its corner has to lie
  // inside the window at most 100 below the bars; at a zoom of 0.5 the beginning counts as
  // readable.
  const look = () => {
    const card = cardOf(board, board.findPin(board.newestFirst[0]!.id)!);
    const { x, y } = viewport.toWindow({ x: card.left, y: card.top });
    return { zoom: viewport.view.zoom, isBeside: x > 0 && y > BARS_BOTTOM && y < BARS_BOTTOM + 100 };
  };
  const isRead = { zoom: 0.5, isBeside: true };
  fitAllPins(board);
  receive((pins) => [...pins, long]);
  expect(look()).toEqual(isRead);
  createNewPin(board);
  // The new pin has to lie near the upper edge of the board and not behind 3000 lines of text.
  expect(cardOf(board, board.newestFirst[0]!).top).toBeLessThan(2000);
  undoBoardChange(board);
  arrangeNewestFirst(board);
  expect(look()).toEqual(isRead);
  const others = board.newestFirst.slice(1).map((pin) => cardOf(board, pin).top);
  // The 30 other cards have to fit into a height of 15 rows of 479, so the long card must not tear
  // their rows apart.
  expect(Math.max(...others) - Math.min(...others)).toBeLessThan(15 * 479);
  deletePins(board, ["long"]);
  follow();
  restoreHistoryPinToBoard(board, room.history[0]!);
  expect(look()).toEqual(isRead);
  board.change({ panel: "search", query: "line" });
  viewport.scrollTo(0, 0);
  stepSearchResult(board, 0);
  expect(look()).toEqual(isRead);
  // From here on the same look is expected after a filter, reached from the opposite corner.
  // fitAllPins is the exception: it may zoom out further to show every card, but not down to 0.1.
  viewport.scrollTo(7900, 7900);
  toggleColourFilter(board, "yellow");
  expect(look()).toEqual(isRead);
  fitAllPins(board);
  expect(look()).toMatchObject({ isBeside: true });
  expect(board.newestFirst.every((pin) => viewport.shows(cardOf(board, pin)))).toBe(true);
  expect(viewport.view.zoom).toBeGreaterThan(0.1);
});

test("who sees all pins sees them where they were when others delete the outermost one", () => {
  const { board, receive } = open("a", "b");
  const { viewport } = board;
  // b lies far beyond the board's edge, so reachAllPins has to extend what the view can reach.
  // When b is gone the reach shrinks, but the view keeps its place and its zoom until somebody
  // zooms out, which then stops at fitZoom.
  const positions = new Map([
    ["id of a", { left: 4000, top: 4000 }],
    ["id of b", { left: 20_000, top: 4000 }],
  ]);
  board.change({ positions });
  reachAllPins(board);
  fitAllPins(board);
  const { worldX, worldY, zoom } = viewport.view;
  receive((pins) => pins.slice(0, 1));
  reachAllPins(board);
  expect(viewport.view).toMatchObject({ worldX, worldY, zoom });
  viewport.zoomAroundPoint(zoom / 2);
  expect(viewport.view.zoom).toBe(viewport.fitZoom);
});

test("cards that lie beyond the board are moved from there, not thrown back", () => {
  const { board } = open("a", "b");
  const positions = new Map([
    ["id of a", { left: -900, top: 100 }],
    ["id of b", { left: 8500, top: 100 }],
  ]);
  board.change({ positions });
  const moved = (id: string, x: number) => movePins(board, [id], positions, x, 0).get(id)!.left;
  // A card beyond an edge can move towards the board but no further away from it: -900 goes to
  // -850 or stays, and 8500 goes to 8450 or stays.
  expect([moved("id of a", 50), moved("id of a", -50)]).toEqual([-850, -900]);
  expect([moved("id of b", 50), moved("id of b", -50)]).toEqual([8500, 8450]);
});

test("a new pin is shown as a whole, also where the board has room for it only beyond its edge", () => {
  // 300 blank pins leave no free place on the board, so the new one lies beyond its edge and the
  // view has to be able to follow it there.
  const { board } = openTestBoard(Array.from({ length: 300 }, (_, index) => createPin(`${index}`, "")));
  keepFirstLayout(board);
  createNewPin(board);
  const { left, top } = board.positions.get(board.getState().editing!)!;
  const { viewport } = board;
  const { size } = viewport;
  const first = viewport.toWindow({ x: left, y: top });
  const last = viewport.toWindow({ x: left + 424, y: top + 425 });
  // The smallest of the four distances between the card and the window's edges has to be over 10,
  // so no side is cut off.
  expect(Math.min(first.x, first.y, size.width - last.x, size.height - last.y)).toBeGreaterThan(10);
});

test("a card at the board's edge comes out from the bars, and has room for its tools below", () => {
  const { board } = open("a");
  const { viewport } = board;
  // The two extremes are a card at the upper edge and one whose bottom lies at 8000. The first has
  // to come out from under the bars, and the second needs 72 below it for the tools.
  for (const top of [0, 8000 - 425]) {
    board.change({ positions: new Map([["id of a", { left: 4000, top }]]) });
    reachAllPins(board);
    fitAllPins(board);
    expect(viewport.toWindow({ x: 4000, y: top }).y).toBeGreaterThan(BARS_BOTTOM);
    expect(viewport.toWindow({ x: 4000, y: top + 425 }).y).toBeLessThan(viewport.size.height - 72);
  }
  // With the search open, the limit is RESULTS_BOTTOM instead of BARS_BOTTOM.
  board.change({ positions: new Map([["id of a", { left: 4000, top: 0 }]]), panel: "search", query: "a" });
  reachAllPins(board);
  viewport.zoomToTarget({ centerX: 4000, centerY: 0, zoom: 0.5 });
  revealResult(board);
  expect(viewport.toWindow({ x: 4000, y: 0 }).y).toBeGreaterThan(RESULTS_BOTTOM);
});

test("a full board says so, and nothing opens that isn't there", () => {
  const { board, room } = openTestBoard(
    Array.from({ length: MAX_SYNC_PINS }, (_, index) => createPin(`p${index}`, "")),
  );
  // The room refuses the extra pin by handing back its document unchanged. Creating has to notice
  // that, or it would open a pin that doesn't exist.
  createNewPin(board);
  expect(board.getState()).toMatchObject({
    editing: null,
    error: "The pin board is full. Delete a pin, then try again.",
  });
  expect(room.document.pins).toHaveLength(MAX_SYNC_PINS);
});

test("a pin stays the same for the screen, however often its group becomes part of another", () => {
  const { board, room, follow } = open("a");
  const key = board.keyOf("id of a");
  for (const [formerId, id] of [
    ["id of a", "second"],
    ["second", "third"],
  ] as const) {
    // The key is taken once under the first id and has to hold through both renames. The first id
    // also leads to the latest one, to "second" after the first round and to "third" after the
    // next.
    room.rename(formerId, id);
    follow();
    expect(board.keyOf(id)).toBe(key);
    expect(board.idOf("id of a")).toBe(id);
  }
});
