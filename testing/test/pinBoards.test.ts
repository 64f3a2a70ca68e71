/*
 * Checks that two pin boards and a phone that share one relay end up with the same pins after
 * changes made at once, deletions, undos and lost connections. OpenBoard joins the board's logic
 * to a real window session and does by hand what the screen would do. A change stays with whoever
 * made it until comeToRest() moves the clock and the messages, so all that a test does between two
 * such calls happens at the same time for the others. beforeEach builds a new relay, two desktops
 * and a phone for each test, while the clock runs on through all of them.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { movePins } from "@vantorel/renderer/screens/board/cards/dragging";
import {
  keepFirstLayout,
  leaveDeletedPins,
  placeArrivedPins,
} from "@vantorel/renderer/screens/board/state/arrivals";
import { Board } from "@vantorel/renderer/screens/board/state/Board";
import {
  type BoardHost,
  NOTHING_SELECTED,
  openPinInPlace,
} from "@vantorel/renderer/screens/board/state/boardState";
import {
  createNewPin,
  deletePins,
  duplicatePins,
  leaveNewPin,
  pushUndoSnapshot,
  writeInPin,
} from "@vantorel/renderer/screens/board/state/pinActions";
import { RecordKeeper } from "@vantorel/renderer/screens/board/state/RecordKeeper";
import { redoBoardChange, undoBoardChange } from "@vantorel/renderer/screens/board/state/undoBoard";
import { BoardViewport } from "@vantorel/renderer/screens/board/viewport/BoardViewport";
import { ManualClock } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Desktop } from "./people/desktop.js";
import { Phone } from "./people/phone.js";
import { RelayHost } from "./people/relayHost.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

/** The pin board of a desktop, without its screen, over that window's real session. */
class OpenBoard {
  readonly board: Board;

  /**
   * Reads the session of the desktop's board window right away, through #host. Each board gets its
   * own layout with new Maps, so that dragging on one can't move pins on the other.
   */
  constructor(readonly desktop: Desktop) {
    const viewport = new BoardViewport({
      size: { width: 3000, height: 2000 },
      load: () => ({ worldX: 4000, worldY: 4000, zoom: 1, fit: false }),
      save() {},
    });
    const layout = { positions: new Map(), sizes: new Map(), order: [], isManual: false };
    // A storage that finds nothing and keeps nothing, so no test sees records of another.
    const records = new RecordKeeper({ getItem: () => null, setItem() {}, removeItem() {} } as never);
    this.board = new Board(this.#host, layout, viewport, records);
  }

  /**
   * A fresh copy of the session's state at each call. The board doesn't notice later changes by
   * itself; it gets them when follow() hands it a new one.
   */
  get #host(): BoardHost {
    const { operations, getState } = this.desktop.board.session;
    const { status, ...state } = getState();
    return { ...state, ...operations, groupId: "group", isSynchronized: status === "connected" };
  }

  /** As the screen does after each change. */
  follow(): void {
    // Comes first, because the three calls after it work on the pins that the board has just
    // received.
    this.board.receive(this.#host);
    leaveDeletedPins(this.board);
    placeArrivedPins(this.board);
    keepFirstLayout(this.board);
  }

  find(text: string): NuvrelNote {
    // Takes the first pin that contains the text, so "plan" also finds "plan!" and an empty text
    // finds the first pin there is. Tests need texts of which none is part of another.
    const pin = this.board.document.pins.find((candidate) => candidate.text.includes(text));
    if (!pin) throw new Error(`No pin says ${text}.`);
    return pin;
  }

  write(text: string, change: (text: string) => string): void {
    const pin = this.find(text);
    // The pin stays open after the writing, as nothing here closes it. Some tests rely on that: a
    // board keeps a pin that is open when somebody else deletes it.
    this.board.change(openPinInPlace(pin.id));
    // One more than the old time makes the text newer than what it replaces, even if the clock
    // hasn't moved.
    writeInPin(this.board, { ...pin, text: change(pin.text), updatedAt: pin.updatedAt + 1 }, pin);
  }

  drag(text: string, x: number): void {
    const { id } = this.find(text);
    // Taken before the move, since the undo step has to hold the layout to go back to.
    const before = this.board.layout;
    this.board.change({ positions: movePins(this.board, [id], before.positions, x, 0) });
    pushUndoSnapshot(this.board, before, [id]);
  }

  placeOf = (text: string) => this.board.positions.get(this.find(text).id);
}

const clock = new ManualClock();
let relay: RelayHost;
let desk: OpenBoard;
let laptop: OpenBoard;
let phone: Phone;

beforeEach(async () => {
  relay = await RelayHost.open(clock.now);
  const desktops = [new Desktop(relay, clock), new Desktop(relay, clock)] as const;
  phone = new Phone(relay, "phone");
  phone.connect();
  // The desktops are passed in because desk and laptop aren't those of this test yet; in the first
  // test they are undefined. This has to come before the boards are made, which read the sessions
  // at once.
  await comeToRest(desktops);
  [desk, laptop] = [new OpenBoard(desktops[0]), new OpenBoard(desktops[1])];
  await comeToRest();
});
afterEach(async () => {
  for (const { desktop } of [desk, laptop]) desktop.crash();
  await relay.close();
});

/** Everything arrives everywhere. */
async function comeToRest(desktops: readonly Desktop[] = [desk.desktop, laptop.desktop]): Promise<void> {
  const windows = desktops.flatMap(({ main, board }) => [main, board]);
  // Eight rounds of one second. Each goes on until nothing moves any more, so that whatever waits
  // for the clock gets its turn and its messages still arrive.
  for (let second = 0; second < 8; second++) {
    clock.advance(1000);
    // Ends only after a pass in which the relay delivered nothing and no window had news. News
    // sets isBusy again, because a window may answer it with a message for the relay.
    for (let isBusy = true; isBusy; ) {
      isBusy = await relay.deliver();
      for (const window of windows) for (; window.hasNews; isBusy = true) window.deliverNews();
      if (desk && laptop) for (const board of [desk, laptop]) board.follow();
    }
  }
}

async function pinOnDesk(...texts: string[]): Promise<void> {
  for (const text of texts) {
    createNewPin(desk.board, clock.now());
    // Relies on createNewPin() putting the new pin first in the list.
    const pin = desk.board.document.pins[0]!;
    writeInPin(desk.board, { ...pin, text, updatedAt: clock.now() }, pin);
    await comeToRest();
  }
}

/**
 * Sorted, so the texts a test expects must be given in sorted order too, whatever their order on
 * the board.
 */
const textsOf = (pins: readonly NuvrelNote[]) => pins.map(({ text }) => text).sort();
function expectEverywhere(texts: string[]): void {
  const documents = [desk.board.document, laptop.board.document, phone.client!.document];
  expect(documents.map(({ pins }) => textsOf(pins))).toEqual(documents.map(() => texts));
  // Ids are compared in their order, so the same texts under other ids, or in another order, fail
  // as well.
  const ids = documents.map(({ pins }) => pins.map(({ id }) => id));
  expect(ids).toEqual(ids.map(() => ids[0]));
}

test("two boards and a phone change the same pins at once: all of it arrives, and each takes back only its own", async () => {
  await pinOnDesk("list", "plan", "song");
  expectEverywhere(["list", "plan", "song"]);

  // Positions belong to each board alone: below, desk must end 50 to the right of its own start
  // and laptop 70 to the left, though both dragged the same pin.
  const places = { desk: desk.placeOf("list")!, laptop: laptop.placeOf("list")! };
  desk.drag("list", 50);
  laptop.drag("list", -70);
  desk.write("list", (text) => `desk ${text}`);
  laptop.write("list", (text) => `${text} laptop`);
  laptop.write("plan", (text) => `${text}!`);
  // Laptop has just written in this pin. Writing wins over deleting, so "plan!" has to stay and
  // the history has to be empty.
  deletePins(desk.board, [desk.find("plan").id]);
  duplicatePins(laptop.board, [laptop.find("song").id], clock.now());
  // Changes the original while laptop has copied the old text, which is why both "song" and "song
  // phone" are expected.
  phone.client!.edit((document) => {
    const pins = document.pins.map((pin) =>
      pin.text === "song" ? { ...pin, text: "song phone", updatedAt: clock.now() } : pin,
    );
    return { ...document, pins };
  });
  await comeToRest();
  expectEverywhere(["desk list laptop", "plan!", "song", "song phone"]);
  expect(phone.client!.history, "written where another deleted").toEqual([]);
  expect(desk.placeOf("list")!.left).toBe(places.desk.left + 50);
  expect(laptop.placeOf("list")!.left).toBe(places.laptop.left - 70);

  undoBoardChange(desk.board); // the deletion
  undoBoardChange(laptop.board); // the copy
  await comeToRest();
  undoBoardChange(desk.board); // what was written
  await comeToRest();
  expectEverywhere(["list laptop", "plan!", "song phone"]);
  redoBoardChange(desk.board);
  // Laptop's steps were the drag, "laptop" in the list, "!" in the plan and the copy. The copy is
  // already undone, so this takes back the "!" and leaves what desk does again in the list.
  undoBoardChange(laptop.board);
  await comeToRest();
  expectEverywhere(["desk list laptop", "plan", "song phone"]);
});

test("a pin that was deleted without a connection stays while another writes in it, and is there once after an undo", async () => {
  await pinOnDesk("plan");
  const { main, board } = desk.desktop;
  // Both windows of the desktop are cut, so that neither can pass the deletion on before laptop
  // has written.
  for (const window of [main, board]) window.cut();
  laptop.write("plan", (text) => `${text}!`);
  // Has to be read before the deletion, as placeOf() throws for a pin that desk no longer has.
  const places = [desk.placeOf("plan"), laptop.placeOf("plan")];
  deletePins(desk.board, [desk.find("plan").id]);
  await comeToRest();
  expect(laptop.board.getState().editing).toBe(laptop.find("plan").id);
  expect([desk.placeOf("plan"), laptop.placeOf("plan")]).toEqual(places);
  const listHistory = () => phone.client!.history.map(({ note }) => note.text);
  expect(listHistory()).toEqual([]);
  expectEverywhere(["plan!"]);
  // The pin is already back with laptop's text, so the undo must neither add a second one nor
  // return to "plan".
  undoBoardChange(desk.board);
  await comeToRest();
  expect(listHistory()).toEqual([]);
  expectEverywhere(["plan!"]);
});

test("a new pin that its maker leaves blank stays where somebody else has just begun to write in it", async () => {
  createNewPin(desk.board, clock.now());
  await comeToRest();
  const blank = laptop.board.document.pins[0]!;
  // The empty text finds the blank pin, which is the only one.
  laptop.write("", () => "ours");
  desk.board.change(NOTHING_SELECTED);
  leaveNewPin(desk.board, blank.id);
  // For desk the pin is gone at once. It comes back with the next messages because laptop has
  // written in it.
  expect(desk.board.document.pins).toEqual([]);
  await comeToRest();
  expectEverywhere(["ours"]);
});

test("two who think in an open pin that somebody deletes go on in it together, also where he brings it back himself", async () => {
  await pinOnDesk("plan");
  for (const { board } of [desk, laptop]) board.change(openPinInPlace(board.document.pins[0]!.id));
  // The phone deletes the pin for itself, yet both boards have it open and keep it. Desk's writing
  // then brings it back for all, and laptop adds to "plan desk", not to the old "plan".
  phone.client!.edit((document) => ({ ...document, pins: [] }));
  await comeToRest();
  expect(phone.client!.document.pins).toEqual([]);
  desk.write("plan", (text) => `${text} desk`);
  await comeToRest();
  laptop.write("plan", (text) => `${text} laptop`);
  await comeToRest();
  expectEverywhere(["plan desk laptop"]);

  // Desk has to close the pin first, so that this time its own deletion takes it away while laptop
  // still has it open.
  desk.board.change(NOTHING_SELECTED);
  deletePins(desk.board, [desk.find("plan").id]);
  await comeToRest();
  undoBoardChange(desk.board);
  await comeToRest();
  expectEverywhere(["plan desk laptop"]);
  laptop.write("plan", (text) => `${text}!`);
  await comeToRest();
  expectEverywhere(["plan desk laptop!"]);
});

test.each([
  ["", false],
  [" without a connection", true],
])(
  "an undo%s brings back what a large deletion had pushed out of the history, on all boards",
  async (_, isCut) => {
    const older = Array.from({ length: 3 }, (_, index) => `older ${index}`);
    await pinOnDesk(...older);
    for (const text of older) {
      deletePins(desk.board, [desk.find(text).id]);
      await comeToRest();
    }
    // Numbers from 10 to 20 all have two digits. Counted from 0, "pin 1" would also be found in
    // "pin 10".
    const texts = Array.from({ length: 11 }, (_, index) => `pin ${index + 10}`);
    await pinOnDesk(...texts);
    const historyOf = ({ board }: OpenBoard) => board.host.autoDeletedNotes.map(({ note }) => note.text);
    // The second round deletes the pins that the undo has brought back, so they have to be as good
    // as the first ones.
    for (let round = 0; round < 2; round++) {
      deletePins(
        desk.board,
        texts.map((text) => desk.find(text).id),
      );
      await comeToRest();
      // Of 11 deleted pins the history keeps 10. The undo can't get the last one from there.
      expect(historyOf(laptop).filter((text) => texts.includes(text))).toHaveLength(10);
      if (isCut) for (const window of [desk.desktop.main, desk.desktop.board]) window.cut();
      undoBoardChange(desk.board);
      await comeToRest();
      for (const board of [desk, laptop]) {
        expect(board.board.document.pins).toHaveLength(11);
        // Newest first: "older 2", "older 1", "older 0". The undo also has to bring back these
        // entries, which the large deletion had pushed out, and to remove those of its own pins.
        expect(historyOf(board)).toEqual(older.toReversed());
      }
    }
  },
);

test("an undo of a large deletion leaves on the board what others have restored from the history meanwhile", async () => {
  await pinOnDesk("phone's", "laptop's");
  deletePins(desk.board, [desk.find("phone's").id]);
  await comeToRest();
  deletePins(desk.board, [desk.find("laptop's").id]);
  await comeToRest();
  const texts = Array.from({ length: 10 }, (_, index) => `pin ${index}`);
  await pinOnDesk(...texts);
  // Desk mustn't hear of the two restored pins before its large deletion, or its undo would
  // already know of them.
  for (const window of [desk.desktop.main, desk.desktop.board]) window.cut();
  // The history has the newest entry first, and "laptop's" was deleted last.
  const [forLaptop, forPhone] = laptop.board.host.autoDeletedNotes;
  laptop.board.host.restoreAutoDeletedNote(forLaptop!.id);
  phone.client!.restorePin(forPhone!.id, forPhone!.note.id, clock.now());
  deletePins(
    desk.board,
    texts.map((text) => desk.find(text).id),
  );
  await comeToRest();
  // Changes the restored pin, so that the undo meets one pin that is as it was and one that isn't.
  laptop.write("phone's", () => "phone");
  await comeToRest();
  undoBoardChange(desk.board);
  await comeToRest();
  expectEverywhere(["laptop's", "phone", ...texts]);
  // Only the old text of the changed pin is still in the history. "laptop's" is on the board just
  // as it was deleted, so it has no entry any more.
  expect(phone.client!.history.map(({ note }) => note.text)).toEqual(["phone's"]);
});
