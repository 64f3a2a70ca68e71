/*
 * Measures how the cost of a pin board grows with its number of pins. Opening, panning, pressing,
 * zooming and searching run in a real browser, while arranging and content keys run in this
 * process. Nearly all the tests divide a larger or repeated job by a smaller or first one, so that
 * the limit depends little on how fast the machine is. The browser tests share one page and
 * replace its board through `openBoard`, so they have to run one after another.
 */
import { measure, median, ratio } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { arrangePinsToFit } from "../../src/screens/board/geometry/arrange.js";
import { computePinContentKey, trimPinForDisplay } from "../../src/screens/board/geometry/contentKey.js";
import { createPin } from "../../test/screens/board/createPin.js";
import { type ReleasedPages, serveReleasedPages } from "../serveReleasedPages.js";

const BOARD = "test/pages/board.html";
const COLORS = ["default", "yellow", "green", "blue"] as const;

/**
 * The same count gives the same board: colours repeat every four pins, and `updatedAt` falls by
 * one per pin, from 1,000,000 for `pin-0` to 998,001 for the last of 2,000.
 */
const createPins = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    createPin(`pin-${index}`, `Note ${index}\n${"An ordinary line of a note.\n".repeat(4)}`, {
      color: COLORS[index % COLORS.length]!,
      updatedAt: 1_000_000 - index,
    }),
  );

let pages: ReleasedPages;
let page: Page;
beforeAll(async () => {
  pages = await serveReleasedPages([BOARD]);
  page = await pages.open(BOARD, { width: 1200, height: 800 });
  // The page's own script sets `window.board`, and `openBoard` would fail if it ran earlier.
  await page.waitForFunction(() => window.board);
});
afterAll(() => pages.close());

/** Opens a board of so many pins; returns the milliseconds until it is on the screen. */
function openBoard(count: number): Promise<number> {
  return page.evaluate(async (pins) => {
    localStorage.clear();
    // A frame callback runs before the browser computes style, layout and paint. A message posted
    // from it arrives as a task of its own afterwards, so the time includes that work.
    const shown = new MessageChannel();
    // The clock starts inside the page, when the pins have already been handed over: their
    // transfer isn't counted.
    const start = performance.now();
    window.board.open(pins);
    return new Promise<number>((done) => {
      shown.port1.onmessage = () => done(performance.now() - start);
      requestAnimationFrame(() => shown.port2.postMessage(null)); // right after the frame
    });
  }, createPins(count));
}

/** A place between the cards, where a press moves the board and not a card. */
const findGround = () =>
  page.evaluate(() => {
    const cards = document.querySelector("[data-pin-id]")!.parentElement!;
    const surface = cards.parentElement!.parentElement!;
    // Searches upwards from the bottom in steps of 4 px, in the left half only. `pan` goes up to
    // 232 px right and 87 px up from here, so from x below 600 and y above 100 it stays inside the
    // window of 1200 by 800.
    for (let y = innerHeight - 20; y > 100; y -= 4)
      for (let x = 20; x < innerWidth / 2; x += 4) {
        const target = document.elementFromPoint(x, y);
        if (target && surface.contains(target) && !target.closest("[data-pin-id]")) return [x, y] as const;
      }
    throw new Error("The cards leave no ground free.");
  });

/** Milliseconds that the page takes for each frame in which the board is moved by the pointer. */
async function pan(): Promise<number[]> {
  await page.evaluate(() => {
    const shown = new MessageChannel();
    let movedAt = 0;
    const frames: number[] = [];
    shown.port1.onmessage = () => frames.push(performance.now() - movedAt);
    const move = () => {
      movedAt = performance.now();
      requestAnimationFrame(() => shown.port2.postMessage(null));
    };
    // Kept on `window` because a later `evaluate` has to reach them. A function can't be returned
    // to the test, and the listener can be removed only with the same `move`.
    Object.assign(window, { frames, endPan: () => removeEventListener("pointermove", move, true) });
    // Capturing on the window starts the clock before handlers further down the tree, so their
    // work is part of the frame's time.
    addEventListener("pointermove", move, true);
  });
  const [x, y] = await findGround();
  await page.mouse.move(x, y);
  await page.mouse.down();
  for (let step = 0; step < 60; step++) {
    // The offset grows to 232 px right and 87 px up at step 29, then jumps back to the start at
    // step 30 for a second stroke.
    await page.mouse.move(x + 8 * (step % 30), y - 3 * (step % 30));
    // Without this wait several movements could fall into one frame, and `movedAt` would hold only
    // the last of them.
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  await page.mouse.up();
  return page.evaluate(() => {
    const { frames, endPan } = window as unknown as { frames: number[]; endPan: () => void };
    endPan();
    return frames;
  });
}

it("cards that are out of sight cost nothing while the board is moved", async () => {
  const times: Record<number, number[]> = { 200: [], 2000: [] };
  // The sizes take turns, so that a machine that slows down during the test affects both alike.
  for (let round = 0; round < 5; round++)
    for (const count of [200, 2000]) {
      await openBoard(count);
      await page.waitForTimeout(300); // until the cards in sight have their content
      times[count]!.push(...(await pan()));
    }
  const value = ratio(
    "a frame of panning, 2,000 against 200 pins",
    median(times[2000]!),
    median(times[200]!),
    2,
  );
  expect(value).toBeLessThanOrEqual(2);
});

it("a press on the board has the browser work out the style of no card", async () => {
  const browser = await page.context().newCDPSession(page);
  await browser.send("Performance.enable");
  const press = async (count: number) => {
    await openBoard(count);
    await page.waitForTimeout(300);
    await page.mouse.move(...(await findGround()));
    const readStyleTime = async () => {
      const { metrics } = await browser.send("Performance.getMetrics");
      // The browser reports a running total in seconds. Only the difference between two readings,
      // here in milliseconds, belongs to the presses.
      return metrics.find(({ name }) => name === "RecalcStyleDuration")!.value * 1000;
    };
    const before = await readStyleTime();
    for (let times = 0; times < 20; times++) {
      await page.mouse.down();
      // Lets the style for the pressed state be computed before the release, which could otherwise
      // undo it within the same frame.
      await page.evaluate(() => new Promise(requestAnimationFrame));
      await page.mouse.up();
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
    return (await readStyleTime()) - before;
  };
  // The elements are awaited in order, so the small board is finished before the large one
  // replaces it on the shared page.
  const [few, many] = [await press(200), await press(2000)];
  expect(ratio("style in 20 presses, 2,000 against 200 pins, ms", many, few, 3)).toBeLessThanOrEqual(3);
});

it("zooming and panning touch no card", async () => {
  await openBoard(2000);
  await page.waitForTimeout(300);
  await page.mouse.move(...(await findGround())); // a card lights up below the pointer
  const writes = await page.evaluate(() => {
    const seen = { count: 0 };
    // `closest` begins at the target itself, so attributes written on a card or inside it count,
    // while those on the element that holds the cards don't.
    new MutationObserver((records) => {
      for (const { target } of records) if ((target as Element).closest("[data-pin-id]")) seen.count++;
    }).observe(document.body, { subtree: true, attributes: true });
    Object.assign(window, { seen });
    return seen.count;
  });
  expect(writes).toBe(0);
  // Ten events of 60 are followed by ten of -60, so the deltas add up to zero after every twenty
  // and the zoom turns round ten times or so.
  for (let event = 0; event < 100; event++) await page.mouse.wheel(0, event % 20 < 10 ? 60 : -60);
  await pan();
  const seen = await page.evaluate(() => (window as unknown as { seen: { count: number } }).seen.count);
  console.log(`writes on cards in 100 wheel events and 60 movements: ${seen} (at most 0)`);
  expect(seen).toBe(0);
});

/** Milliseconds from the first letter of a search to the frame that shows it. */
async function beginSearch(count: number): Promise<number> {
  await openBoard(count);
  await page.getByRole("button", { name: "Search saved pins" }).click();
  await page.waitForTimeout(300); // until the cards in sight have their content
  await page.evaluate(() => {
    const shown = new MessageChannel();
    const typed = new Promise<number>((done) => {
      const press = () => {
        const pressedAt = performance.now();
        shown.port1.onmessage = () => done(performance.now() - pressedAt);
        requestAnimationFrame(() => shown.port2.postMessage(null));
      };
      addEventListener("keydown", press, { capture: true, once: true });
    });
    // The promise is stored and not returned: `evaluate` would wait for it, and the key is pressed
    // only afterwards.
    Object.assign(window, { typed });
  });
  await page.keyboard.press("n");
  return page.evaluate(() => (window as unknown as { typed: Promise<number> }).typed);
}

it("the first letter of a search shows as soon on a full board as on one of a few pins", async () => {
  const times: Record<number, number[]> = { 20: [], 300: [] };
  // A first run whose time is dropped, so that one-time costs such as compiling the code don't
  // fall on the first sample.
  await beginSearch(300);
  for (let round = 0; round < 9; round++)
    for (const count of [20, 300]) times[count]!.push(await beginSearch(count));
  const name = "the first letter of a search, 300 against 20 pins";
  expect(ratio(name, median(times[300]!), median(times[20]!), 2)).toBeLessThanOrEqual(2);
});

it("a board of ten times as many pins opens in about ten times the time", async () => {
  const times: Record<number, number[]> = { 200: [], 2000: [] };
  await openBoard(2000);
  for (let round = 0; round < 5; round++)
    for (const count of [200, 2000]) times[count]!.push(await openBoard(count));
  // Ten times the pins may take twelve times as long: if 200 open in 30 ms, 2,000 have up to 360
  // ms.
  const value = ratio(
    "opening a board, 2,000 against 200 pins",
    median(times[2000]!),
    median(times[200]!),
    12,
  );
  expect(value).toBeLessThanOrEqual(12);
});

it("arranging twice as many pins tries four times as many places", async () => {
  const arrange = (count: number) => {
    const pins = createPins(count);
    return measure(15, () => arrangePinsToFit(pins, new Map(), 1200, 770));
  };
  await arrange(1000);
  const few = await arrange(500);
  // Quadratic growth gives 4 for a doubling, and 4.5 leaves room for noise. Cubic growth would
  // give 8 and fail.
  const value = ratio("arranging 1,000 against 500 pins", median(await arrange(1000)), median(few), 4.5);
  expect(value).toBeLessThanOrEqual(4.5);
});

it("the content of pins that stay is looked at once", async () => {
  const times: { first: number[]; second: number[] } = { first: [], second: [] };
  for (let round = 0; round < 15; round++) {
    // New pin objects in each round make the first look a real one. The second gets the same
    // objects and may take a twentieth of the time, which needs results kept from the first.
    const pins = createPins(2000);
    const look = () => {
      for (const pin of pins) computePinContentKey(trimPinForDisplay(pin));
    };
    times.first.push(...(await measure(1, look, 0)));
    times.second.push(...(await measure(1, look, 0)));
  }
  const value = ratio("content keys of 2,000 pins, again", median(times.second), median(times.first), 0.05);
  expect(value).toBeLessThanOrEqual(0.05);
});
