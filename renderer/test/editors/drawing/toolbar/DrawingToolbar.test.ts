/*
 * Drives the drawing toolbar in a real browser page and checks which popups open and what the host
 * is told. One server and one page serve all the tests, and an empty note is shown before each.
 * The page records its calls in a list that the tests compare as a whole, so an extra call fails
 * as well as a missing one.
 */
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { openDrawingPage, serveRenderer } from "../../../pages/browser.js";

let server: PageServer;
let page: Page;
beforeAll(async () => {
  server = await serveRenderer("test/pages/drawing.html");
  ({ page } = await openDrawingPage(server));
});
afterAll(() => server.close());
beforeEach(() => page.evaluate(() => window.showEmptyNote()));

const press = (label: string) => page.getByRole("button", { name: label, exact: true }).click();
const popup = () => page.getByRole("dialog");
/**
 * Reading empties the list in the page, so a second read would return just what came after the
 * first.
 */
const getCalls = (): Promise<string[]> => page.evaluate(() => window.page.calls.splice(0));

it.each([
  ["Select drawings", []],
  ["Pen settings", ["Size", "Colour", "Opacity"]],
  ["Highlighter", ["Size", "Colour", "Opacity"]],
  ["Eraser", ["Size"]],
  ["Shapes", ["Shape", "Colour", "Opacity"]],
])("%s has the options %j", async (tool, options) => {
  await press(tool);
  expect(await page.locator("button[aria-expanded]").allTextContents()).toEqual(options);
});

it("one popup is open at a time, until its button, a tool or a press elsewhere closes it", async () => {
  await press("Opacity settings");
  await press("Colour settings");
  expect(await popup().getAttribute("aria-label")).toBe("Colour");
  await press("Colour settings");
  expect(await popup().count()).toBe(0);
  await press("Size settings");
  await press("Eraser");
  expect(await popup().count()).toBe(0);
  await page.getByRole("button", { name: "Size settings" }).press("Enter");
  expect(await popup().getAttribute("aria-label")).toBe("Eraser size");
  await page.mouse.click(5, 5);
  expect(await popup().count()).toBe(0);
  // Going from Opacity to Colour reports nothing of its own: the three pairs are the three times
  // that a popup appeared and went away.
  expect(await getCalls()).toEqual(Array(3).fill(["popup opened", "popup closed"]).flat());
});

it("a colour from the square counts as chosen when the pointer lets go, a recent one never", async () => {
  await press("Colour settings");
  await press("Use #5BC8FF");
  await press("Custom colour");
  const square = (await page.getByRole("slider").boundingBox())!;
  await page.mouse.move(square.x + 20, square.y + 20);
  await page.mouse.down();
  // The pointer leaves the square at its lower right corner, where the colour stops at hue 360
  // with full saturation, which is red. Neither the recent colour nor the moves add a commit.
  await page.mouse.move(square.x + square.width + 50, square.y + square.height + 50);
  await page.mouse.up();
  expect(await getCalls()).toEqual(["popup opened", "commit #FF0000"]);
  // Red is at the left edge too, but the marker stays at the pointer.
  const marker = (await page.getByRole("slider").locator("span").boundingBox())!;
  expect(Math.round(marker.x + marker.width / 2)).toBe(Math.round(square.x + square.width));
});

it("the keys change the sliders", async () => {
  await press("Opacity settings");
  await page.getByRole("slider").press("Home");
  expect(await popup().textContent()).toContain("5%");
});
