/*
 * Measures in a browser what drawing costs: a stroke on a sparse and on a full note, a step of
 * dragging many strokes, and how often a gesture calls the host. The tests share one page and one
 * debugging session, opened once, and each starts from an empty note. The first two send pointer
 * input through the session and subtract two readings of the main thread's work, while the third
 * dispatches its events inside the page.
 */
import { median, type PageServer, ratio } from "@vantorel/testing";
import type { CDPSession, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { drawing } from "../../test/editors/drawing/exampleDrawings.js";
import { aimPointer, openDrawingPage, type Place, serveRenderer } from "../../test/pages/browser.js";

let server: PageServer;
let page: Page;
let pointer: CDPSession;
beforeAll(async () => {
  server = await serveRenderer("test/pages/drawing.html");
  ({ page, pointer } = await openDrawingPage(server));
  // Has to come before the first getWork, which reads its metrics from this same session.
  await pointer.send("Performance.enable");
});
afterAll(() => server.close());
beforeEach(() => page.evaluate(() => window.showEmptyNote()));

/** Strokes of 60 points all over the note, some of them with erasures. */
const createStrokes = (count: number) =>
  Array.from({ length: count }, (_, index) => {
    // Strokes reach at most to about 0.91 across and 0.94 down, so all points stay between 0 and
    // 1. As 37 shares no factor with 100, places repeat only after 100 strokes: stroke 100 lies on
    // stroke 0.
    const left = ((index * 37) % 100) / 130;
    const top = ((index * 61) % 100) / 110;
    const places = Array.from({ length: 60 }, (_, point): [number, number] => [
      left + point / 400,
      top + Math.sin(point / 5) / 60 + 0.02,
    ]);
    // Point 20 of the stroke has this x, and its y is top + sin(4) / 60 + 0.02, about 0.007 from
    // top, so a radius of 0.01 reaches the line.
    const erasures = [{ id: "e", radius: 0.01, points: [{ x: left + 0.05, y: top }] }];
    return drawing(`d${index}`, places, index % 10 === 0 ? { width: 0.005, erasures } : { width: 0.005 });
  });

/** Milliseconds that the page's main thread has worked, script, layout and painting included. */
async function getWork(): Promise<number> {
  const { metrics } = await pointer.send("Performance.getMetrics");
  // The metric is a running total in seconds, so only the difference between two readings tells
  // what something took.
  return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
}

/** What it works while a stroke grows. */
async function measureStroke(): Promise<number> {
  const places = Array.from({ length: 60 }, (_, index): Place => [40 + 5 * index, 200 + (index % 20)]);
  const send = await aimPointer(page, pointer);
  await send("mousePressed", places[0]!);
  // The press and nine moves go uncounted, so the readings enclose 50 moves of a stroke already
  // under way. The release stays outside them too.
  for (const place of places.slice(1, 10)) await send("mouseMoved", place);
  const before = await getWork();
  for (const place of places.slice(10)) await send("mouseMoved", place);
  const work = (await getWork()) - before;
  await send("mouseReleased", places.at(-1)!);
  return work;
}

test("drawing on a full note takes no more work than on an almost empty one", async () => {
  const work: Record<number, number[]> = { 5: [], 500: [] };
  for (let round = 0; round < 5; round++)
    for (const count of [5, 500]) {
      await page.evaluate((list) => window.page.setDrawings(() => list), createStrokes(count));
      // The first stroke after the drawings are replaced is thrown away. Taking 5 and 500 in turns
      // spreads slow spells of the computer over both.
      await measureStroke();
      work[count]!.push(await measureStroke());
    }
  const [few, many] = [5, 500].map((count) => median(work[count]!)) as [number, number];
  expect(
    ratio("a stroke on a note with 500 strokes against 5, in ms of work", many, few, 1.5),
  ).toBeLessThanOrEqual(1.5);
});

test("a step of a drag with 1,000 strokes takes a fraction of drawing them", async () => {
  const idle = await getWork();
  await page.evaluate((list) => window.page.setDrawings(() => list), createStrokes(1000));
  const drawn = (await getWork()) - idle;
  await page.getByRole("button", { name: "Select drawings" }).click();
  const send = await aimPointer(page, pointer);
  // The path runs around (200, 200), where the drag below takes hold.
  const corners: Place[] = [
    [20, 5],
    [420, 20],
    [420, 400],
    [3, 400],
    [3, 20],
  ];
  await send("mousePressed", corners[0]!);
  for (const corner of corners.slice(1)) await send("mouseMoved", corner);
  await send("mouseReleased", corners.at(-1)!);
  await send("mousePressed", [200, 200]);
  await send("mouseMoved", [210, 210]);
  // The drag's first move is left out. The 20 steps after it go one pixel each, and their mean is
  // compared with drawing all strokes once.
  const before = await getWork();
  for (let step = 1; step <= 20; step++) await send("mouseMoved", [210 + step, 210]);
  const moved = ((await getWork()) - before) / 20;
  await send("mouseReleased", [230, 210]);
  expect(ratio("a step of 1,000 strokes against drawing them", moved, drawn, 0.3)).toBeLessThanOrEqual(0.3);
});

test("a second of 1000 events reaches the host at most 21 times, and once more at its end", async () => {
  const calls = await page.evaluate(async () => {
    const canvas = document.querySelector("#note > div")!;
    const { left, top } = canvas.getBoundingClientRect();
    const send = (type: string, index: number) =>
      canvas.dispatchEvent(
        new PointerEvent(type, {
          bubbles: true,
          cancelable: true,
          pointerId: 1,
          clientX: left + 50 + 0.3 * index,
          clientY: top + 100 + 50 * Math.sin(index / 50),
        }),
      );
    const start = performance.now();
    send("pointerdown", 0);
    for (let index = 1; index <= 1000; index++) {
      // Event 300 goes out no sooner than 300 ms after the start. When a timer fires late, the
      // events already due follow without a wait, so the gesture keeps to its second.
      while (performance.now() < start + index) await new Promise((resolve) => setTimeout(resolve));
      send("pointermove", index);
    }
    const previews = window.page.calls.filter((call) => call === "change").length;
    send("pointerup", 1000);
    // Dispatching runs the listeners before it returns, so this counts only calls made during the
    // pointerup itself.
    return [previews, window.page.calls.filter((call) => call === "change").length - previews];
  });
  console.log(`calls to the host in a gesture of one second: ${calls[0]} (at most 21) and the result`);
  expect(calls[0]).toBeLessThanOrEqual(21);
  expect(calls[1]).toBe(1);
});
