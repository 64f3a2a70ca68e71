import { join } from "node:path";
import { chromiumPath, median, ratio, temporaryFolder } from "@vantorel/testing";
import { type Browser, chromium, type Page } from "playwright-core";
import { build, type PreviewServer, preview } from "vite";
import { afterAll, beforeAll, expect, it } from "vitest";

// The pages as they are released: a server for development makes the whole window many times slower.
const root = join(import.meta.dirname, "../..");
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let server: PreviewServer;
let browser: Browser;

beforeAll(async () => {
  process.env.NODE_ENV = "production"; // for tests React is built with all its warnings
  folder = await temporaryFolder();
  const input = ["index.html", "bench/editors/textEditor.html"].map((page) => join(root, page));
  const outDir = folder.path;
  const configFile = join(root, "vite.config.ts");
  await build({
    configFile,
    logLevel: "error",
    build: { outDir, emptyOutDir: true, rollupOptions: { input } },
  });
  server = await preview({
    configFile,
    logLevel: "error",
    build: { outDir },
    preview: { host: "127.0.0.1", port: 0, strictPort: false },
  });
  browser = await chromium.launch({ executablePath: chromiumPath(), args: ["--disable-gpu"] });
});
afterAll(async () => {
  await browser.close();
  await server.close();
  await folder.remove();
});

const ROUNDS = 5;
const KEYS = 20;
const NOTE = "An ordinary line of a note, about as long as people write them.\n".repeat(8);

declare global {
  interface Window {
    keystrokes: number[];
  }
}

async function open(path: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 484, height: 638 } });
  await page.goto(new URL(path, server.resolvedUrls!.local[0]).href);
  return page;
}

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
