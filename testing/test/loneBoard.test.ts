/*
 * Plays a phone, a relay and a two-window desktop against one hand-driven clock, and checks that
 * what is written on the pin board survives while the main window is closed or hears things late.
 * beforeEach builds new people and leaves them with one pin that says "Milk". News between the
 * windows moves when a test delivers it, and time when a test advances the clock, mostly through
 * wait and waitApart. A write followed at once by a close therefore leaves the other window
 * ignorant of it, and several cases rest on that.
 */
import { ManualClock } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Desktop } from "./people/desktop.js";
import { Phone } from "./people/phone.js";
import { RelayHost } from "./people/relayHost.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

const clock = new ManualClock();
let relay: RelayHost;
let desktop: Desktop;
let phone: Phone;

beforeEach(async () => {
  relay = await RelayHost.open(clock.now);
  desktop = new Desktop(relay, clock);
  phone = new Phone(relay, "phone");
  phone.connect();
  await wait(3);
  // The pin borrows its remaining fields from the live note. The wait after it gives the phone and
  // the main window time to hear of it before a test begins.
  desktop.board.session.operations.setDocument((document) => ({
    ...document,
    pins: [{ ...document.live, id: "pin", text: "Milk" }],
  }));
  await wait(1);
});
afterEach(async () => {
  // A test may have closed a window already; closing it again changes nothing.
  desktop.crash();
  await relay.close();
});

/** All that is sent arrives. */
async function wait(seconds: number): Promise<void> {
  // Steps of 100 ms: wait(1.1) makes eleven rounds that deliver first and advance afterwards. What
  // the last advance sets off stays undelivered until somebody delivers again.
  for (const end = clock.now() + seconds * 1000; clock.now() < end; clock.advance(100))
    for (let isBusy = true; isBusy; ) {
      // News may make a window send something to the relay, so delivering any sets isBusy again
      // and the relay gets another turn before time moves on.
      isBusy = await relay.deliver();
      for (const window of [desktop.main, desktop.board])
        for (; window.hasNews; isBusy = true) window.deliverNews();
    }
}

/**
 * Joining the pins shows a lost or doubled one too: two copies read "Milk|Milk", and no pin gives
 * an empty text.
 */
const readPin = ({ document }: { document: { pins: readonly { text: string }[] } }) =>
  document.pins.map(({ text }) => text).join("|");

function write(text: string): void {
  desktop.board.session.operations.setDocument((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({ ...pin, text, updatedAt: clock.now() })),
  }));
}

/** Who speaks for a window that is gone hears half a second late that it is open again. */
function hearLate(window: "main" | "board"): void {
  // Windows look up request at the moment they call it, so replacing it also reaches windows that
  // are already open, though not a holder who asked before. The new holder is granted at once, and
  // for 500 ms the former one doesn't know it. Nothing has to be undone, as the next test gets new
  // locks.
  const lock = desktop.locks[window];
  const { request } = lock;
  lock.request = (manner, granted, displaced) =>
    request(manner, granted, displaced && (() => void clock.after(500, displaced)));
}

async function reopenBoard(): Promise<void> {
  desktop.board.close();
  await wait(1);
  // No wait follows, so the caller decides which window hears what first.
  desktop.board.open();
}

test.each<[string, () => Promise<void>]>([
  [
    "has lost its connection since",
    async () => {
      desktop.main.close();
      desktop.board.cut();
      await wait(10);
      write("Milk and eggs");
    },
  ],
  [
    "had asked it to send a change",
    async () => {
      await reopenBoard();
      write("Milk and eggs");
      // The windows hear of the relay, and not of each other.
      while (await relay.deliver());
      // The board's news still stands in the main window's queue. A closed window delivers none,
      // so the change never gets through this way.
      desktop.main.close();
    },
  ],
  [
    "had given it a change that the relay hasn't heard of",
    async () => {
      await reopenBoard();
      write("Milk and eggs");
      // The main window hears the change, then the board hears whatever came back. The relay gets
      // no turn in between.
      while (desktop.main.hasNews) desktop.main.deliverNews();
      while (desktop.board.hasNews) desktop.board.deliverNews();
      desktop.main.close();
    },
  ],
  [
    "had given it the first half of a change",
    async () => {
      await relay.stop(true);
      await wait(10);
      write("Milk eggs");
      await wait(1);
      // Closing comes straight after this, so the main window has been given "Milk eggs" but not
      // the text that replaces it.
      write("Milk and eggs");
      desktop.main.close();
      await relay.start();
      phone.connect();
    },
  ],
])("a pin board whose main window is closed goes on when it %s", async (_, leaveAlone) => {
  await leaveAlone();
  await wait(20);
  expect(readPin(phone.client!)).toBe("Milk and eggs");
  phone.client!.edit((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({ ...pin, text: `${pin.text}!`, updatedAt: clock.now() })),
  }));
  await wait(1);
  expect(readPin(desktop.board.session.getState())).toBe("Milk and eggs!");

  desktop.main.open();
  await wait(10);
  const everybody = [phone.client!, desktop.main.session.getState(), desktop.board.session.getState()];
  expect(everybody.map(readPin)).toEqual(everybody.map(() => "Milk and eggs!"));
});

test("who wants no other devices finds in the main window what he writes on the pin board, also while that is closed", async () => {
  const stayAlone = () => {
    for (const { session } of [desktop.main, desktop.board]) session.setOptions({ enabled: false });
  };
  stayAlone();
  write("Milk and eggs");
  await wait(5);
  expect(readPin(desktop.main.session.getState())).toBe("Milk and eggs");
  desktop.main.close();
  await wait(20);
  write("Milk, eggs and rye");
  await wait(5);
  expect(readPin(phone.client!)).toBe("Milk");
  desktop.main.open();
  // Opening made a new session, so the option is set on it again before any time passes.
  stayAlone();
  await wait(5);
  expect(readPin(desktop.main.session.getState())).toBe("Milk, eggs and rye");
});

test.each([1, 1.1])(
  "a main window opened %s seconds after the relay came back connects, though the pin board hears late of it",
  async (seconds) => {
    // Has to be in place before the main window closes, so that a later request of the board for
    // its lock carries the late callback. The two spans tested differ by one step of wait.
    hearLate("main");
    await relay.stop(true);
    await wait(10);
    write("Milk and eggs");
    desktop.main.close();
    await relay.start();
    phone.connect();
    await wait(seconds);
    desktop.main.open();
    await wait(20);
    const everybody = [phone.client!, desktop.main.session.getState(), desktop.board.session.getState()];
    expect(everybody.map(readPin)).toEqual(everybody.map(() => "Milk and eggs"));
    expect(desktop.main.session.getState().status).toBe("connected");
  },
);

/** The windows hear of the relay, and not of each other. */
async function waitApart(milliseconds: number): Promise<void> {
  // waitApart(450) makes five steps of 90 ms and ends 50 ms short of the delay in hearLate.
  for (const end = clock.now() + milliseconds; clock.now() < end; clock.advance(90))
    while (await relay.deliver());
}

test("what is written on a pin board that is opened for a moment stays, though the main window was about to finish for it", async () => {
  write("Milk and eggs");
  desktop.board.close();
  // The room has a deletion of which the board has yet to hear.
  phone.client!.edit((document) => ({
    ...document,
    pins: [...document.pins, { ...document.live, id: "tea" }],
  }));
  await wait(1);
  // "tea" was added last, so it is at index 1 and the pin under test stays at index 0.
  phone.client!.deletePin(phone.client!.document.pins[1]!, clock.now());
  await wait(4.8);
  // This is 5.8 s after the board closed. It opens, writes and closes with no delivery in between,
  // and the main window hears of none of it before wait(20).
  desktop.board.open();
  write("Milk, eggs and rye");
  desktop.board.close();
  await waitApart(450);
  desktop.board.open();
  await wait(20);
  expect(readPin(phone.client!)).toBe("Milk, eggs and rye");
});

test("a pin board that is opened again connects, though the main window hears late of it and speaks for it", async () => {
  hearLate("board");
  write("Milk and eggs");
  desktop.board.close();
  await wait(5.7);
  desktop.board.open();
  // A holder displaced by the opening is told after 500 ms, which falls in the first step of
  // wait(20).
  await waitApart(450);
  await wait(20);
  expect(desktop.board.session.getState().status).toBe("connected");
  expect(readPin(phone.client!)).toBe("Milk and eggs");
});
