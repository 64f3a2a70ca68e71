/*
 * Drives the window registry and its windows against a fake browser, to settle races that a real
 * one shows only by chance. The fake records the messages sent to it and lets a test raise the
 * browser's events by hand: a page attaches, then paints. Tests hold steps back with deferred
 * promises and check what has or hasn't happened by then. A registry must follow a browser before
 * its events are raised, as following is what registers the listeners.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Browser } from "../src/browser/launchBrowser.js";
import { deferred } from "../src/deferred.js";
import type { WindowOptions } from "../src/types.js";
import { ChromiumWindow, type Page } from "../src/windows/chromiumWindow.js";
import type { Frame } from "../src/windows/frame.js";
import { WindowRegistry } from "../src/windows/windowRegistry.js";
import type { X11Display } from "../src/windows/x11Display.js";

const size = { width: 484, height: 638 };
const options: WindowOptions = {
  kind: "application",
  title: "Vantorel",
  background: "#222027",
  bounds: size,
  minimum: size,
  visible: false,
  mayNavigate: () => true,
  openRequested() {},
};

/**
 * Makes a browser that answers every message with the same object, which has the fields of several
 * replies at once, so a caller finds the one it needs whatever it asked.
 */
function createBrowser() {
  // Keeps one listener for each event name; a later registration replaces the earlier.
  const listeners = new Map<string, (event: object) => void>();
  const screen = { availLeft: 0, availTop: 0, availWidth: 1600, availHeight: 1000 };
  const bounds = { left: 0, top: 0, ...size, windowState: "normal" };
  const devTools = {
    on: (name: string, run: (event: object) => void) => void listeners.set(name, run),
    send: vi.fn(async (..._message: unknown[]) => ({
      screenInfos: [screen],
      windowId: 1,
      bounds,
      result: {},
    })),
  };
  return {
    browser: { devTools, openWindow: async () => {} } as unknown as Browser,
    send: devTools.send,
    // Throws if nothing listens yet, so follow has to come first. The url is how the registry can
    // match the page to its window, which is why tests pass the window's entry.
    attach: (url: string) =>
      listeners.get("Target.attachedToTarget")!({
        sessionId: "session",
        targetInfo: { targetId: "page", type: "page", url },
      }),
    /** The page shows its first picture. */
    paint: () => listeners.get("Page.lifecycleEvent")!({ frameId: "page", name: "firstContentfulPaint" }),
    /** Until the window has its frame. */
    placed: () =>
      vi.waitFor(() =>
        expect(devTools.send).toHaveBeenCalledWith("Browser.getWindowBounds", { windowId: 1 }),
      ),
  };
}

/**
 * prepare stands for noting the page's scripts in the browser. Without a display the registry
 * works through the browser alone.
 */
function createRegistry(prepare: () => Promise<void>, display: X11Display | null = null): WindowRegistry {
  return new WindowRegistry({ display, workAreas: [], prepare, closed() {}, screensChanged() {} });
}

test("a window goes to its page only when the browser has noted the page's scripts", async () => {
  const prepared = deferred<void>();
  const { browser, attach, placed } = createBrowser();
  const registry = createRegistry(() => prepared.promise);
  registry.follow(browser);
  const window = registry.open(options, Promise.resolve(browser));
  // Not awaited: the target that loading needs is held back until prepared resolves.
  void window.load("vantorel-app://app/index.html");
  attach(window.entry);
  const hasTarget = vi.fn();
  const target = window.firstTarget().then(hasTarget);
  await placed();
  // Gives a target that was wrongly handed out early the time to show up; checking at once would
  // prove nothing.
  await new Promise((done) => setTimeout(done, 20));
  expect(hasTarget).not.toHaveBeenCalled();
  prepared.resolve();
  await target;
});

test("a window whose frame comes late is shown with its page, not before", async () => {
  // Only these two are faked, so promises go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const prepared = deferred<void>();
  const { browser, attach, paint } = createBrowser();
  const registry = createRegistry(() => prepared.promise);
  registry.follow(browser);
  const window = registry.open({ ...options, visible: true }, Promise.resolve(browser));
  attach(window.entry);
  // Lets twenty seconds pass without a frame, so any shorter timer for showing the window has run
  // out by now.
  await vi.advanceTimersByTimeAsync(20_000);
  prepared.resolve();
  // Advancing by nothing still lets pending promise callbacks run, so the frame can arrive.
  await vi.advanceTimersByTimeAsync(0);
  // The frame alone must not reveal the window; that takes the first picture, which paint reports
  // next.
  expect([window.frame !== null, window.revealed]).toEqual([true, false]);
  paint();
  expect(window.revealed).toBe(true);
});

test("a new window gives the keyboard back without waiting for the browser, which may be busy", async () => {
  const { browser, send, attach } = createBrowser();
  // No message is ever answered, so unmap is reached only if nothing on the way there waits for
  // the browser.
  send.mockReturnValue(new Promise(() => {}));
  const unmap = vi.fn();
  const className = () => window.entry.replace(/^http:..([^:]+):1.\.w./, "$1__.w_");
  // Text properties of this kind end with a zero byte in X11.
  const bytes = async () => Buffer.from(`${className()}\0`);
  const display = { watchScreens() {}, topWindows: async () => [7], bytes, values: async () => [], unmap };
  const registry = createRegistry(async () => {}, display as unknown as X11Display);
  registry.follow(browser);
  const window = registry.open(options, Promise.resolve(browser));
  attach(window.entry);
  await vi.waitFor(() => expect(unmap).toHaveBeenCalledWith(7));
});

test("a window whose browser dies while it notes the scripts belongs to the next browser", async () => {
  const prepared = deferred<void>();
  const [former, next] = [createBrowser(), createBrowser()];
  // The first call hangs on prepared; later ones, for the next browser, resolve at once.
  const prepare = vi.fn(async () => {}).mockReturnValueOnce(prepared.promise);
  const registry = createRegistry(prepare);
  registry.follow(former.browser);
  const window = registry.open(options, Promise.resolve(former.browser));
  former.attach(window.entry);
  await former.placed();
  await new Promise((done) => setTimeout(done, 20));
  // The registry already waits for the next browser when the old one's failure arrives, so that
  // late rejection must not count against the window.
  registry.reopen(Promise.resolve(next.browser));
  prepared.reject(new Error("The browser has ended."));
  await new Promise((done) => setTimeout(done, 20));
  registry.follow(next.browser);
  next.attach(window.entry);
  // Settles only if the window sends to the browser that now holds its page, as the next line
  // confirms.
  await window.evaluate("1");
  expect(next.send.mock.calls.map(([method]) => method)).toContain("Runtime.evaluate");
});

// Each row gives whether the window starts visible, what is done to it, and how many browsers die.
// The second row doesn't wait for reveal, so the death falls into it; in the third the second
// death hits while the window is still coming back from the first.
test.each<[string, boolean, (window: ChromiumWindow) => unknown, number]>([
  ["that was about to appear for the first time", true, () => {}, 1],
  ["that was just appearing", false, (window) => void window.reveal(), 1],
  ["that was about to come back", false, (window) => window.reveal(), 2],
])(
  "a window %s when its browser died appears with the next one, not minimised",
  async (_name, visible, show, deaths) => {
    const registry = createRegistry(async () => {});
    let current = createBrowser();
    const window = registry.open({ ...options, visible }, Promise.resolve(current.browser));
    // Reads current at each call, so it joins whichever browser was created last.
    const join = async () => {
      registry.follow(current.browser);
      current.attach(window.entry);
      await vi.waitFor(() => expect(window.frame).not.toBeNull());
    };
    await join();
    await show(window);
    for (let death = 0; death < deaths; death++) {
      current = createBrowser();
      registry.reopen(Promise.resolve(current.browser));
      await join();
    }
    const { send, paint } = current;
    // Only the last browser's page paints, so the window has to remember across the deaths that it
    // should be shown.
    paint();
    await vi.waitFor(() => expect(send).toHaveBeenCalledWith("Page.bringToFront", {}, "session"));
    // Leaves time for a minimise that would follow the showing.
    await new Promise((done) => setTimeout(done, 20));
    const minimized = { windowId: 1, bounds: { windowState: "minimized" } };
    expect(send).not.toHaveBeenCalledWith("Browser.setWindowBounds", minimized);
  },
);

test("a frame that comes when its window has closed no longer follows the desktop", async () => {
  const window = new ChromiumWindow(options, { x: 0, y: 0, ...size });
  const frame = deferred<Frame>();
  const joined = window.join({ devTools: { on() {} } } as unknown as Page, frame.promise);
  // The window closes while its frame is still pending, so the frame arrives with nobody to own it
  // and has to be released on arrival.
  window.gone();
  const release = vi.fn();
  frame.resolve({ release } as unknown as Frame);
  await joined;
  expect(release).toHaveBeenCalledOnce();
});
