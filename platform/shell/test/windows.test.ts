import { execFile } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { chromiumPath } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "../src/index.js";
import { openShell, type TestShell } from "./openShell.js";
import { htmlPage, PAGE, windowOptions } from "./pages.js";

const TITLE_BAR = `<style>body { margin: 0 } header { height: 30px; app-region: drag }</style><header></header>`;

let opened: TestShell;
beforeAll(async () => {
  opened = await openShell();
  opened.shell.servePages(async () => htmlPage(`${TITLE_BAR}<textarea>text</textarea>`));
});
afterAll(() => opened.close());

async function openWindow(options = {}): Promise<{ window: ShellWindow; events: string[] }> {
  const window = opened.shell.openWindow(windowOptions(options));
  const events: string[] = [];
  for (const event of ["resize", "move", "state", "closing", "closed"] as const)
    window.on(event, () => events.push(event));
  await window.load(PAGE);
  return { window, events };
}

/** Sends these keys and movements to the display, as a user would. */
const useDisplay = (...args: (string | number)[]) =>
  promisify(execFile)("xdotool", args.map(String), {
    env: { ...process.env, DISPLAY: opened.display!.name },
  });

const until = (condition: () => unknown) => expect.poll(condition, { timeout: 5_000, interval: 10 });

test("a window opens in its bounds, moves, keeps its minimum and returns from maximised and full screen", async () => {
  const { window, events } = await openWindow();
  await window.reveal();
  const bounds = { x: 100, y: 80, width: 484, height: 638 };
  expect(window.bounds).toEqual(bounds);
  expect(window.contentBounds).toEqual(bounds);
  const pageSize = await window.evaluate("[innerWidth, innerHeight]");
  expect(pageSize).toEqual([484, 638]); // in the first window the browser likes to show a bar of its own
  expect(events).toEqual(["state"]);

  const other = { x: 300, y: 50, width: 600, height: 700 };
  await window.setBounds(other);
  expect(window.bounds).toEqual(other);
  expect(events).toEqual(["state", "move", "resize"]);

  for (const name of ["maximized", "fullscreen"] as const) {
    const set = (on: boolean) => (name === "maximized" ? window.setMaximized(on) : window.setFullscreen(on));
    await set(true);
    expect(window.state[name]).toBe(true);
    expect(window.bounds).toEqual({ x: 0, y: 0, width: 1600, height: 1000 });
    expect(window.normalBounds).toEqual(other);
    await set(false);
    expect(window.state[name]).toBe(false);
    expect(window.bounds).toEqual(other);
  }

  await window.setBounds({ x: 300, y: 50, width: 10, height: 10 });
  expect(window.bounds).toMatchObject({ width: 300, height: 200 });
  window.close();
  await until(() => window.destroyed).toBe(true);
});

test("a window without a place opens in the middle, also where two pixels of the screen are one of ours", async () => {
  const chromium = `${opened.folder}/browser-in-double-size`;
  const script = `#!/bin/sh\nexec "${chromiumPath()}" --force-device-scale-factor=2 "$@"`;
  await writeFile(chromium, script, { mode: 0o755 });
  const environment = { ...process.env, DISPLAY: opened.display!.name };
  const { shell, close } = await openShell({ chromium, environment });
  shell.servePages(async () => htmlPage("<h1>Page</h1>"));
  const window = shell.openWindow(windowOptions({ bounds: { width: 400, height: 300 } }));
  await window.load(PAGE);
  expect(window.bounds).toEqual({ x: 200, y: 100, width: 400, height: 300 });
  await close();
});

test("a hidden window appears as it was told meanwhile; minimising hides it again", async () => {
  const { window } = await openWindow({ visible: false });
  await window.setMaximized(true);
  await window.setOnTop(true);
  expect(window.state).toMatchObject({ visible: false, maximized: true });
  await window.reveal();
  expect(window.state).toMatchObject({ visible: true, maximized: true, onTop: true });
  expect(window.normalBounds).toEqual({ x: 100, y: 80, width: 484, height: 638 });
  await window.minimize();
  expect(window.state.visible).toBe(false);
  await window.reveal();
  expect(window.state).toMatchObject({ visible: true, maximized: true });
  window.close();
  await until(() => window.destroyed).toBe(true);
});

test("closing tells the last values, then that the window has gone; its children go with it", async () => {
  const { window } = await openWindow();
  const { window: child } = await openWindow({ parent: window });
  const seen: unknown[] = [];
  window.on("closing", () => seen.push([window.destroyed, window.normalBounds.width]));
  window.on("closed", () => seen.push([window.destroyed, opened.shell.windows().includes(window)]));
  window.close();
  await until(() => child.destroyed).toBe(true);
  expect(seen).toEqual([
    [false, 484],
    [true, false],
  ]);
  await window.reveal(); // nothing is left to change, and nothing fails
});

test("two windows share one storage, until it is cleared", async () => {
  const [{ window: one }, { window: two }] = [await openWindow(), await openWindow()];
  await two.evaluate(
    "heard = new Promise((done) => addEventListener('storage', ({ newValue }) => done(newValue))); 0",
  );
  await one.evaluate("localStorage.setItem('journal', 'text')");
  expect(await two.evaluate("heard")).toBe("text");
  await opened.shell.clearPageData();
  expect(await two.evaluate("localStorage.length")).toBe(0);
  one.close();
  two.close();
  await until(() => opened.shell.windows().length).toBe(0);
});

test("the page's title bar moves the window and its edges resize it, within the ratio", async () => {
  const { window } = await openWindow();
  await window.reveal();
  const { x, y } = window.bounds;
  const drag = (fromX: number, fromY: number, toX: number, toY: number) =>
    useDisplay(
      ...["mousemove", fromX, fromY, "mousedown", 1, "mousemove", (fromX + toX) >> 1, (fromY + toY) >> 1],
      ...["mousemove", toX, toY, "mouseup", 1],
    );
  await drag(x + 50, y + 10, x + 170, y + 70);
  await until(() => window.bounds).toEqual({ x: x + 120, y: y + 60, width: 484, height: 638 });
  await window.setAspectRatio(484 / 638);
  await drag(x + 121, y + 300, x + 21, y + 300);
  await until(() => window.bounds).toMatchObject({ x: x + 20, y: y + 60, width: 584 });
  expect(window.bounds.width / window.bounds.height).toBeCloseTo(484 / 638, 2);
  window.close();
});

test("editable text has the edit menu, whose entries act like keys", async () => {
  const { window } = await openWindow({ editMenu: ["cut", "separator", "paste", "selectAll"] });
  await window.reveal();
  await opened.shell.clipboard.writeText("pasted ");
  await window.evaluate("document.querySelector('textarea').setSelectionRange(0, 0)");
  const { x, y } = window.bounds;
  await useDisplay("mousemove", x + 100, y + 50, "click", 3, "sleep", 0.1, "key", "Down", "Return"); // cut is disabled
  const text = () => window.evaluate("document.querySelector('textarea').value");
  await until(text).toContain("pasted");
  window.close();
});

test("the browser's own keys do nothing", async () => {
  const { window } = await openWindow();
  await window.reveal();
  const { x, y } = window.bounds;
  await useDisplay("mousemove", x + 100, y + 300, "click", 1);
  const keys = [
    "ctrl+n",
    "ctrl+t",
    "ctrl+shift+n",
    "ctrl+w",
    "ctrl+u",
    "ctrl+j",
    "ctrl+h",
    "ctrl+shift+i",
    "F1",
    "F11",
    "F12",
  ];
  await useDisplay("key", "--delay", 40, ...keys, "ctrl+plus", "alt+Left", "F5");
  await useDisplay("key", "ctrl+a", "sleep", 0.2);
  expect(window.destroyed).toBe(false);
  expect(window.state.fullscreen).toBe(false);
  expect(await window.evaluate("[devicePixelRatio, getSelection().isCollapsed]")).toEqual([1, false]);
  const { stdout } = await promisify(execFile)("wmctrl", ["-l"], {
    env: { ...process.env, DISPLAY: opened.display!.name },
  });
  expect(stdout.trim().split("\n")).toHaveLength(opened.shell.windows().length);
  window.close();
});
