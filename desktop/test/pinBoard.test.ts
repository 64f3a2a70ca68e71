/*
 * Follows one note through the built application: typed and saved in the live window, opened on
 * the board, written in and dragged there, and found again after a restart. start and openBoard
 * each lead to a window that is ready for input, and both run twice, before and after the quit.
 * Both runs use the same folder, so the second reads what the first has stored.
 */
import { rm } from "node:fs/promises";
import type { ShellWindow } from "@vantorel/shell";
import { type Display, openDisplay, temporaryFolder } from "@vantorel/testing";
import { type Hand, handAt } from "@vantorel/testing/hand";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildApplication, type RunningApplication, startApplication } from "./support/application.js";

let display: Display;
let hand: Hand;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let application: RunningApplication;

const SOON = { interval: 20 };
const hasCaret = (window: ShellWindow) =>
  window.evaluate("document.activeElement?.role === 'textbox'").catch(() => false);
/** Each card's text and its place on the board. */
const cards = (window: ShellWindow) =>
  window
    .evaluate(`[...document.querySelectorAll("[data-pin-id]")].map((card) =>
      [card.querySelector("button").innerText.trim(), card.style.left, card.style.top])`)
    .catch(() => null) as Promise<[text: string, left: string, top: string][] | null>;

/**
 * Replaces the shared application, the one that afterAll quits, so the run before must have ended
 * by then.
 */
async function start(): Promise<ShellWindow> {
  const environment = { ...process.env, DISPLAY: display.name };
  application = await startApplication(folder.path, folder.path, { environment });
  const window = await vi.waitUntil(() => application.shell.windows()[0], SOON);
  // The first start asks for other devices.
  const isReady = `(() => {
    const buttons = [...document.querySelectorAll("main button")];
    buttons.find(({ innerText }) => /^(Use|Continue) without/.test(innerText))?.click();
    return document.activeElement?.role === "textbox";
  })()`;
  // Each round presses the button for going on without other devices, if there is one, and then
  // asks for the caret. A start that shows no such button passes the same way.
  await vi.waitUntil(() => window.evaluate(isReady).catch(() => false), SOON);
  return window;
}
async function openBoard(live: ShellWindow): Promise<ShellWindow> {
  await hand.press(live, '[aria-label="Open pin board"]');
  // The board is whichever window isn't the live one, so no third window may be open here.
  const board = await vi.waitUntil(() => application.shell.windows().find((window) => window !== live), SOON);
  // A page that is still loading gives null, which counts as no cards, like an empty board.
  await vi.waitUntil(async () => ((await cards(board)) ?? []).length > 0, SOON);
  return board;
}

beforeAll(async () => {
  [display, folder] = await Promise.all([openDisplay(), temporaryFolder()]);
  hand = handAt(display.name);
  await buildApplication(folder.path);
});
afterAll(async () => {
  await application?.quit();
  await display?.close();
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
});

test("a saved note lies on the board, is written in there, and lies at the same place after a restart", async () => {
  const live = await start();
  await hand.do(live, "type", "--delay", "10", "soup");
  await hand.press(live, '[aria-label="Save pin"]');
  const board = await openBoard(live);
  await expect.poll(async () => (await cards(board))?.map(([text]) => text), SOON).toEqual(["soup"]);
  // Two clicks of button 1, 60 milliseconds apart, make the double click that opens the card for
  // writing.
  await hand.press(board, "[data-pin-id]", "click", "--repeat", "2", "--delay", "60", "1");
  await vi.waitUntil(() => hasCaret(board), SOON);
  await hand.do(board, "type", "--delay", "10", " and bread");
  await hand.do(board, "key", "Escape");
  await expect.poll(async () => (await cards(board))?.[0]?.[0], SOON).toBe("soup and bread");
  const [, lastLeft] = (await cards(board))![0]!;
  await hand.press(board, "[data-pin-id]", "mousedown", "1");
  await hand.do(board, "mousemove_relative", "--sync", "90", "60", "mouseup", "1");
  let moved = await cards(board);
  // The card is read anew in each round, as it may still be moving. Its number must also be in
  // localStorage (for "120px" the text 120), or quitting could come before the place is stored.
  await vi.waitUntil(async () => {
    moved = await cards(board);
    const left = moved![0]![1];
    const stored = await board.evaluate("JSON.stringify(localStorage)");
    return left !== lastLeft && String(stored).includes(String(Number.parseFloat(left)));
  }, SOON);
  await application.quit();
  // Compares text, left and top together, so the words written on the board must have survived as
  // well.
  expect(await cards(await openBoard(await start()))).toEqual(moved);
});
