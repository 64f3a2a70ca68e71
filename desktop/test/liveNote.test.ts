/*
 * Runs the built application on a display of its own and lets several writers work on the same
 * note: a hand with real keys and mouse, a second client inside the page, and a phone paired over
 * the relay. beforeAll starts and connects them all once. The tests share that one application and
 * run in order, each going on with the note and the pins that the one before left. What one writer
 * does reaches the others later, so most checks poll until the expected state is there.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { GroupPhone } from "@vantorel/phone/groupPhone";
import { EMPTY_NOTE } from "@vantorel/protocol";
import type { ShellWindow } from "@vantorel/shell";
import { type Display, openDisplay, temporaryFolder } from "@vantorel/testing";
import { bundleForPage } from "@vantorel/testing/bundle";
import { type Hand, handAt } from "@vantorel/testing/hand";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildApplication, type RunningApplication, startApplication } from "./support/application.js";
import { trustCloudRelay } from "./support/trustCloudRelay.js";

let display: Display;
let hand: Hand;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let application: RunningApplication;
let window: ShellWindow;
let cloudRelayUrl: string;
let phone: GroupPhone;

const SOON = { interval: 20 };
const until = (condition: () => unknown) => expect.poll(condition, SOON);
const text = () => window.evaluate("document.querySelector('[role=textbox]')?.innerText.trimEnd()");
/**
 * While the page can't be evaluated yet, the error counts as "no caret", so a poll goes on instead
 * of failing.
 */
const hasCaret = () => window.evaluate("document.activeElement?.role === 'textbox'").catch(() => false);
const isPairingShown = () =>
  window.evaluate("document.querySelector('main h1')?.innerText === 'Connect a device'").catch(() => false);
/** Where the phone writes. */
const PHONE_CARET = "document.querySelector('body > [aria-hidden=true]')?.style.visibility";

/** The window stays in the note that the phone saves: somebody is writing there. */
async function saveOnPhone(): Promise<void> {
  // The old live note goes to the end of the pins, where the tests find it with at(-1). One new
  // empty note becomes both live and active.
  await phone.edit((document) => {
    const live = EMPTY_NOTE();
    return { ...document, active: live, live, pins: [...document.pins, document.live] };
  });
  // Waits until the window has seen the save. Keys typed earlier could still reach the note while
  // it is live, and the test would prove nothing.
  await until(() => window.evaluate("document.querySelector('[aria-label=\"Edit pin\"]') !== null")).toBe(
    true,
  );
}

beforeAll(async () => {
  [display, folder] = await Promise.all([openDisplay(), temporaryFolder()]);
  hand = handAt(display.name);
  const page = join(import.meta.dirname, "support/page");
  const [user, windowClient] = await Promise.all([
    bundleForPage(join(page, "user.ts"), "user"),
    bundleForPage(join(page, "windowClient.ts"), "windowClient"),
    buildApplication(folder.path),
  ]);
  // Puts the application's windows on the display where the hand types and clicks.
  const environment = { ...process.env, DISPLAY: display.name };
  application = await startApplication(folder.path, folder.path, { environment });
  window = await vi.waitUntil(() => application.shell.windows()[0], SOON);
  await vi.waitUntil(isPairingShown, SOON);
  // Later calls find user and windowClient as globals. The closing 0 makes the script's result a
  // plain number instead of globalThis.
  await window.evaluate(`${user};${windowClient};Object.assign(globalThis, { user, windowClient });0`);
  cloudRelayUrl = trustCloudRelay(folder.path, application.relayPort);
  phone = await GroupPhone.start({ name: "Phone", cloudRelayUrl });
  await phone.pairByLink((await window.evaluate("user.invite().then(({ link }) => link)")) as string);
  await vi.waitUntil(hasCaret, SOON); // the window has seen the phone come
  await window.evaluate("windowClient.open()");
});
afterAll(async () => {
  // The question marks let the clean-up go on when beforeAll failed before the phone or the
  // application was there.
  await phone?.close();
  await application?.quit();
  await display?.close();
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
});

test("a hand, a second client and a phone write at once: the caret stays, and every word arrives whole", async () => {
  await hand.do(window, "type", "--delay", "10", "first line");
  // Return opens a second line, then Up and End bring the caret back to the end of the first. The
  // hand goes on there while the others' words gather in the second line.
  await hand.do(window, "key", "Return", "Up", "End");
  await until(() => phone.document.live.text).toBe("first line\n");
  // Not awaited: the hand types while the loop below writes.
  const typed = hand.do(window, "type", "--delay", "30", " one two three four five six");
  for (let word = 0; word < 12; word++) {
    // The phone's write isn't awaited and may overlap with others. The window client's write is,
    // and so sets the pace of the loop.
    void phone.write(`p${word} `);
    await window.evaluate(`windowClient.write('w${word} ')`);
  }
  await typed;
  await until(() => window.evaluate(PHONE_CARET)).toBe("visible");
  const others = /^((?:[pw]\d+ )+)$/;
  await until(() => phone.document.live.text.split("\n")[0]).toBe("first line one two three four five six");
  // The phone writes p0 to p11 and the window client w0 to w11, 24 words in all. The line is
  // matched after they have all arrived, since a late word would still change it.
  await until(
    () => phone.document.live.text.split(/\s+/).filter((word) => /^[pw]\d+$/.test(word)).length,
  ).toBe(24);
  expect(phone.document.live.text.split("\n")[1]).toMatch(others);
  await until(text).toBe(phone.document.live.text.trimEnd());
  await until(() => window.evaluate("document.querySelector('main header').innerText")).toContain("Live Pin");
});

test("drawn on, undone, repeated and saved: the pin arrives whole, and the next note begins empty", async () => {
  await hand.press(window, '[aria-label="Draw on pin"]');
  await until(() =>
    window.evaluate("document.querySelector('[aria-label=\"Size settings\"]') !== null"),
  ).toBe(true);
  // The window is 50 pixels higher while the drawing tools are open (638 after Escape below). The
  // stroke has to wait for that, or it would start while the window is still growing.
  await until(() => window.bounds.height).toBe(688);
  // The -- ends the options, so that a distance such as -20 isn't read as one.
  const move = (right: number, down: number) => ["mousemove_relative", "--", right, down];
  // One stroke from (100, 300) by way of (160, 340) to (220, 320). Button 1 stays down in between,
  // so it counts as a single drawing.
  await hand.press(window, [100, 300], "mousedown", 1, ...move(60, 40), ...move(60, -20), "mouseup", 1);
  await until(() => phone.document.live.drawings.length).toBe(1);
  await hand.do(window, "key", "ctrl+z");
  await until(() => phone.document.live.drawings.length).toBe(0);
  await hand.do(window, "key", "ctrl+y");
  await until(() => phone.document.live.drawings.length).toBe(1);
  await hand.do(window, "key", "Escape");
  await until(() => window.bounds.height).toBe(638);

  // Read before the save, which empties the live note.
  const written = phone.document.live.text;
  await hand.press(window, '[aria-label="Save pin"]');
  // Typed without waiting for the save to show: the letters must land in the new note, neither in
  // the pin nor nowhere.
  await hand.do(window, "type", "--delay", "5", "next");
  await until(() => phone.document.pins.map((pin) => [pin.text, pin.drawings.length])).toEqual([
    [written, 1],
  ]);
  await until(() => phone.document.live.text).toBe("next");
});

test("who is writing when somebody else saves the note writes on there, and then sees it fly to the board", async () => {
  await hand.do(window, "type", " week we go");
  await until(() => phone.document.live.text).toBe("next week we go");
  await saveOnPhone();
  await hand.do(window, "type", " to the sea");
  await until(() => phone.document.pins.at(-1)?.text).toBe("next week we go to the sea");
  // The observer has to be in place before the button is pressed, because the canvas may be gone
  // again by the time a later look is taken. It watches the direct children of body.
  const flight = window.evaluate(
    "new Promise((seen) => new MutationObserver(() => document.querySelector('body > canvas') && seen()).observe(document.body, { childList: true }))",
  );
  await hand.press(window, '[aria-label="Return home"]');
  await flight;
  await until(text).toBe("");
});

test("who is asked for a connection while he is in a note that others have saved goes on there, and isn't told that it's gone", async () => {
  const { code } = (await window.evaluate("user.invite()")) as { code: string };
  await window.evaluate("user.press('Back to Vantorel')");
  await until(hasCaret).toBe(true);
  await hand.do(window, "type", "Milk");
  await until(() => phone.document.live.text).toBe("Milk");
  await saveOnPhone();
  const stranger = await GroupPhone.start({ name: "Stranger", cloudRelayUrl });
  // Not awaited here, because the answer comes with the Decline below; waiting first would block
  // the test. The expectation is attached at once, so the rejection never goes unhandled.
  const asking = expect(stranger.pairByCode(code)).rejects.toThrow("declined");
  await window.evaluate("user.press('Decline')");
  await asking;
  await stranger.close();
  await until(hasCaret).toBe(true);
  // The value is undefined when there is no alert at all; an empty alert would give an empty
  // string.
  expect(await window.evaluate("document.querySelector('[role=alert]')?.textContent")).toBe(undefined);
  // Typed without a click, so the caret must have come back into the saved pin by itself.
  await hand.do(window, "type", "!");
  await until(() => phone.document.pins.at(-1)?.text).toBe("Milk!");
});
