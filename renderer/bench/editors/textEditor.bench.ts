/*
 * Compares costs of the text editor with each other, so that the limits are ratios and not
 * milliseconds, which differ between computers. The page under test does the timing itself and
 * offers it as window.measurements; the tests here choose sizes, throw away warm-up runs and
 * compare medians. They share one page, and whatever types or changes text first opens a note of
 * its own.
 */
import { median, type PageServer, ratio } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { serveRenderer } from "../../test/pages/browser.js";

let pages: PageServer;
let page: Page;

beforeAll(async () => {
  pages = await serveRenderer("bench/editors/textEditor.html");
  page = await pages.open();
  // The page's script sets this object when it has run, and no test can call it sooner.
  await page.waitForFunction(() => window.measurements);
});
afterAll(() => pages.close());

async function keystroke(
  characters: number,
  { isLeftToBrowser = false, isOneParagraph = false } = {},
): Promise<number> {
  await page.evaluate(([count, isOne]) => window.measurements.open(count, isOne), [
    characters,
    isOneParagraph,
  ] as const);
  // Has to follow open, as it closes the controller that open made. It also empties the list of
  // times, so the count below still starts at zero.
  if (isLeftToBrowser) await page.evaluate(() => window.measurements.leaveToBrowser());
  for (let i = 0; i < 60; i++) await page.keyboard.press("e");
  const times = await page.evaluate(() => window.measurements.keystrokes);
  // Fails if a key press caused no input event, which would otherwise go unnoticed in the median.
  expect(times).toHaveLength(60);
  // The first 20 presses are warm-up, which leaves 40 times for the median.
  return median(times.slice(20));
}

it("a keystroke in a long note costs little more than in a short one", async () => {
  // Thrown away, so that the short note, measured first, does not bear the cost of code running
  // for the first time.
  await keystroke(500);
  const short = await keystroke(500);
  const long = await keystroke(50_000);
  expect(ratio("keystroke, 50,000 against 500 characters", long, short, 5)).toBeLessThanOrEqual(5);
});

it("a keystroke in a long note costs little more than the browser alone needs for it", async () => {
  await keystroke(95_000);
  // The same page and keys, but each input event then only forces a layout, without an update of
  // the editor.
  const alone = await keystroke(95_000, { isLeftToBrowser: true });
  const edited = await keystroke(95_000);
  const value = ratio("keystroke in 95,000 characters, editor against browser alone", edited, alone, 2);
  expect(value).toBeLessThanOrEqual(2);
});

it("a keystroke in a paragraph without an end costs little more than in as many lines", async () => {
  // The page puts a space in place of each line break, so both texts have the same length and
  // differ only in their paragraphs.
  const paragraph = await keystroke(95_000, { isOneParagraph: true });
  const lines = await keystroke(95_000);
  const value = ratio("keystroke in 95,000 characters, one paragraph against lines", paragraph, lines, 3);
  expect(value).toBeLessThanOrEqual(3);
});

it("the echo of the editor's own change costs next to nothing", async () => {
  const { echo, outside } = await page.evaluate(() => {
    window.measurements.open(50_000);
    const repeat = (action: () => number) => Array.from({ length: 30 }, action);
    // Both functions can be passed on bare because neither uses this. An echo types its letter
    // before the clock starts, so only handing the editor's own report back to it is timed.
    return { echo: repeat(window.measurements.echo), outside: repeat(window.measurements.changeFromOutside) };
  });
  const value = ratio("echo against a change from outside", median(echo), median(outside), 0.2);
  expect(value).toBeLessThanOrEqual(0.2);
});

it("showing twice as many marked lines takes twice as long", async () => {
  const { once, twice } = await page.evaluate(() => {
    const render = (lines: number) => Array.from({ length: 20 }, () => window.measurements.render(lines));
    // A warm-up whose times are dropped. Work in proportion to the lines would give a ratio of 2,
    // and the limit of 3 leaves room for noise.
    render(2000);
    return { once: render(2000), twice: render(4000) };
  });
  const value = ratio("4,000 against 2,000 lines", median(twice), median(once), 3);
  expect(value).toBeLessThanOrEqual(3);
});

it("a letter costs a preview far less than to be shown", async () => {
  const runs = await page.evaluate(() => Array.from({ length: 10 }, () => window.measurements.preview(1000)));
  const of = (key: "shown" | "changed") => median(runs.map((run) => run[key]));
  const value = ratio("a letter against a preview of 1,000 lines", of("changed"), of("shown"), 0.5);
  expect(value).toBeLessThanOrEqual(0.5);
});

it("a board with twice as many pins takes about twice as long to open", async () => {
  const { few, many } = await page.evaluate(async () => {
    const few: number[] = [];
    const many: number[] = [];
    for (let run = 0; run < 5; run++) {
      // Each board is closed and removed before the promise resolves, so the next one does not
      // share the page with it. Both sizes include the same wait of four frames.
      few.push(await window.measurements.openBoard(200));
      many.push(await window.measurements.openBoard(400));
    }
    return { few, many };
  });
  const value = ratio("400 against 200 read-only editors", median(many), median(few), 3);
  expect(value).toBeLessThanOrEqual(3);
});
