/*
 * Checks in a real browser that drawings stay with the text of a long note while it scrolls. The
 * server and the page are opened once for all tests, and each test starts by putting an empty note
 * on that page. Notes of 60 lines make the text higher than its region, so that there is something
 * to scroll.
 */
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { openEditorsPage, serveRenderer } from "../../pages/browser.js";

let server: PageServer;
let page: Page;
beforeAll(async () => {
  server = await serveRenderer("test/pages/editors.html");
  page = await openEditorsPage(server);
});
afterAll(() => server.close());
beforeEach(() => page.evaluate(() => window.showEmptyNote()));

it("drawings scroll with the text and are drawn where the text is", async () => {
  await page.evaluate(() => window.editors.receive({ text: "line\n".repeat(60) }));
  await page.getByLabel("Draw on pin").click();
  const region = page.locator("[data-scrollable]");
  const getScroll = () => region.evaluate((element) => element.scrollTop);
  // The region may already be scrolled at this point, so later positions are counted from here.
  const start = await getScroll();
  await page.mouse.move(200, 200);
  await page.mouse.wheel(0, 300);
  await expect.poll(getScroll).toBe(start + 300);
  await page.mouse.down();
  await page.mouse.move(300, 200, { steps: 5 });
  await page.mouse.up();
  const { x, y } = (await page.locator("[data-drawing-id] path").boundingBox())!;
  // Rounding to tens leaves room for the width of the stroke, whose outline starts a little before
  // the point that was pressed.
  expect([Math.round(x / 10) * 10, Math.round(y / 10) * 10]).toEqual([200, 200]);
  const [point] = await page.evaluate(() => window.editors.note().drawings[0]!.points);
  // Points are stored relative to the whole text, as fractions of 425 pixels. The press counts as
  // 170 plus what was scrolled, so y is above 1: (170 + 300) / 425 is about 1.1 even from a start
  // of 0.
  expect(Math.round(point!.y * 425)).toBe(170 + start + 300);
  await page.mouse.wheel(0, -100);
  await expect
    .poll(async () => (await page.locator("[data-drawing-id] path").boundingBox())!.y - y)
    .toBe(100);

  // With the tools put away the drawing lies between the pointer and the text.
  await page.getByLabel("Back to pin actions").click();
  // The stroke now lies 100 pixels lower than it was drawn, so this puts the pointer on the middle
  // of it.
  await page.mouse.move(x + 50, y + 102);
  await page.mouse.wheel(0, -50);
  await expect
    .poll(async () => (await page.locator("[data-drawing-id] path").boundingBox())!.y - y)
    .toBe(150);
});

it("drawings move in the same frame as the text, before scripts hear of the scrolling", async () => {
  const moved = await page.evaluate(async () => {
    const points = [
      { x: 0.2, y: 0.2 },
      { x: 0.5, y: 0.5 },
    ];
    const drawing = { id: "d", kind: "pen", points, color: "#FFFFFF", opacity: 1, width: 0.01 } as const;
    window.editors.receive({ text: "line\n".repeat(60), drawings: [drawing] });
    window.editors.editor.setScrollTop(0);
    // The callback of the first frame runs before that frame is painted, so only the second one
    // can be sure that the change was shown.
    const isShown = () =>
      new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    await isShown();
    const top = () => document.querySelector("[data-drawing-id]")!.getBoundingClientRect().top;
    const before = top();
    // Capturing at the window comes before the listeners of the elements inside, which therefore
    // never hear of the scrolling. A drawing that moves all the same isn't moved by them.
    window.addEventListener("scroll", (event) => event.stopImmediatePropagation(), { capture: true });
    document.querySelector("[data-scrollable]")!.scrollTop = 200;
    await isShown();
    return top() - before;
  });
  expect(moved).toBeCloseTo(-200, 0);
});

it("a long note at rest costs the browser no frames", async () => {
  await page.evaluate(() => window.editors.receive({ text: "line\n".repeat(60) }));
  // An animation still in effect would count here even if nothing visibly moved.
  expect(await page.evaluate(() => document.getAnimations().length)).toBe(0);
});
