import { setTimeout as wait } from "node:timers/promises";
import type { Browser } from "../browser/launchBrowser.js";
import type { Rect, ShellWindow, Size, WindowOptions } from "../types.js";
import { openBrowserFrame } from "./browserFrame.js";
import { ChromiumWindow, type Page } from "./chromiumWindow.js";
import type { Frame, FrameOptions, FrameState } from "./frame.js";
import { fitLimits } from "./sizeLimits.js";
import type { X11Display } from "./x11Display.js";
import { findWindow, openX11Frame, takeX11Window, X11Frame } from "./x11Frame.js";

/** Pages arrive within 200 ms of their request, on a busy machine within seconds. */
const ARRIVAL_MS = 60_000;
/** The browser itself hears of changed displays, and takes its time to follow. */
const SCREEN_CHANGE_MS = 1_000;
/** A page that still shows nothing then never will; on a busy machine the first picture takes seconds. */
const PAINT_WAIT_MS = 10_000;
/** After its browser has died: later, it would take the keyboard from the window that the user writes in by then. */
const RETURN_WAIT_MS = 1_000;

export type WorkArea = Rect & { primary: boolean };

interface ScreenInfo {
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
  isPrimary: boolean;
}

export interface RegistryOptions {
  /** Null where the shell can't reach the windows of the desktop, and without a display. */
  display: X11Display | null;
  workAreas: WorkArea[];
  /** Gives the page of a window, still paused, its scripts. */
  prepare(window: ChromiumWindow, page: Page): Promise<unknown>;
  closed(window: ChromiumWindow): void;
  screensChanged(): void;
}

/** The windows that exist, and the pages of the browser that belong to them. */
export class WindowRegistry {
  readonly #options: RegistryOptions;
  readonly #windows = new Set<ChromiumWindow>();
  readonly #byTarget = new Map<string, ChromiumWindow>();
  workAreas: WorkArea[];

  constructor(options: RegistryOptions) {
    this.#options = options;
    this.workAreas = options.workAreas;
    let timer: NodeJS.Timeout | undefined;
    options.display?.watchScreens(() => {
      clearTimeout(timer);
      timer = setTimeout(() => void this.#followScreens(), SCREEN_CHANGE_MS).unref();
    });
  }

  async #followScreens(): Promise<void> {
    const page = this.all.find((window) => window.page)?.page;
    if (!page) return; // the next window asks anyway
    await this.#readScreens(page).catch(() => {}); // it may have closed
    this.#options.screensChanged();
  }

  /** Resolves to the number of pixels in one of ours. */
  async #readScreens({ devTools, sessionId }: Page): Promise<number> {
    const { screenInfos } = await devTools.send<{ screenInfos: ScreenInfo[] }>(
      "Emulation.getScreenInfos",
      {},
      sessionId,
    );
    this.workAreas = screenInfos.map((screen) => ({
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
      primary: screen.isPrimary,
    }));
    return screenInfos[0]?.devicePixelRatio ?? 1;
  }

  get all(): readonly ChromiumWindow[] {
    return [...this.#windows];
  }

  /** The window whose main frame this is. */
  ofMainFrame(frameId: string): ChromiumWindow | null {
    return this.#byTarget.get(frameId) ?? null;
  }

  open(options: WindowOptions, browser: Promise<Browser>): ChromiumWindow {
    const window = new ChromiumWindow(options, this.#place(options));
    this.#windows.add(window);
    this.#show(window, browser);
    return window;
  }

  /** Gives the windows of a browser that has died to the next one. */
  reopen(browser: Promise<Browser>): void {
    this.#byTarget.clear();
    for (const window of this.all) {
      window.lost();
      this.#show(window, browser);
    }
  }

  closeAll(): void {
    for (const window of this.all) this.#gone(window);
  }

  #show(window: ChromiumWindow, browser: Promise<Browser>): void {
    const { entry } = window;
    browser
      .then((started) => started.openWindow(entry, window.options.kind === "website"))
      .then(() => wait(ARRIVAL_MS, undefined, { ref: false }))
      .catch(() => {})
      .finally(() => {
        if (!window.page && window.entry === entry) this.#gone(window); // the browser has refused it
      });
  }

  /** Takes the pages of a browser that has just started. */
  follow({ devTools }: Browser): void {
    devTools.on("Target.attachedToTarget", ({ sessionId, targetInfo: { targetId, type, url } }) => {
      const window = this.all.find(({ entry }) => entry === url);
      if (window && type === "page") {
        void this.#join(window, { devTools, sessionId, targetId });
        return;
      }
      // Nobody opens pages but the shell; workers may run.
      const [method, params] =
        type === "page" ? ["Target.closeTarget", { targetId }] : ["Runtime.runIfWaitingForDebugger", {}];
      devTools.send(method, params, type === "page" ? undefined : sessionId).catch(() => {});
    });
    devTools.on("Target.detachedFromTarget", ({ sessionId }) => {
      devTools.forget(sessionId);
      const window = this.all.find(({ page }) => page?.sessionId === sessionId);
      if (window) this.#gone(window);
    });
  }

  async #join(window: ChromiumWindow, page: Page): Promise<void> {
    this.#byTarget.set(page.targetId, window);
    const prepared = this.#options.prepare(window, page).catch(() => {}); // the page may have gone
    const joined = window.join(page, this.#openFrame(window, page, prepared));
    await prepared;
    await page.devTools.send("Runtime.runIfWaitingForDebugger", {}, page.sessionId).catch(() => {});
    await joined;
    // From now on it has a frame to be shown in, unless it has closed.
    if (window.frame && (window.options.visible || window.stoodAs?.hidden === false)) showWhenPainted(window);
  }

  /**
   * The window goes to its page once it has its frame. Should the browser still be noting the scripts then, as on a busy
   * machine, the page would run without them, and so without its bridge.
   */
  async #openFrame(window: ChromiumWindow, page: Page, prepared: Promise<unknown>): Promise<Frame> {
    const { display } = this.#options;
    const { kind, minimum, title, background } = window.options;
    // Side by side: until it is hidden, the new window has the keyboard of whatever program the user is writing in.
    const [scale, taken] = await Promise.all([
      this.#readScreens(page),
      display && takeX11Window(display, classOf(window)),
    ]);
    const { stoodAs } = window;
    const options: FrameOptions = {
      // Anew: only the browser knows how many pixels are one of ours.
      bounds: stoodAs?.normalBounds ?? this.#place(window.options),
      limits: (ratio) => fitLimits({ minimum, ratio }, this.#room),
      title,
      background,
      decorated: kind === "website",
      changed: (state) => window.follow(state),
      destroyed: () => window.leaveDesktop(),
    };
    const frame = await (display && taken
      ? openX11Frame(display, taken, scale, options)
      : openBrowserFrame(page.devTools, page.sessionId, options));
    const parentId = idOnX11(window.options.parent);
    if (frame instanceof X11Frame && parentId) frame.setParent(parentId);
    if (stoodAs) await restore(frame, stoodAs, window.aspectRatio);
    await prepared;
    return frame;
  }

  /** Puts the dialog that another program is about to show in front of its window. */
  bringToFront(processId: number, parent: ShellWindow | null): void {
    const { display } = this.#options;
    if (!display) return;
    void findWindow(display, async (id) => (await display.values(id, "_NET_WM_PID"))[0] === processId)
      .then((id) => {
        const parentId = idOnX11(parent);
        if (parentId) display.setParent(id, parentId);
        display.activate(id);
      })
      .catch(() => {}); // it shows none, or has already closed it
  }

  #gone(window: ChromiumWindow): void {
    if (!this.#windows.delete(window)) return;
    if (window.page) this.#byTarget.delete(window.page.targetId);
    window.gone();
    for (const other of this.#windows) if (other.options.parent === window) other.close();
    this.#options.closed(window);
  }

  /** What every screen has: a window may come to stand on any of them. */
  get #room(): Size {
    const least = (side: keyof Size) => Math.min(...this.workAreas.map((area) => area[side]));
    return { width: least("width"), height: least("height") };
  }

  /** Complete bounds: a window without a place opens in the middle of the primary screen. */
  #place({ bounds, minimum }: WindowOptions): Rect {
    const { x, y } = bounds;
    const holds = (area: Rect) =>
      x! >= area.x && x! < area.x + area.width && y! >= area.y && y! < area.y + area.height;
    const area =
      this.workAreas.find(holds) ?? this.workAreas.find(({ primary }) => primary) ?? this.workAreas[0];
    const least = fitLimits({ minimum, ratio: null }, area ?? this.#room).minimum;
    const width = bounds.width > minimum.width ? bounds.width : least.width;
    const height = bounds.height > minimum.height ? bounds.height : least.height;
    return {
      x: x ?? Math.round((area?.x ?? 0) + Math.max(0, (area?.width ?? width) - width) / 2),
      y: y ?? Math.round((area?.y ?? 0) + Math.max(0, (area?.height ?? height) - height) / 2),
      width,
      height,
    };
  }
}

/** The browser names the window's class after the address: host, two underscores, path with underscores. */
function classOf({ entry }: ChromiumWindow): string {
  const { hostname, pathname } = new URL(entry);
  return `${hostname}__${pathname.slice(1).replace("/", "_")}`;
}

const idOnX11 = (window: ShellWindow | null | undefined): number | null =>
  window instanceof ChromiumWindow && window.frame instanceof X11Frame ? window.frame.id : null;

/** Puts a new frame, still hidden, in the place of the one that a dead browser has taken along. */
async function restore(frame: Frame, { maximized, fullscreen, onTop }: FrameState, ratio: number | null) {
  if (maximized) await frame.setMaximized(true);
  if (fullscreen) await frame.setFullscreen(true);
  if (onTop) await frame.setOnTop(true);
  if (ratio !== null) await frame.setAspectRatio(ratio);
}

/** The browser fills a new window with white; on a dark page that would be a flash. */
function showWhenPainted(window: ChromiumWindow): void {
  const show = () => {
    clearTimeout(timer);
    if (window.revealed) return;
    if (window.stoodAs?.focused === false) void comeBack(window, window.stoodAs);
    else void window.reveal();
  };
  const timer = setTimeout(show, window.stoodAs ? RETURN_WAIT_MS : PAINT_WAIT_MS);
  window.on("ready", show);
  window.on("closed", () => clearTimeout(timer));
}

/** Of a window in which the user wasn't when its browser died: he may be writing in another one, or another program. */
async function comeBack(window: ChromiumWindow, { visible }: FrameState): Promise<void> {
  await window.revealBehind();
  if (!visible) await window.minimize();
}
