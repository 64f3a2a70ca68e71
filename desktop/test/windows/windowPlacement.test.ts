/*
 * Checks how the position and size of the pin board window are validated, saved and restored. A
 * fake window sends the events that the placement follows, and a real temporary folder, new for
 * each test, takes the file. Movement is saved after a delay, while closing saves within the event
 * itself. A later placement reads the same path and must come to the same state.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { normalizePinBoardWindowState, WindowPlacement } from "../../src/windows/windowPlacement.js";
import { FakeWindow } from "../support/fakeShell.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

/**
 * Each field needs a repair: x rounds from -10.5 to -10, the width of 500.4 rises to 720, and the
 * text "true" doesn't count as true.
 */
const stored = { version: 1, bounds: { x: -10.5, y: 0, width: 500.4, height: 900 }, maximized: "true" };

test("a stored placement is rounded to a usable size; a broken one is none", () => {
  expect(normalizePinBoardWindowState(stored)).toEqual({
    version: 1,
    bounds: { x: -10, y: 0, width: 720, height: 900 },
    maximized: false,
    fullscreen: false,
  });
  const { bounds } = stored;
  // Broken here means no object, no version, another version or no bounds. A coordinate given as
  // text also voids the whole placement instead of being converted.
  const broken = [null, [], { bounds }, { version: 2, bounds }, { version: 1 }];
  for (const value of [...broken, { version: 1, bounds: { ...bounds, x: "0" } }])
    expect(normalizePinBoardWindowState(value)).toBeNull();
});

test("the last placement is written once the window rests, at once when it must be, and read by the next start", async () => {
  const path = join(folder.path, "pin-board-window-state.json");
  const placement = new WindowPlacement(path);
  expect(placement.state).toBeNull();
  const window = new FakeWindow({ bounds: { x: 10, y: 20, width: 800, height: 600 } });
  placement.follow(window);
  window.events.emit("move");
  // The move has only scheduled a write, so the file must not exist yet.
  await expect(readFile(path)).rejects.toThrow();
  window.state.maximized = true;
  // Closing can't wait for the delay: the text must be complete as soon as the event has been
  // handled, and it holds the maximized state set just before.
  window.events.emit("closing");
  const text = await readFile(path, "utf8");
  expect(text).toBe(
    '{"version":1,"bounds":{"x":10,"y":20,"width":800,"height":600},"maximized":true,"fullscreen":false}',
  );
  // The state is compared right after construction, so the file has to be read within the
  // constructor.
  expect(new WindowPlacement(path).state).toEqual(placement.state);

  window.state.maximized = false;
  window.events.emit("state");
  // The delayed write comes at an unknown moment, hence the repeated reading.
  await expect.poll(() => readFile(path, "utf8")).toContain('"maximized":false');
});

test("a profile that can't be written keeps nothing from working", () => {
  // The parent folder doesn't exist, so the write fails. `flush` must not throw, and the state
  // stays available in memory.
  const placement = new WindowPlacement(join(folder.path, "missing", "file"));
  const window = new FakeWindow({ bounds: { width: 800, height: 600 } });
  placement.follow(window);
  placement.flush();
  expect(placement.state?.bounds.width).toBe(800);
});
