import { toApplication } from "../pageAddress.js";
import type { PageReport, PageSettings } from "../pageReports.js";
import type { EditAction } from "../types.js";
import frame from "../window/world/frame.js?raw";
import keys from "../window/world/keys.js?raw";
import links from "../window/world/links.js?raw";
import menus from "../window/world/menus.js?raw";
import type { ChromiumWindow, Page } from "./chromiumWindow.js";
import { type DragStart, draggedBounds, pulledOff } from "./pointerDrag.js";

/** The scope of the shell's own scripts; the page's scripts can't reach into it. */
const WORLD = "vantorel-shell";
const BINDING = "reportToShell";

/** Runs in the page's own scope, where nothing may be trusted: it can only ask. */
const OPEN_REPLACEMENT = `window.open = (address = "") => {
  dispatchEvent(new CustomEvent("vantorel-open", { detail: new URL(address, document.baseURI).href }));
  return null;
};`;

/** A dark background by the usual weights of red, green and blue. */
function isDark(color: string): boolean {
  const value = Number.parseInt(color.slice(1), 16);
  return 0.3 * (value >> 16) + 0.59 * ((value >> 8) & 255) + 0.11 * (value & 255) < 128;
}

/** Gives a page, before it runs, the manners of a desktop window: its keys, menus, links, title bar and edges. */
export async function addPageWorld(window: ChromiumWindow, page: Page): Promise<void> {
  const { kind, background, editMenu = [], menu = [], menuTitle } = window.options;
  const settings: PageSettings = {
    frameless: kind === "application",
    dark: isDark(background),
    editMenu,
    menuTitle,
    menu: menu.map(({ run: _run, ...item }) => item),
    mac: process.platform === "darwin",
  };
  // An open menu gets its keys before the window does.
  const scripts = [menus, keys, links, frame].map((text) => `{\n${text}\n}`).join("\n");
  const report = `(message) => ${BINDING}(JSON.stringify(message))`;
  const source = `((settings, report) => {\n${scripts}\n})(${JSON.stringify(settings)}, ${report});`;
  const act = followReports(window, page);
  page.devTools.on(
    "Runtime.bindingCalled",
    ({ name, payload }) => {
      if (name === BINDING) act(JSON.parse(payload) as PageReport);
    },
    page.sessionId,
  );
  if (settings.frameless) followEdges(window, page);
  const send = (method: string, params?: object) => page.devTools.send(method, params, page.sessionId);
  await Promise.all([
    send("Runtime.enable"), // without it the binding stays silent
    // Else the browser looks up the place of each error that a page makes: 30 ms at the start, to read its scripts anew.
    send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
    send("Runtime.addBinding", { name: BINDING, executionContextName: WORLD }),
    send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD }),
    send("Page.addScriptToEvaluateOnNewDocument", { source: OPEN_REPLACEMENT }),
  ]);
}

/** Tells each document of the window whether it has edges now. */
function followEdges(window: ChromiumWindow, { devTools, sessionId, targetId }: Page): void {
  let contextId: number | null = null;
  const tell = () => {
    const { maximized, fullscreen } = window.state;
    const expression = `showEdges(${!maximized && !fullscreen})`;
    if (contextId !== null)
      devTools.send("Runtime.evaluate", { contextId, expression }, sessionId).catch(() => {}); // the page may have gone
  };
  devTools.on(
    "Runtime.executionContextCreated",
    ({ context }) => {
      if (context.name !== WORLD || context.auxData.frameId !== targetId) return;
      contextId = context.id;
      tell();
    },
    sessionId,
  );
  window.on("state", tell);
}

function followReports(window: ChromiumWindow, page: Page): (report: PageReport) => void {
  let start: (DragStart & { x: number; y: number }) | null = null;
  return (report) => {
    if (report.type === "open") window.options.openRequested(toApplication(report.address));
    else if (report.type === "menu") window.options.menu?.[report.index]?.run();
    else if (report.type === "edit") runEditCommand(page, report.action);
    else if (report.type === "grab") start = grab(window, report);
    else if (start) window.frame?.place(draggedBounds(start, report.x - start.x, report.y - start.y));
  };
}

/** The modifiers of shortcuts, as the browser numbers them. */
const COMMAND = process.platform === "darwin" ? 4 : 2;
const SHIFT = 8;
const Z = { key: "z", code: "KeyZ", windowsVirtualKeyCode: 90 };
/** A page may have a history of its own, and knows these by their keys alone. */
const HISTORY_KEYS: Partial<Record<EditAction, object>> = {
  undo: { ...Z, modifiers: COMMAND },
  redo: { ...Z, modifiers: COMMAND | SHIFT },
};

/** As if the user had pressed the key of this command, so the page sees the events of real editing. */
function runEditCommand({ devTools, sessionId }: Page, command: EditAction): void {
  const key = { type: "keyDown", key: "", ...HISTORY_KEYS[command], commands: [command] };
  devTools.send("Input.dispatchKeyEvent", key, sessionId).catch(() => {}); // the page may have gone
}

function grab(window: ChromiumWindow, { edges, x, y, area }: Extract<PageReport, { type: "grab" }>) {
  const { state, options, aspectRatio } = window;
  if (state.fullscreen || (state.maximized && edges !== "")) return null;
  let { bounds } = window;
  if (state.maximized) {
    bounds = pulledOff(bounds, window.normalBounds, x);
    window.setMaximized(false).catch(() => {}); // the window may have closed
  }
  return { edges, bounds, minimum: options.minimum, ratio: aspectRatio, area, x, y };
}
