/*
 * Drives a browser on an X display and checks its windows from several sides: what the shell
 * reports, what scripts in the pages see, and what desktop tools such as xprop and wmctrl say. One
 * shell and one hand are made before the first test and shared; a test that needs another scale or
 * kills the browser opens a shell of its own. Window manager and browser are separate processes,
 * so a change is usually followed by polling with until. After each test the shared shell's
 * windows are closed, because the next test uses the same screen.
 */
import { execFile, spawn } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { chromiumPath } from "@vantorel/testing";
import { type Hand, handAt } from "@vantorel/testing/hand";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "../src/index.js";
import type { ChromiumWindow } from "../src/windows/chromiumWindow.js";
import type { X11Frame } from "../src/windows/x11Frame.js";
import { killBrowser, openShell, type TestShell } from "./openShell.js";
import { htmlPage, PAGE, windowOptions } from "./pages.js";

const TITLE_BAR = `<style>body { margin: 0 } header { height: 30px; app-region: drag }</style><header></header>`;

let opened: TestShell;
let hand: Hand;
beforeAll(async () => {
  opened = await openShell();
  hand = handAt(opened.display!.name);
  opened.shell.servePages(async () => htmlPage(`${TITLE_BAR}<textarea>text</textarea>`));
});
afterEach(async () => {
  for (const window of opened.shell.windows()) window.close(); // one that is left would cover the next test's
  await until(() => opened.shell.windows().length).toBe(0);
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

/**
 * Repeats the matcher every 10 ms until it holds or Vitest's time for polling is up. The condition
 * may return a promise, as evaluate does. The result must be awaited, or a failure goes unnoticed.
 */
const until = (condition: () => unknown) => expect.poll(condition, { interval: 10 });

/**
 * Waits until the menu's element is in the page: keys sent sooner could go to the page instead.
 * Button 1 is the left one, 3 the right one.
 */
async function openMenu(window: ShellWindow, place: Parameters<Hand["press"]>[1], button: number) {
  await hand.press(window, place, "click", button);
  await until(() => window.evaluate("document.querySelector('vantorel-menu') !== null")).toBe(true);
}

test("a window opens in its bounds, moves, keeps its minimum and returns from maximised and full screen", async () => {
  const { window, events } = await openWindow();
  await window.reveal();
  const bounds = { x: 100, y: 80, width: 484, height: 638 };
  await until(() => [window.bounds, window.contentBounds]).toEqual([bounds, bounds]);
  // In the first window the browser likes to show a bar of its own.
  await until(() => window.evaluate("[innerWidth, innerHeight]")).toEqual([484, 638]);

  const other = { x: 300, y: 50, width: 600, height: 700 };
  await window.setBounds(other);
  await until(() => window.bounds).toEqual(other); // a busy window manager is late
  // As sets, the two say only that each of these three events came at least once. Order and
  // repetition are left open, but a "closing" or "closed" would fail.
  expect(new Set(events)).toEqual(new Set(["state", "move", "resize"]));

  // The display is 1600 x 1000 and nothing is reserved at its edges here, so both states fill it.
  // Meanwhile normalBounds must keep the place to go back to.
  for (const name of ["maximized", "fullscreen"] as const) {
    const set = (on: boolean) => (name === "maximized" ? window.setMaximized(on) : window.setFullscreen(on));
    await set(true);
    await until(() => [window.state[name], window.bounds]).toEqual([
      true,
      { x: 0, y: 0, width: 1600, height: 1000 },
    ]);
    expect(window.normalBounds).toEqual(other);
    await set(false);
    await until(() => [window.state[name], window.bounds]).toEqual([false, other]);
  }

  await window.setBounds({ x: 300, y: 50, width: 10, height: 10 });
  await until(() => window.bounds).toMatchObject({ width: 300, height: 200 });
});

test("a part of a page is copied as it stands", async () => {
  const { window } = await openWindow();
  await window.reveal();
  // The first animation callback still runs before the new background is painted, the second one
  // only for the frame after that. The promise is the script's value, so evaluate returns when the
  // colours have been drawn.
  await window.evaluate(`document.body.style = "height: 100vh; background: linear-gradient(90deg, red 50%, lime 50%)";
    new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))`);
  // The window is 484 wide, so red turns to lime at x = 242. The part from 232 to 252 has ten
  // columns of each: its column 5 is x = 237 and red, its column 15 is x = 247 and lime.
  const picture = Buffer.from(await window.capture({ x: 232, y: 300, width: 20, height: 30 }));
  const colours = await window.evaluate(`(async () => {
    const bytes = Uint8Array.from(atob("${picture.toString("base64")}"), (sign) => sign.charCodeAt(0));
    const picture = await createImageBitmap(new Blob([bytes]));
    const canvas = new OffscreenCanvas(picture.width, picture.height).getContext("2d");
    canvas.drawImage(picture, 0, 0);
    const colourAt = (x) => [...canvas.getImageData(x, 5, 1, 1).data].join();
    return [picture.width, picture.height, colourAt(5), colourAt(15)];
  })()`);
  expect(colours).toEqual([20, 30, "255,0,0,255", "0,255,0,255"]);
});

test("a window without a place opens in the middle, also where two pixels of the screen are one of ours", async () => {
  const chromium = `${opened.folder}/browser-in-double-size`;
  // The exec puts the browser in the place of the script's process, so that signals and pipes
  // meant for the started process reach the browser itself.
  const script = `#!/bin/sh\nexec "${chromiumPath()}" --force-device-scale-factor=2 "$@"`;
  await writeFile(chromium, script, { mode: 0o755 });
  const environment = { ...process.env, DISPLAY: opened.display!.name };
  const { shell, close } = await openShell({ chromium, environment });
  shell.servePages(async () => htmlPage("<h1>Page</h1>"));
  const window = shell.openWindow(windowOptions({ bounds: { width: 400, height: 300 } }));
  await window.load(PAGE);
  // The display's 1600 x 1000 pixels are 800 x 500 at a factor of two: (800 - 400) / 2 = 200 and
  // (500 - 300) / 2 = 100.
  expect(window.bounds).toEqual({ x: 200, y: 100, width: 400, height: 300 });

  // The screen has 800 x 500 of ours: nobody could get at what lies below it.
  const size = { width: 484, height: 638 };
  const tall = shell.openWindow(windowOptions({ bounds: size, minimum: size }));
  await tall.setAspectRatio(size.width / size.height);
  await tall.load(PAGE);
  await tall.reveal();
  // The width fits and is centred: (800 - 484) / 2 = 158. The height of 638 is cut to the screen's
  // 500, although both the minimum and the ratio ask for more.
  expect(tall.bounds).toEqual({ x: 158, y: 0, width: 484, height: 500 });
  await tall.setMaximized(true);
  await until(() => tall.bounds).toEqual({ x: 0, y: 0, width: 800, height: 500 });
  await close();
});

test("a hidden window appears as it was told meanwhile; minimising hides it again", async () => {
  const { window } = await openWindow({ visible: false });
  await window.setMaximized(true);
  await window.setOnTop(true);
  expect(window.state).toMatchObject({ visible: false, maximized: true });
  await window.reveal();
  await until(() => window.state).toMatchObject({ visible: true, maximized: true, onTop: true });
  expect(window.normalBounds).toEqual({ x: 100, y: 80, width: 484, height: 638 });
  await window.minimize();
  await until(() => window.state.visible).toBe(false);
  await window.reveal();
  await until(() => window.state).toMatchObject({ visible: true, maximized: true });
});

test("closing tells the last values, then that the window has gone; its children go with it", async () => {
  const { window } = await openWindow();
  const { window: child } = await openWindow({ parent: window });
  // Each entry records what a listener can read at that moment. In "closing" the window still
  // knows its width; in "closed" it counts as destroyed and the shell no longer lists it.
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

test("a window has its parent's icon, where its page names none", async () => {
  const { window } = await openWindow();
  const iconOf = async (of: ShellWindow) => {
    const { id } = (of as ChromiumWindow).frame as X11Frame;
    const env = { ...process.env, DISPLAY: opened.display!.name };
    return (await promisify(execFile)("xprop", ["-id", String(id), "_NET_WM_ICON"], { env })).stdout;
  };
  const globe = await iconOf(window);
  await window.evaluate(`{
    const icon = document.createElement("link");
    icon.rel = "icon";
    icon.href = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'><rect width='9' height='9'/></svg>";
    document.head.append(icon);
  }`);
  await until(() => iconOf(window)).not.toBe(globe);
  const { window: child } = await openWindow({ parent: window });
  await until(() => iconOf(child)).toBe(await iconOf(window));
});

test("two windows share one storage, until it is cleared", async () => {
  const [{ window: one }, { window: two }] = [await openWindow(), await openWindow()];
  // The 0 at the end makes this return at once; evaluate would otherwise wait for a promise that
  // is kept only by the write below. A storage event goes to the other documents of an origin, not
  // to the writer, so the listener has to be in the second window.
  await two.evaluate(
    "heard = new Promise((done) => addEventListener('storage', ({ newValue }) => done(newValue))); 0",
  );
  await one.evaluate("localStorage.setItem('journal', 'text')");
  expect(await two.evaluate("heard")).toBe("text");
  await opened.shell.clearPageData();
  expect(await two.evaluate("localStorage.length")).toBe(0);
});

test("the page's title bar moves the window and its edges resize it, within the ratio", async () => {
  const { window } = await openWindow();
  await window.reveal();
  const { x, y } = window.bounds;
  // Goes half of the way twice with button 1 held down. The two dashes end the options of the
  // mouse command, so that a distance such as -50 isn't taken for one.
  const drag = (from: [x: number, y: number], dx: number, dy: number) =>
    hand.press(
      window,
      from,
      ...["mousedown", 1, "mousemove_relative", "--", dx / 2, dy / 2],
      ...["mousemove_relative", "--", dx / 2, dy / 2, "mouseup", 1],
    );
  await drag([50, 10], 120, 60);
  await until(() => window.bounds).toEqual({ x: x + 120, y: y + 60, width: 484, height: 638 });
  await window.setAspectRatio(484 / 638);
  // x = 1 lies on the left edge. The right edge stays, while the left one goes from x + 120 to x +
  // 20 and the width from 484 to 584. The height follows the ratio: 584 * 638 / 484 is about 770.
  // Whole pixels can't meet the ratio exactly, so it is compared to two places.
  await drag([1, 240], -100, 0);
  await until(() => window.bounds).toMatchObject({ x: x + 20, y: y + 60, width: 584 });
  expect(window.bounds.width / window.bounds.height).toBeCloseTo(484 / 638, 2);

  // What the page has in its corner is reached there only when there is no edge to take hold of.
  const corner = () => window.evaluate("document.elementFromPoint(innerWidth - 1, 1).localName");
  expect(await corner()).toBe("vantorel-edges");
  await window.setMaximized(true);
  await until(corner).toBe("header");
  await window.setMaximized(false);
  await until(corner).toBe("vantorel-edges");
});

test("editable text has the edit menu, whose entries act like keys", async () => {
  const { window } = await openWindow({ editMenu: ["cut", "separator", "paste", "undo"] });
  await window.reveal();
  await opened.shell.clipboard.writeText("pasted ");
  await window.evaluate("document.querySelector('textarea').setSelectionRange(0, 0)");
  const choose = async (...keys: string[]) => {
    await openMenu(window, "textarea", 3);
    await hand.do(window, "key", ...keys);
  };
  await choose("Down", "Return"); // cut is disabled
  const text = () => window.evaluate("document.querySelector('textarea').value");
  await until(text).toContain("pasted");

  // Down passes over the disabled cut and the separator: the first one reaches paste, the second
  // one undo.
  const undo = () => choose("Down", "Down", "Return");
  await undo();
  await until(text).not.toContain("pasted");
  // A page with a history of its own.
  await window.evaluate(
    `addEventListener("keydown", (event) => {
      event.preventDefault();
      document.title = event.ctrlKey + event.key;
    })`,
  );
  // The entry has to arrive in the page as the key event Ctrl+Z: true + "z" gives "truez". An undo
  // done directly in the text field would leave the title as it was.
  await undo();
  await until(() => window.evaluate("document.title")).toBe("truez");
});

test("a window's menu opens from its bar and at the pointer, and an open menu gets the keys before the window", async () => {
  const chosen: string[] = [];
  const run = (name: string) => () => void chosen.push(name);
  const menu = [
    { label: "Back", key: "Alt+Left", run: run("back") },
    { label: "Close", key: "CommandOrControl+W", startsGroup: true, run: run("close") },
    { key: "Escape", run: run("escape") },
  ];
  const { window } = await openWindow({ menuTitle: "Page", menu });
  await window.reveal();
  await openMenu(window, [25, 14], 1);
  await hand.do(window, "key", "Down", "Down", "Return");
  await until(() => chosen).toEqual(["close"]);
  await openMenu(window, [200, 300], 3);
  // The open menu uses up the first Escape; the second one goes to the window and runs its entry.
  // Were the first passed on as well, the entry would run twice.
  await hand.do(window, "key", "Escape", "Escape");
  await until(() => chosen).toEqual(["close", "escape"]);
});

test("a keyboard for another script copies and pastes as well", async () => {
  const { window } = await openWindow();
  await window.reveal();
  const env = { ...process.env, DISPLAY: opened.display!.name };
  const setKeyboard = (layout: string) => promisify(execFile)("setxkbmap", [layout], { env });
  await hand.press(window, "textarea");
  await setKeyboard("ru");
  const [control, a, c, v] = [37, 38, 54, 55]; // where they are on every keyboard
  // Select all, copy, paste, paste: the first paste replaces the selection with the same text and
  // the second one adds it again, hence the text twice at the end.
  const edit = [a, c, v, v].flatMap((key) => [
    "keydown",
    control,
    "key",
    key,
    "keyup",
    control,
    "sleep",
    0.1,
  ]);
  const text = () => window.evaluate("document.querySelector('textarea').value");
  const before = await text();
  // The layout belongs to the shared display, so it is set back even when the typing fails; later
  // tests send keys by name.
  await hand.do(window, ...edit).finally(() => setKeyboard("us"));
  await until(text).toBe(`${before}${before}`);
});

test("the work areas follow the desktop while the application runs", async () => {
  const { shell, display } = opened;
  const { window } = await openWindow();
  await window.reveal();
  let changes = 0;
  shell.on("work-areas", () => changes++);
  const panel = (window as ChromiumWindow).frame as X11Frame; // passes for one at the left edge
  // The numbers stand for left, right, top and bottom. With 300 pixels reserved at the left, 1600
  // - 300 = 1300 remain from x = 300 on.
  const strut = ["-f", "_NET_WM_STRUT", "32c", "-set", "_NET_WM_STRUT", "300, 0, 0, 0"];
  const env = { ...process.env, DISPLAY: display!.name };
  await promisify(execFile)("xprop", ["-id", String(panel.id), ...strut], { env });
  await until(() => shell.workAreas()).toEqual([{ x: 300, y: 0, width: 1300, height: 1000, primary: true }]);
  expect(changes).toBeGreaterThan(0);
});

test("the browser's own keys do nothing", async () => {
  const { window } = await openWindow();
  await window.reveal();
  await hand.press(window, [100, 300]);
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
  const pages: unknown[] = [];
  // Subscribed before the first key is sent: a page that one of the keys opens would be announced
  // here, and the list must still be empty at the end.
  (window as ChromiumWindow).page!.devTools.on("Target.attachedToTarget", (page) => pages.push(page));
  // ctrl+a comes last and is the one key here that has an effect. Once the page has a selection,
  // the keys before it have been delivered too, and only then do the checks that nothing has
  // happened mean something.
  await hand.do(window, "key", "--delay", 40, ...keys, "ctrl+plus", "alt+Left", "F5", "ctrl+a");
  await until(() => window.evaluate("getSelection().isCollapsed")).toBe(false);
  expect(window.destroyed).toBe(false);
  expect(window.state.fullscreen).toBe(false);
  expect(await window.evaluate("devicePixelRatio")).toBe(1);
  await hand.press(window, "textarea");
  await hand.do(window, "key", "--delay", 40, "ctrl+u", "ctrl+shift+Delete", "shift+Escape");
  expect(pages).toEqual([]);
  const { stdout } = await promisify(execFile)("wmctrl", ["-l"], {
    env: { ...process.env, DISPLAY: opened.display!.name },
  });
  expect(stdout.trim().split("\n")).toHaveLength(opened.shell.windows().length);
});

test("a minimised window goes on with its work", async () => {
  const { window } = await openWindow();
  await window.reveal();
  await window.minimize();
  await until(() => window.evaluate("document.hidden")).toBe(true);
  // A beat every 20 ms makes up to 75 in 1.5 s. A browser that slows the timers of a hidden page
  // to one a second would leave one or two, so 20 tells the cases apart. The comma expression
  // stops the timer, then gives the count.
  const beats = `new Promise((done) => {
    let count = 0;
    const timer = setInterval(() => count++, 20);
    setTimeout(() => done((clearInterval(timer), count)), 1_500);
  })`;
  expect(await window.evaluate(beats)).toBeGreaterThan(20);
});

test("the windows of a browser that dies come back as they were; the third time in a minute is the last", async () => {
  const mortal = await openShell();
  const { shell, logged, ended } = mortal;
  shell.servePages(async () => htmlPage(TITLE_BAR));
  shell.handle("nothing", () => undefined);
  // With this listener, windows lost with their browser mustn't count as closed: the shell would
  // quit instead of opening them again.
  shell.on("all-closed", () => shell.quit());
  const [window, minimized, hidden, above] = [{}, {}, { visible: false }, {}].map((options) =>
    shell.openWindow(windowOptions(options)),
  ) as [ShellWindow, ShellWindow, ShellWindow, ShellWindow];
  await Promise.all([window, minimized, hidden, above].map((each) => each.load(PAGE)));
  const bounds = { x: 200, y: 90, width: 600, height: 500 };
  await window.reveal();
  await window.setBounds(bounds);
  await until(() => window.bounds).toEqual(bounds);
  await window.setMaximized(true);
  const user = handAt(mortal.display!.name);
  const hasKeyboard = (each: ShellWindow | string) => until(() => user.hasKeyboard(each)).toBe(true);
  const env = { ...process.env, DISPLAY: mortal.display!.name };
  // Both lines of output end in a window id. The stacking list runs from bottom to top, so its
  // last id is the topmost window, which must also be the active one.
  const isActiveOnTop = async () => {
    const order = ["-root", "_NET_CLIENT_LIST_STACKING", "_NET_ACTIVE_WINDOW"];
    const { stdout } = await promisify(execFile)("xprop", order, { env });
    const [top, active] = stdout.split("\n").map((line) => line.split(" ").at(-1));
    return top === active;
  };
  await minimized.reveal();
  await hasKeyboard(minimized);
  await minimized.minimize();
  await hasKeyboard(window);
  await above.reveal();
  await hasKeyboard(above);
  await user.press(window, [1500, 900]); // beside the other one
  // In the first round a window of the shell has the keyboard when the browser dies and must get
  // it back. In the second a dialog of another program has it, and the returning windows mustn't
  // take it away.
  for (const front of [window, "Elsewhere"]) {
    if (front === "Elsewhere") spawn("zenity", ["--entry", `--title=${front}`], { env, stdio: "ignore" });
    await hasKeyboard(front);
    // Listens before the browser is killed, or the event could be missed.
    const loaded = new Promise<void>((done) => window.on("loaded", done));
    await killBrowser(mortal, "--remote-debugging-pipe");
    await loaded;
    expect(await window.evaluate("bridge.request('nothing').then(() => location.pathname)")).toBe(
      "/index.html",
    );
    await until(() => [window, minimized, hidden, above].map(({ state }) => state.visible)).toEqual([
      true,
      false,
      false,
      true,
    ]);
    await until(() => window.state.maximized).toBe(true);
    expect(window.normalBounds).toEqual(bounds);
    await hasKeyboard(front);
    await until(isActiveOnTop).toBe(true);
  }
  // The loop has killed two browsers. After this third one the shell gives up: ended resolves to 1
  // and the last line logged says why.
  await killBrowser(mortal, "--remote-debugging-pipe");
  expect(await ended).toBe(1);
  expect(logged.at(-1)).toContain("keeps ending");
  await mortal.close();
});

test("a window that another program destroys has closed for the application too", async () => {
  const { window } = await openWindow();
  await window.reveal();
  const { id } = (window as ChromiumWindow).frame as X11Frame;
  await promisify(execFile)("xdotool", ["windowclose", `${id}`], { env: { DISPLAY: opened.display!.name } });
  await until(() => window.destroyed).toBe(true);
});

test("a window that is still on its way when its browser dies comes back with the next one", async () => {
  const window = opened.shell.openWindow(windowOptions()) as ChromiumWindow;
  window.leaveDesktop();
  await window.load(PAGE);
  for (let turn = 0; turn < 3; turn++) expect(await window.evaluate("document.readyState")).toBe("complete");
});

test("a page that holds back its closing stays until it closes by itself", async () => {
  const { window } = await openWindow();
  await window.reveal();
  await window.evaluate(
    `addEventListener("beforeunload", (event) => {
      event.preventDefault();
      document.title = "finishing";
    })`,
  );
  // A browser lets beforeunload hold a page back only after the user has done something in it,
  // hence the click and the letter before alt+F4.
  await hand.press(window, "textarea");
  await hand.do(window, "key", "a", "alt+F4");
  await until(() => window.evaluate("document.title")).toBe("finishing");
  // Emptied so that the next "finishing" can come only from the second request.
  await window.evaluate("document.title = ''");
  // Not awaited yet: the page holds its closing back, so the promise stays open until close ends
  // the window without waiting for the page.
  const closed = window.askToClose();
  await until(() => window.evaluate("document.title")).toBe("finishing");
  window.close();
  await closed;
});
