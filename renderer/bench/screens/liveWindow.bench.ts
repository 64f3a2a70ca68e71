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
const NOTE = "An ordinary line of a note, about as long as people write them.\n".repeat(8);

declare global {
  interface Window {
    keystrokes: number[];
  }
}

const open = (path: string): Promise<Page> => pages.open(path, { width: 484, height: 638 });

/** Milliseconds from each key to the frame that shows it. */
async function typeInto(page: Page): Promise<number[]> {
  await page.bringToFront();
  await page.evaluate(() => {
    window.keystrokes = [];
  });
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press("e");
    await page.waitForFunction((count) => window.keystrokes.length > count, key);
  }
  return page.evaluate(() => window.keystrokes);
}

function watchKeys(page: Page): Promise<void> {
  return page.evaluate(() => {
    const shown = new MessageChannel();
    let pressedAt = 0;
    shown.port1.onmessage = () => window.keystrokes.push(performance.now() - pressedAt);
    const press = () => {
      pressedAt = performance.now();
      requestAnimationFrame(() => shown.port2.postMessage(null)); // right after the frame
    };
    addEventListener("keydown", press, { capture: true });
  });
}

it("a keystroke in the whole window is on the screen about as soon as in the bare editor", async () => {
  const bare = await open("bench/editors/textEditor.html");
  await bare.waitForFunction(() => window.measurements);
  await bare.evaluate((length) => window.measurements.open(length), NOTE.length);
  const whole = await open("index.html");
  await whole.getByRole("button", { name: "Use without pairing" }).click();
  await whole.locator("[role=textbox]:focus").waitFor();
  await whole.keyboard.insertText(NOTE);
  await Promise.all([watchKeys(bare), watchKeys(whole)]);

  // In turns, so that whatever else the computer does slows both.
  const times: { bare: number[]; whole: number[] } = { bare: [], whole: [] };
  await typeInto(bare);
  await typeInto(whole);
  for (let round = 0; round < ROUNDS; round++) {
    times.bare.push(...(await typeInto(bare)));
    times.whole.push(...(await typeInto(whole)));
  }
  const middle = (values: number[]) => median(values.toSorted((left, right) => left - right));
  const value = ratio(
    "keystroke to frame, whole window against bare editor",
    middle(times.whole),
    middle(times.bare),
    1.5,
  );
  expect(value).toBeLessThanOrEqual(1.5);
});
