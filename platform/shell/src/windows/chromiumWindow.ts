import { randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import { BrowserEnded, type DevTools } from "../browser/devTools.js";
import { networkError } from "../browser/networkError.js";
import { deferred } from "../deferred.js";
import { PAGE_ORIGIN, toApplication, toBrowser } from "../pageAddress.js";
import { ABORTED, type LoadFailure, type Rect, type ShellWindow, type WindowOptions } from "../types.js";
import type { Frame, FrameState } from "./frame.js";

/** The browser's side of a window. */
export interface Page {
  readonly devTools: DevTools;
  readonly sessionId: string;
  /** Also the id of the page's main frame. */
  readonly targetId: string;
}

/** False when it holds its closing back. */
const ASK_PAGE_TO_LEAVE = `dispatchEvent(new Event("beforeunload", { cancelable: true }))`;

/** Gives a part of the picture of a page, both in Base64. The screen may have several pixels for one of the page. */
const CUT_OUT = `async (picture, x, y, width, height) => {
  const bytes = Uint8Array.from(atob(picture), (sign) => sign.charCodeAt(0));
  const page = await createImageBitmap(new Blob([bytes]));
  const [left, top, across, down] = [x, y, width, height].map((value) => Math.round(value * page.width / innerWidth));
  const canvas = new OffscreenCanvas(across, down);
  canvas.getContext("2d").drawImage(page, -left, -top);
  const reader = new FileReader();
  reader.readAsDataURL(await canvas.convertToBlob());
  await new Promise((done) => { reader.onload = done; });
  return reader.result.split(",")[1];
}`;

/** A page that crashes again this soon after its last crash would do so forever. */
const CRASH_PAUSE_MS = 10_000;

/** Stands in place of the browser's own page, which speaks of tabs and sends people to its maker. */
const crashPage = (address: string, background: string) => {
  const html = `<!doctype html><meta charset="utf-8"><title>Vantorel</title>
<style>html { height: 100%; display: grid; place-items: center; font: 15px system-ui, sans-serif; text-align: center;
background: ${background}; color: #f2f1f5; app-region: drag } a { color: inherit; app-region: no-drag }</style>
<p>This window has stopped working several times.<p><a href="${address.replace(/[&"<]/g, (sign) => `&#${sign.charCodeAt(0)};`)}">Open it again</a>`;
  return `data:text/html;base64,${Buffer.from(html).toString("base64")}`;
};

const newEntry = () => `${PAGE_ORIGIN}/.w/${randomBytes(12).toString("hex")}`;

/** As the browser asks for it. */
const withoutFragment = (address: string) =>
  (URL.canParse(address) ? new URL(address).href : address).replace(/#.*$/s, "");

/**
 * A window of the shell. It exists from the call that opens it; the browser's page and the frame on the desktop
 * join it a little later, and commands wait for them.
 */
export class ChromiumWindow implements ShellWindow {
  /** Where a browser first looks for the page; nobody else can know it, so it tells our pages from others. */
  entry = newEntry();
  /** Origin of the page that `load` last asked for: the only one whose requests are answered. */
  pageOrigin = "";
  address = "";
  destroyed = false;
  /** Whether this browser has been told to show it. */
  revealed = false;
  /** Whether it has been on the screen since: that takes the desktop a moment. */
  #hasAppeared = false;
  aspectRatio: number | null = null;
  /** How it stood when its browser died. */
  stoodAs: (FrameState & { hidden: boolean }) | null = null;
  readonly #events = new EventEmitter().setMaxListeners(0);
  #firstTarget = deferred<string>();
  #opened = deferred<{ page: Page; frame: Frame }>();
  #page: Page | null = null;
  #frame: Frame | null = null;
  #state: FrameState;
  #loading = false;
  #expected = "";
  #showsError = false;
  /** Whether the reason of the error page that is about to be shown is known already. */
  #failureTold = false;
  #closeWanted = false;
  #shown = new AbortController();
  #lastCrash = Number.NEGATIVE_INFINITY;

  constructor(
    readonly options: WindowOptions,
    bounds: Rect,
  ) {
    const { visible } = options;
    this.#state = {
      bounds,
      normalBounds: bounds,
      contentBounds: bounds,
      visible,
      maximized: false,
      fullscreen: false,
      onTop: false,
      focused: false,
    };
  }

  get bounds(): Rect {
    return this.#state.bounds;
  }
  get normalBounds(): Rect {
    return this.#state.normalBounds;
  }
  get contentBounds(): Rect {
    return this.#state.contentBounds;
  }
  get state(): ShellWindow["state"] {
    const { visible, maximized, fullscreen, onTop } = this.#state;
    return { visible, maximized, fullscreen, onTop, snapped: false };
  }
  get page(): Page | null {
    return this.#page;
  }
  get frame(): Frame | null {
    return this.#frame;
  }

  /** Aborted when the page that is shown now has gone: it was left or loaded anew, or its window or browser has ended. */
  get pageGone(): AbortSignal {
    return this.#shown.signal;
  }

  on(event: string, run: (failure: LoadFailure) => void): void {
    this.#events.on(event, run);
  }

  /** Fails when the page can't be loaded; that may go unheard, since "load-failed" tells it too. */
  load(address: string): Promise<void> {
    const outcome = new Promise<void>((done, fail) => {
      this.#events.once("load-ended", (failure?: LoadFailure) =>
        failure ? fail(new Error(failure.text)) : done(),
      );
    });
    outcome.catch(() => {});
    const target = toBrowser(address);
    this.#expected = withoutFragment(target);
    this.pageOrigin = URL.canParse(target) ? new URL(target).origin : "";
    if (this.#loading) void this.#navigate(target);
    else this.#firstTarget.resolve(target);
    this.#loading = true;
    return outcome;
  }

  async #navigate(target: string): Promise<void> {
    try {
      await this.#opened.promise;
      const answer = await this.#send<{ loaderId?: string }>("Page.navigate", { url: target });
      // Without a loader only the fragment has changed, and no page will report that it has loaded.
      if (!answer.loaderId) this.#events.emit("load-ended");
    } catch {
      this.#events.emit("load-ended", { text: "The window has closed." });
    }
  }

  goBack(): void {
    void (async () => {
      const { currentIndex, entries } = await this.#send<{ currentIndex: number; entries: { id: number }[] }>(
        "Page.getNavigationHistory",
      );
      const entry = entries[currentIndex - 1];
      if (entry) await this.#send("Page.navigateToHistoryEntry", { entryId: entry.id });
    })().catch(() => {}); // the window may have closed
  }

  reveal = (): Promise<void> => {
    this.revealed = true;
    return this.#command((frame) => frame.reveal());
  };
  /** For a window that the user hasn't asked for: the keyboard stays where it is. */
  revealBehind = (): Promise<void> => {
    this.revealed = true;
    return this.#command((frame) => frame.revealBehind());
  };
  minimize = (): Promise<void> => this.#command((frame) => frame.minimize());
  setMaximized = (on: boolean): Promise<void> => this.#command((frame) => frame.setMaximized(on));
  setFullscreen = (on: boolean): Promise<void> => this.#command((frame) => frame.setFullscreen(on));
  setOnTop = (on: boolean): Promise<void> => this.#command((frame) => frame.setOnTop(on));
  setBounds = (bounds: Rect): Promise<void> => this.#command((frame) => frame.setBounds(bounds));
  setAspectRatio = (ratio: number | null): Promise<void> => {
    this.aspectRatio = ratio;
    return this.#command((frame) => frame.setAspectRatio(ratio));
  };

  /** A window may close at any moment; then there is nothing left to change, and that is no failure. */
  async #command(run: (frame: Frame) => Promise<void>): Promise<void> {
    await this.#opened.promise.then(({ frame }) => run(frame)).catch(() => {});
  }

  close(): void {
    this.#closeWanted = true;
    const page = this.#page;
    if (page) void page.devTools.send("Target.closeTarget", { targetId: page.targetId }).catch(() => {});
  }

  async askToClose(): Promise<void> {
    if (this.destroyed) return;
    const gone = new Promise<void>((done) => this.#events.once("closed", done));
    // The browser itself asks only pages that somebody has touched.
    const isFree = this.#page ? await this.evaluate(ASK_PAGE_TO_LEAVE).catch(() => true) : true;
    if (isFree) this.close();
    await gone;
  }

  async capture({ x, y, width, height }: Rect): Promise<Uint8Array> {
    // The browser can take a part alone, but then shows just that in the window for a moment, and white around it.
    const { data } = await this.#send<{ data: string }>("Page.captureScreenshot");
    const part = await this.evaluate(
      `(${CUT_OUT})(${JSON.stringify(data)}, ${x}, ${y}, ${width}, ${height})`,
    );
    return Buffer.from(String(part), "base64");
  }

  async evaluate(script: string): Promise<unknown> {
    // In two steps: a promise that only the answer waits for may be collected, with "Promise was collected" as the answer.
    const { objectId, value } = await this.#run("Runtime.evaluate", { expression: script });
    if (objectId === undefined) return value;
    const settled = await this.#run("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: "function () { return this; }",
      awaitPromise: true,
      returnByValue: true,
    }).finally(() => void this.#send("Runtime.releaseObject", { objectId }).catch(() => {}));
    return settled.value;
  }

  async #run(method: string, params: object): Promise<{ objectId?: string; value?: unknown }> {
    const { result, exceptionDetails } = await this.#send<{
      result: { objectId?: string; value?: unknown };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>(method, params);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  }

  async #send<Result>(method: string, params?: object): Promise<Result> {
    const { page } = await this.#opened.promise;
    return page.devTools.send<Result>(method, params, page.sessionId);
  }

  // From here on for the shell alone.

  /** The address for the entry, once `load` has named it and the window stands in its place. */
  async firstTarget(): Promise<string> {
    await this.#opened.promise;
    return this.#firstTarget.promise;
  }

  /** The page has arrived. Its `frame` follows when the window stands where it belongs. */
  async join(page: Page, frame: Promise<Frame>): Promise<void> {
    this.#page = page;
    const on: DevTools["on"] = (name, run) => page.devTools.on(name, run, page.sessionId);
    on("Page.frameNavigated", ({ frame: { parentId, url, urlFragment = "", unreachableUrl } }) => {
      if (parentId) return;
      this.#leavePage();
      this.#showsError = unreachableUrl !== undefined;
      if (unreachableUrl !== undefined && !this.#failureTold)
        this.loadFailed({
          ...networkError("Failed"),
          address: toApplication(unreachableUrl),
          mainFrame: true,
        });
      this.#failureTold = false;
      this.address = toApplication(url + urlFragment);
      // A website without a colour of its own is written for white; the window's own colour was for the wait.
      if (this.options.kind === "website")
        void this.#send("Emulation.setDefaultBackgroundColorOverride").catch(() => {});
    });
    on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === page.targetId) this.address = toApplication(url);
    });
    on("Page.lifecycleEvent", ({ frameId, name }) => {
      // The first paint may be that of an empty page.
      if (name === "firstContentfulPaint" && frameId === page.targetId && !this.#showsError)
        this.#events.emit("ready");
    });
    // The page's own scripts can't open windows; what else does (a form, say) gets as far as this.
    on("Page.windowOpen", ({ url }) => this.options.openRequested(toApplication(url)));
    // The application's page holds its closing back until it has finished, and closes by itself then.
    on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload" && this.options.kind === "application")
        void this.#send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {}); // the window has closed
    });
    on("Page.loadEventFired", () => {
      if (this.#showsError) return; // of the browser's own page about the failure
      this.#events.emit("loaded");
      this.#events.emit("load-ended");
    });
    on("Inspector.targetCrashed", () => this.#recover());
    if (this.#closeWanted) this.close();
    try {
      const opened = await frame;
      if (this.destroyed || this.#page !== page) return opened.release(); // the window or its browser has gone
      this.#frame = opened;
      this.#opened.resolve({ page, frame: opened });
    } catch (error) {
      if (error instanceof BrowserEnded || this.#page !== page) return; // the next one opens it again
      this.#opened.reject(error as Error);
      this.close();
    }
  }

  #leavePage(): void {
    this.#shown.abort();
    this.#shown = new AbortController();
  }

  /** The page's process has ended: loads the page again, unless that has just been tried. */
  #recover(): void {
    const now = performance.now();
    const address = toBrowser(this.address);
    if (now - this.#lastCrash > CRASH_PAUSE_MS) {
      this.#expected = withoutFragment(address);
      void this.#send("Page.reload").catch(() => {}); // the window may have closed
    } else void this.#navigate(crashPage(address, this.options.background));
    this.#lastCrash = now;
  }

  /** The browser has died. Who commands the window from now on waits until the next browser has opened it again. */
  lost(): void {
    this.#leavePage();
    if (this.#frame) {
      this.#frame.release();
      // Before it has appeared it isn't visible either, but nobody has minimised it, and it was about to get the keyboard.
      const { visible, focused } = this.#hasAppeared
        ? this.#state
        : (this.stoodAs ?? { visible: true, focused: true });
      const hidden = !this.revealed && (this.stoodAs?.hidden ?? true);
      this.stoodAs = { ...this.#state, hidden, visible, focused };
      this.revealed = this.#hasAppeared = false;
      this.#opened = deferred();
    }
    this.#page = this.#frame = null;
    this.entry = newEntry();
    if (!this.address) return; // it was still on its way to its first page
    const target = toBrowser(this.address);
    this.#expected = withoutFragment(target);
    this.#firstTarget = deferred();
    this.#firstTarget.resolve(target);
  }

  /** The frame has read its state anew. */
  follow(state: FrameState): void {
    const before = this.#state;
    this.#state = state;
    this.#hasAppeared ||= state.visible;
    if (!this.#frame || this.destroyed) return; // still on its way to its first place
    if (before.bounds.x !== state.bounds.x || before.bounds.y !== state.bounds.y) this.#events.emit("move");
    if (before.bounds.width !== state.bounds.width || before.bounds.height !== state.bounds.height)
      this.#events.emit("resize");
    const changed = (["visible", "maximized", "fullscreen", "onTop"] as const).some(
      (name) => before[name] !== state[name],
    );
    if (changed) this.#events.emit("state");
  }

  /** Whether the main frame may go there: `load` may, the page and every redirect ask. */
  mayNavigate(address: string, redirect: boolean): boolean {
    if (address === this.#expected) {
      this.#expected = "";
      return true;
    }
    return this.options.mayNavigate(toApplication(address), redirect);
  }

  loadFailed(failure: LoadFailure): void {
    this.#failureTold = failure.code !== ABORTED; // after which the page stays
    this.#events.emit("load-failed", failure);
    if (failure.mainFrame) this.#events.emit("load-ended", failure);
  }

  /** Nobody sees the page any more. One that has ended with its browser doesn't answer, and comes back with the next. */
  leaveDesktop(): void {
    if (!this.#frame) return; // still on its way: an answer would come from the next browser's page
    this.evaluate(ASK_PAGE_TO_LEAVE)
      .then((isFree) => isFree && this.close())
      .catch(() => {});
  }

  /** The browser has closed the window, or never opened it. */
  gone(): void {
    if (this.destroyed) return;
    this.#events.emit("closing");
    this.destroyed = true;
    this.#shown.abort();
    this.#frame?.release();
    this.#opened.reject(new Error("The window has closed."));
    this.#events.emit("load-ended", { text: "The window has closed." });
    this.#events.emit("closed");
    this.#events.removeAllListeners();
  }
}
