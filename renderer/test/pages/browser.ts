import { join } from "node:path";
import { type PageServer, servePage } from "@vantorel/testing";
import type { CDPSession, Page } from "playwright-core";
import type {} from "./EditorsPage.js";

/** A place on the note in pixels from its top left corner, and the pressure of a pen there. */
export type Place = [x: number, y: number, pressure?: number];

export const serveRenderer = (path: string): Promise<PageServer> =>
  servePage(join(import.meta.dirname, "../.."), path);

/** Opens the page of both editors, with the caret in its empty note. */
export async function openEditorsPage(server: PageServer): Promise<Page> {
  const page = await server.open();
  await page.waitForFunction(() => window.editors?.editor.isFocused());
  return page;
}

/** Opens the page of the drawing layer, ready to be drawn on. */
export async function openDrawingPage(server: PageServer): Promise<{ page: Page; pointer: CDPSession }> {
  const page = await server.open();
  await page.waitForFunction(() => "page" in window);
  await page.evaluate(() => document.fonts.ready);
  return { page, pointer: await page.context().newCDPSession(page) };
}

type PointerEventType = "mousePressed" | "mouseMoved" | "mouseReleased";
export type SendPointer = (type: PointerEventType, place: Place) => Promise<unknown>;

/** Sends real pointer events to places on the note: of the mouse, or of a pen where they have a pressure. */
export async function aimPointer(page: Page, pointer: CDPSession, modifiers = 0): Promise<SendPointer> {
  const { x: left, y: top } = (await page.locator("#note").boundingBox())!;
  return (type, [x, y, pressure]) =>
    pointer.send("Input.dispatchMouseEvent", {
      type,
      x: left + x,
      y: top + y,
      button: "left",
      buttons: type === "mouseReleased" ? 0 : 1,
      clickCount: 1,
      modifiers,
      pointerType: pressure === undefined ? "mouse" : "pen",
      force: pressure,
    });
}

/** Presses at the first place, moves along the others and lets go at the last one. */
export async function draw(page: Page, pointer: CDPSession, places: Place[], modifiers = 0): Promise<void> {
  const send = await aimPointer(page, pointer, modifiers);
  await send("mousePressed", places[0]!);
  for (const place of places.slice(1)) await send("mouseMoved", place);
  await send("mouseReleased", places.at(-1)!);
}
