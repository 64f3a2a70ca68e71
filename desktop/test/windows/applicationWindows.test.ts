/*
 * Runs ApplicationWindows on a fake shell and checks how windows are placed, reused, brought
 * forward and closed. The shell's list holds the windows in the order of their creation and keeps
 * the closed ones, so an index stays valid and the length counts every opening. A test emits
 * `ready` itself where the code waits for a page. Tests about placement use a real temporary
 * folder for the stored state.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test, vi } from "vitest";
import { ApplicationWindows } from "../../src/windows/applicationWindows.js";
import { setPanelExtension } from "../../src/windows/panelExtension.js";
import { createFakeShell, FakeWindow } from "../support/fakeShell.js";

test("a pin board that goes before it has appeared doesn't change where the next one stands", async () => {
  const folder = await temporaryFolder();
  const path = join(folder.path, "pin-board-window-state.json");
  const bounds = { x: 10, y: 20, width: 800, height: 600 };
  const stored = JSON.stringify({ version: 1, bounds, maximized: true, fullscreen: false });
  await writeFile(path, stored);
  const { shell } = createFakeShell();
  shell.userData = folder.path;
  const windows = new ApplicationWindows({ shell, pages: { packagedEntryPath: "/pages/index.html" } });
  const board = windows.createPinBoardWindow();
  // The board never became ready, so neither this flush nor the closing may write. The comparison
  // is of the text itself, so even a rewrite with equal values would show if it were formatted
  // differently.
  windows.flushPlacement();
  board.close();
  expect(await readFile(path, "utf8")).toBe(stored);
  await folder.remove();
});

test("a board in full screen, which takes more than the windows' part of the screen, is brought forward as it is", async () => {
  const folder = await temporaryFolder();
  // An x of 5000 lies outside the screen, so the stored position can't be used, while the size
  // can.
  const stored = { version: 1, bounds: { x: 5000, y: 20, width: 800, height: 600 }, fullscreen: true };
  await writeFile(join(folder.path, "pin-board-window-state.json"), JSON.stringify(stored));
  const { shell, windows: opened } = createFakeShell();
  shell.userData = folder.path;
  const windows = new ApplicationWindows({ shell, pages: { packagedEntryPath: "/pages/index.html" } });
  const shown = windows.showPinBoard();
  const board = opened[0]!;
  // showPinBoard() waits for this event, so it must be emitted before `shown` is awaited.
  board.events.emit("ready");
  await shown;
  // The board is centred on an area of 1600 by 1000: (1600 - 800) / 2 = 400 and (1000 - 600) / 2 =
  // 200.
  expect(board.normalBounds).toEqual({ x: 400, y: 200, width: 800, height: 600 });
  const screen = { x: 0, y: 0, width: 1600, height: 1030 };
  // Is 30 higher than that area, so fitting the board into it again would shrink it.
  board.bounds = screen;
  await windows.showPinBoard();
  expect(board.bounds).toEqual(screen);
  await folder.remove();
});

test("the live note comes back where it stood before it made room for its tools, in its first size", async () => {
  const folder = await temporaryFolder();
  const { shell, windows } = createFakeShell();
  shell.userData = folder.path;
  const pages = { packagedEntryPath: "/pages/index.html" };
  const earlier = new ApplicationWindows({ shell, pages });
  const window = earlier.createWindow();
  await window.setAspectRatio(null);
  await window.setBounds({ x: 30, y: 40, width: 600, height: 800 });
  await setPanelExtension(window, earlier.panelOf(window), 200);
  // 800 and the 200 for the tools fill the height of 1000, which pushes the window from y 40 up to
  // 0.
  expect(window.bounds.y).toBe(0);
  window.close();
  new ApplicationWindows({ shell, pages }).createWindow();
  // The stored place is y 40, from before the push. The size of 600 by 800 isn't taken over.
  expect(windows[1]!.bounds).toEqual({ x: 30, y: 40, width: 484, height: 638 });
  await folder.remove();
});

test("a link to the website has one window, which a second press brings back", () => {
  const { shell, windows } = createFakeShell();
  shell.userData = "/nowhere";
  new ApplicationWindows({ shell, pages: { packagedEntryPath: "/pages/index.html" } }).createWindow();
  const press = (page: string) => {
    windows[0]!.options.openRequested!(`https://vantorel.example/${page}`);
    return windows.length;
  };
  // The live note is the first window. "support" opens the second, the repeated press adds none,
  // and "terms" opens the third.
  expect(["support", "support", "terms"].map(press)).toEqual([2, 2, 3]);
  windows[1]!.state.visible = false;
  press("support");
  expect(windows[1]!.state.visible).toBe(true);
  windows[1]!.close();
  // A closed window can't be brought back, so a new one is opened and becomes the fourth in the
  // list.
  expect(press("support")).toBe(4);
});

test("a window that is opened while the application ends is asked to finish as well", async () => {
  const { shell, windows: opened } = createFakeShell();
  shell.userData = "/nowhere";
  const windows = new ApplicationWindows({ shell, pages: { packagedEntryPath: "/pages/index.html" } });
  // The board is created in the middle of close(), so a list of windows taken once at its start
  // would miss it.
  windows.createWindow().on("closing", () => windows.createPinBoardWindow());
  await windows.close();
  expect(opened.map(({ destroyed }) => destroyed)).toEqual([true, true]);
});

test("a new live note isn't brought to the front before it has something to show", async () => {
  const { shell } = createFakeShell();
  shell.userData = "/nowhere";
  const windows = new ApplicationWindows({ shell, pages: { packagedEntryPath: "/pages/index.html" } });
  // Spies on the prototype, because the window it is about doesn't exist yet.
  const reveal = vi.spyOn(FakeWindow.prototype, "reveal");
  await windows.showLiveNote();
  expect(reveal).not.toHaveBeenCalled();
  await windows.showLiveNote();
  expect(reveal).toHaveBeenCalledOnce();
});

test("a window that is asked for while it closes is opened anew", async () => {
  const { shell, windows: opened } = createFakeShell();
  shell.userData = "/nowhere";
  const windows = new ApplicationWindows({ shell, pages: { packagedEntryPath: "/pages/index.html" } });
  windows.createWindow();
  const board = windows.showPinBoard();
  // Closes the board before it is ready. The call that is still waiting must then open another,
  // and resolve when that one is ready.
  opened[1]!.close();
  await vi.waitFor(() => expect(opened).toHaveLength(3));
  opened[2]!.events.emit("ready");
  expect(await board).toBe(true);
  const liveNote = windows.showLiveNote();
  opened[0]!.close();
  await liveNote;
  // In order of creation: the first live note and the first board, both closed, then the second
  // board and the second live note.
  expect(opened.map(({ destroyed }) => destroyed)).toEqual([true, true, false, false]);
});
