/*
 * Measures the whole window in use: how much work scrolling takes in a long note against a short
 * one, and how soon a key shows on the screen against the bare editor. Pages open at the same
 * size, and the two sides of a comparison take turns over several rounds after a warm-up. Typing
 * is timed inside the page by listeners that watchKeys installs, so it has to run before typeInto;
 * scrolling is read from the browser's own metrics.
 */
import { median, ratio } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type ReleasedPages, serveReleasedPages } from "../serveReleasedPages.js";

let pages: ReleasedPages;
beforeAll(async () => {
  pages = await serveReleasedPages(["index.html", "bench/editors/textEditor.html"]);
});
afterAll(() => pages.close());

const ROUNDS = 5;
const KEYS = 20;
const TURNS = 20;
const LINE = "An ordinary line of a note, about as long as people write them.\n";

declare global {
  interface Window {
    keystrokes: number[];
  }
}

const open = (path: string): Promise<Page> => pages.open(path, { width: 484, height: 638 });

/** The live note with so many lines, the caret behind them and the pointer over them. */
async function openNote(lines: number): Promise<Page> {
  const page = await open("index.html");
  await page.getByRole("button", { name: "Use without pairing" }).click();
  // The text below goes to whatever has the focus, so the editor must have it first.
  await page.locator("[role=textbox]:focus").waitFor();
  await page.keyboard.insertText(LINE.repeat(lines));
  await page.mouse.move(200, 300);
  return page;
}

/** Milliseconds from each key to the frame that shows it. */
async function typeInto(page: Page): Promise<number[]> {
  // Browsers hold back animation frames in a page that is not in front, and the times depend on
  // those frames.
  await page.bringToFront();
  await page.evaluate(() => {
    window.keystrokes = [];
  });
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press("e");
    // Waits for the time of this key before pressing the next: for key 0 until the list has one
    // entry. Otherwise a second press would overwrite pressedAt before the first was measured.
    await page.waitForFunction((count) => window.keystrokes.length > count, key);
  }
  return page.evaluate(() => window.keystrokes);
}

function watchKeys(page: Page): Promise<void> {
  return page.evaluate(() => {
    // A message posted from a frame callback arrives as a task of its own, after that callback, so
    // the time takes in more than the wait for the frame.
    const shown = new MessageChannel();
    let pressedAt = 0;
    shown.port1.onmessage = () => window.keystrokes.push(performance.now() - pressedAt);
    const press = () => {
      pressedAt = performance.now();
      requestAnimationFrame(() => shown.port2.postMessage(null)); // right after the frame
    };
    // Capturing on the window starts the clock before listeners further down the page handle the
    // key, so their work counts.
    addEventListener("keydown", press, { capture: true });
  });
}

/** Milliseconds that the page works for a turn of the wheel. */
async function scroll(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable");
  const getWork = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  };
  const before = await getWork();
  for (let turn = 0; turn < TURNS; turn++) {
    // Down and up by the same 60 pixels, so 20 turns do not wander through the note.
    await page.mouse.wheel(0, turn % 2 === 0 ? 60 : -60);
    // A frame between turns keeps the browser from merging several of them into one.
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  const work = ((await getWork()) - before) / TURNS;
  await session.detach();
  return work;
}

it("a long note scrolls as easily as a short one", async () => {
  const windows = await Promise.all([40, 1400].map(openNote));
  const work = windows.map((): number[] => []);
  // One uncounted pass for each window before the rounds begin.
  for (const page of windows) await scroll(page);
  for (let round = 0; round < ROUNDS; round++)
    for (const [index, page] of windows.entries()) {
      await page.bringToFront();
      work[index]!.push(await scroll(page));
    }
  const [short, long] = work.map(median) as [number, number];
  expect(ratio("a turn of the wheel, 1,400 against 40 lines", long, short, 2.5)).toBeLessThanOrEqual(2.5);
});

it("a keystroke in the whole window is on the screen about as soon as in the bare editor", async () => {
  const bare = await open("bench/editors/textEditor.html");
  await bare.waitForFunction(() => window.measurements);
  // As many characters as the eight lines that the whole window gets below, so both hold the same
  // amount of text.
  await bare.evaluate((length) => window.measurements.open(length), 8 * LINE.length);
  const whole = await openNote(8);
  await Promise.all([watchKeys(bare), watchKeys(whole)]);

  // In turns, so that whatever else the computer does slows both.
  const times: { bare: number[]; whole: number[] } = { bare: [], whole: [] };
  // These times are dropped. The rounds then give 5 times 20 keys, so each median is taken over
  // 100 times.
  await typeInto(bare);
  await typeInto(whole);
  for (let round = 0; round < ROUNDS; round++) {
    times.bare.push(...(await typeInto(bare)));
    times.whole.push(...(await typeInto(whole)));
  }
  const value = ratio(
    "keystroke to frame, whole window against bare editor",
    median(times.whole),
    median(times.bare),
    1.5,
  );
  expect(value).toBeLessThanOrEqual(1.5);
});
