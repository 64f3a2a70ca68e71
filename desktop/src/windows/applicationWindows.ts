import { join } from "node:path";
import type { DesktopShell, EditAction, ShellWindow, WindowOptions } from "@vantorel/shell";
import { ABORTED } from "@vantorel/shell/types";
import { isAllowedExternalUrl, isTrustedRendererUrl, type PageOrigin } from "../security/pageTrust.js";
import { LIVE_NOTE_PLACEMENT_FILE_NAME, PIN_BOARD_PLACEMENT_FILE_NAME } from "../storage/dataFiles.js";
import { createPanelState, followPanelBounds, type WindowPanelState } from "./panelExtension.js";
import { loadRenderer } from "./rendererPages.js";
import { createWebsiteWindow, isVantorelWebsiteUrl } from "./websiteWindow.js";
import {
  BASE_WINDOW_ASPECT,
  BASE_WINDOW_SIZE,
  initialPinBoardBounds,
  MIN_PIN_BOARD_SIZE,
} from "./windowDefaults.js";
import { WindowPlacement } from "./windowPlacement.js";
import { bestWorkArea, boundsOnScreen, ensureWindowIsReachable } from "./workAreas.js";

const EDIT_MENU: readonly EditAction[] = [
  "undo",
  "redo",
  "separator",
  "cut",
  "copy",
  "paste",
  "delete",
  "separator",
  "selectAll",
];

export interface ApplicationWindowsOptions {
  shell: DesktopShell;
  pages: PageOrigin;
  /** The live note opens hidden: for the built-in self-test. */
  hidden?: boolean;
}

/** The two windows of the application. Each exists at most once. */
export class ApplicationWindows {
  readonly #shell: DesktopShell;
  readonly #pages: PageOrigin;
  readonly #hidden: boolean;
  readonly #liveNotePlacement: WindowPlacement;
  readonly #pinBoardPlacement: WindowPlacement;
  readonly #panels = new WeakMap<ShellWindow, WindowPanelState>();
  /** By the link that opened them. */
  readonly #websites = new Map<string, ShellWindow>();
  #liveNote: ShellWindow | null = null;
  #pinBoard: ShellWindow | null = null;
  #pinBoardShown: Promise<void> = Promise.resolve();

  constructor({ shell, pages, hidden = false }: ApplicationWindowsOptions) {
    this.#shell = shell;
    this.#pages = pages;
    this.#hidden = hidden;
    const { userData } = shell;
    this.#liveNotePlacement = new WindowPlacement(
      join(userData, LIVE_NOTE_PLACEMENT_FILE_NAME),
      BASE_WINDOW_SIZE,
    );
    this.#pinBoardPlacement = new WindowPlacement(join(userData, PIN_BOARD_PLACEMENT_FILE_NAME));
    shell.on("work-areas", () => {
      for (const window of shell.windows()) ensureWindowIsReachable(window, shell).catch(() => {}); // it may be closing
    });
  }

  get liveNote(): ShellWindow | null {
    return this.#liveNote;
  }
  get pinBoard(): ShellWindow | null {
    return this.#pinBoard;
  }

  /** Opens a live-note window where the last one stood, but in its first size. It becomes the current one. */
  createWindow(): ShellWindow {
    const placement = this.#liveNotePlacement;
    const window = this.#open({
      title: "Vantorel",
      background: "#222027", // of the page's title bar
      bounds: { ...placement.state?.bounds, ...BASE_WINDOW_SIZE },
      minimum: BASE_WINDOW_SIZE,
      visible: !this.#hidden,
    });
    this.#liveNote = window;
    window.on("closed", () => {
      if (this.#liveNote === window) this.#liveNote = null;
    });
    let isPlaced = placement.state === null;
    window.on("ready", () => {
      if (isPlaced) return;
      isPlaced = true;
      // Only now the screens are known, and they may be others than last time.
      const bounds = boundsOnScreen(window.bounds, this.#shell.workAreas());
      window.setBounds(bounds).catch(() => {}); // it may be closing
    });
    const panel = this.panelOf(window);
    placement.follow(window, () => panel.raisedBy);
    followPanelBounds(window, panel);
    window.setAspectRatio(BASE_WINDOW_ASPECT).catch(() => {}); // the window may close before it is there
    loadRenderer(window, this.#pages);
    return window;
  }

  /** The pin board; a new one comes on the screen by itself when there is something to see. */
  createPinBoardWindow(): ShellWindow {
    if (this.#pinBoard) return this.#pinBoard;
    const restored = this.#pinBoardPlacement.state;
    const window = this.#open({
      title: "Vantorel — Pin Board",
      background: "#131216",
      bounds:
        restored?.bounds ??
        initialPinBoardBounds(bestWorkArea(this.#shell.workAreas(), this.#liveNote?.bounds)),
      minimum: MIN_PIN_BOARD_SIZE,
      visible: false,
    });
    this.#pinBoard = window;
    window.on("closed", () => {
      if (this.#pinBoard === window) this.#pinBoard = null;
    });

    this.#pinBoardShown = hasSomethingToShow(window).then(async () => {
      await ensureWindowIsReachable(window, this.#shell); // maximised, it would return to where it can't be seen
      if (restored?.maximized) await window.setMaximized(true);
      if (restored?.fullscreen) await window.setFullscreen(true);
      this.#pinBoardPlacement.follow(window); // only now it stands as it did
      await this.#reveal(window);
    });
    this.#pinBoardShown.catch(() => {}); // heard by those who asked for the window
    loadRenderer(window, this.#pages, "pinboard");
    return window;
  }

  /**
   * Brings the pin board to the front, opening it when there is none. One that was just closing, or that the browser
   * couldn't open, is opened anew; false when that has closed as well.
   */
  async showPinBoard(): Promise<boolean> {
    return (await this.#bringPinBoard()) || (this.#liveNote !== null && this.#bringPinBoard());
  }

  async #bringPinBoard(): Promise<boolean> {
    const window = this.createPinBoardWindow();
    await this.#pinBoardShown; // a window without its page would flash
    return this.#reveal(window);
  }

  /** Brings the live note to the front. A new one comes by itself when there is something to see. */
  async showLiveNote(): Promise<boolean> {
    await this.#liveNote?.reveal();
    if (!this.#liveNote) this.createWindow(); // it may have been closing
    return true;
  }

  /** The panel state of any application window. */
  panelOf(window: ShellWindow): WindowPanelState {
    let panel = this.#panels.get(window);
    if (!panel) {
      panel = createPanelState(window.normalBounds.height, () => this.#shell.workAreas());
      this.#panels.set(window, panel);
    }
    return panel;
  }

  /**
   * Resolves when both windows have gone, also one that was opened meanwhile. Each first finishes what it has begun, as when
   * its user closes it.
   */
  async close(): Promise<void> {
    while (this.#liveNote ?? this.#pinBoard)
      await Promise.all([this.#liveNote, this.#pinBoard].map((window) => window?.askToClose()));
  }

  /** Saves where the windows stand now, since the application is about to end. */
  flushPlacement(): void {
    this.#liveNotePlacement.flush();
    this.#pinBoardPlacement.flush();
  }

  async #reveal(window: ShellWindow): Promise<boolean> {
    if (window.destroyed) return false;
    await ensureWindowIsReachable(window, this.#shell);
    await window.reveal();
    return !window.destroyed;
  }

  /** An application window goes nowhere but to its own page; links open elsewhere or not at all. */
  #open(
    options: Pick<WindowOptions, "title" | "background" | "bounds" | "minimum" | "visible">,
  ): ShellWindow {
    const window = this.#shell.openWindow({
      ...options,
      kind: "application",
      editMenu: EDIT_MENU,
      mayNavigate: (address) => isTrustedRendererUrl(address, this.#pages),
      openRequested: (address) => this.#openLink(address, window),
    });
    return window;
  }

  #openLink(address: string, from: ShellWindow): void {
    if (isVantorelWebsiteUrl(address)) this.#showWebsite(address, from);
    else if (isAllowedExternalUrl(address))
      this.#shell
        .openExternal(address)
        .catch((error) => console.error("Could not open a trusted external Vantorel link:", error));
  }

  /** A link pressed again brings back its window as its user left it: he may have written something there. */
  #showWebsite(address: string, from: ShellWindow): void {
    const opened = this.#websites.get(address);
    if (!opened || opened.destroyed)
      this.#websites.set(address, createWebsiteWindow(address, from, this.#shell));
    else opened.reveal().catch(() => {}); // it may be closing
  }
}

/** A page that still shows nothing so long after it has loaded never will. */
const PAINT_WAIT_MS = 5_000;

/** Resolves when the page has been painted, could not be loaded, or has gone. */
function hasSomethingToShow(window: ShellWindow): Promise<void> {
  return new Promise((done) => {
    for (const event of ["ready", "closed"] as const) window.on(event, done);
    window.on("loaded", () => void setTimeout(done, PAINT_WAIT_MS).unref());
    let failed = false;
    window.on("load-failed", ({ code, text, mainFrame }) => {
      if (!mainFrame || code === ABORTED || failed) return;
      failed = true;
      console.error(`Vantorel Pin Board failed to load: ${code} ${text}`);
      done();
    });
  });
}
