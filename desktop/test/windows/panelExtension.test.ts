/*
 * Checks how a window grows for its panel and shrinks back, on a fake window 638 high and a screen
 * 1000 high. The state is tied to the window's events before each test, so bounds set by a test
 * reach it as a user's resizing would. What has to stay right throughout is the base height, which
 * is the window's height without the extension.
 */
import { beforeEach, expect, test } from "vitest";
import {
  createPanelState,
  followPanelBounds,
  setPanelExtension,
  type WindowPanelState,
} from "../../src/windows/panelExtension.js";
import { BASE_WINDOW_ASPECT } from "../../src/windows/windowDefaults.js";
import { FakeWindow } from "../support/fakeShell.js";

let window: FakeWindow;
let panel: WindowPanelState;
beforeEach(async () => {
  window = new FakeWindow({ bounds: { x: 50, y: 60, width: 484, height: 638 } });
  panel = createPanelState(638, () => [{ x: 0, y: 0, width: 1600, height: 1000, primary: true }]);
  await window.setAspectRatio(BASE_WINDOW_ASPECT);
  followPanelBounds(window, panel);
});

const extend = (height: unknown) => setPanelExtension(window, panel, height);
const nextTurn = () => new Promise((done) => setTimeout(done, 5));

test("only the height follows a request, and giving it back restores window and ratio", async () => {
  expect(await extend(50)).toBe(50);
  expect(window.bounds).toEqual({ x: 50, y: 60, width: 484, height: 688 });
  expect(window.ratios.at(-1)).toBe(484 / 688);
  expect(await extend(0)).toBe(0);
  expect(window.bounds).toEqual({ x: 50, y: 60, width: 484, height: 638 });
  expect(window.ratios.at(-1)).toBe(BASE_WINDOW_ASPECT);
});

test.each([
  [500, 420],
  [-5, 0],
  [12.5, 13],
  ["60", 0],
  [Number.NaN, 0],
])("a request of %s gives %s", async (requested, applied) => {
  expect(await extend(requested)).toBe(applied);
  // 638 + 420 would be 1058, so the window stops at 1000, although the call still reports 420.
  expect(window.bounds.height).toBe(Math.min(638 + applied, 1000)); // what the screen has
});

test("of requests in quick succession the last one decides", async () => {
  await Promise.all([extend(50), extend(100), extend(0)]);
  expect(window.bounds.height).toBe(638);
  expect(panel.baseHeight).toBe(638);
  // The first ratio comes from the setup and the second from the last request; those for 50 and
  // 100 are never set.
  expect(window.ratios.filter((ratio) => ratio !== null)).toEqual([BASE_WINDOW_ASPECT, BASE_WINDOW_ASPECT]);
});

test("a platform that takes its time gets the ratio of the height that is on its way", async () => {
  const { setBounds } = window;
  let arrive = () => {};
  // Holds the new bounds back until arrive() is called. The request must finish without them.
  window.setBounds = (bounds) =>
    new Promise((done) => {
      arrive = () => void setBounds.call(window, bounds).then(done);
    });
  expect(await extend(50)).toBe(50);
  expect(window.ratios.at(-1)).toBe(484 / 688);
  arrive();
  await nextTurn();
  // The late arrival must not pass for the user's own resizing, which would raise the base to 688.
  expect([window.bounds.height, panel.baseHeight]).toEqual([688, 638]);
});

test("the base follows the user's own resizing, without the extension", async () => {
  await extend(100);
  await window.setAspectRatio(null);
  await window.setBounds({ ...window.bounds, height: 900 });
  // 900 less the extension of 100.
  expect(panel.baseHeight).toBe(800);
  await window.setBounds({ ...window.bounds, height: 700 });
  // 700 - 100 would be 600, but the base doesn't go below the 638 given at the start.
  expect(panel.baseHeight).toBe(638);
});

test("at the screen's lower edge the window makes room upwards, and comes back", async () => {
  await window.setAspectRatio(null);
  await window.setBounds({ ...window.bounds, y: 350 });
  await extend(50);
  // 350 + 688 = 1038 is 38 too much, so y becomes 312.
  expect(window.bounds).toMatchObject({ y: 312, height: 688 });
  // Moves around maximizing must not turn 312 into the place to come back to.
  for (const isMaximized of [true, false]) {
    await window.setMaximized(isMaximized);
    window.events.emit("move");
  }
  await nextTurn();
  await extend(420); // more than the screen has
  expect(window.bounds).toMatchObject({ y: 0, height: 1000 });
  window.events.emit("resize"); // a slow desktop tells it late
  await extend(0);
  expect(window.bounds).toMatchObject({ y: 350, height: 638 });
});

test.each(["setMaximized", "setFullscreen"] as const)(
  "after %s a window keeps its bounds and gets the extension when it returns",
  async (set) => {
    await window[set](true);
    const { height } = window.bounds;
    // The request is granted at once but only noted; the height changes after the return.
    expect(await extend(50)).toBe(50);
    expect(window.bounds.height).toBe(height);
    await window[set](false);
    await nextTurn();
    expect(window.bounds).toEqual({ x: 50, y: 60, width: 484, height: 688 });
    expect(panel.managedLayout).toBe(false);
  },
);
