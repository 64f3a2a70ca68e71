import type { Browser } from "./launchBrowser.js";

export interface BrowserKeeperOptions {
  launch(): Promise<Browser>;
  /** Whether there are windows that a browser which has just ended has taken along. */
  hasWindows(): boolean;
  /** A browser has died; `restart` gives the next one. */
  died(restart: () => Promise<Browser>): void;
  /** There will be no windows any more; the sentence is for the user. */
  failed(sentence: string): void;
}

/** So many dead browsers within this time, and the next one would die as well. */
const MAX_DEATHS = 3;
const DEATHS_MS = 60_000;

/** Runs one browser at a time: starts it when it is asked for, and again when it dies. */
export class BrowserKeeper {
  readonly #options: BrowserKeeperOptions;
  #current: Promise<Browser> | null = null;
  #deaths: number[] = [];
  /** Until a browser runs again. */
  hasFailed = false;

  constructor(options: BrowserKeeperOptions) {
    this.#options = options;
  }

  /** The browser that runs or is about to. Fails when it can't be started; then `forget` lets the next call try again. */
  get(): Promise<Browser> {
    if (this.#current !== null) return this.#current;
    const browser = this.#options.launch();
    this.#current = browser;
    browser
      .then(({ devTools }) => {
        this.hasFailed = false;
        return devTools.closed;
      })
      .then(
        () => this.#ended(browser),
        (error) => this.#fail(`The windows could not be opened: ${error.message}`),
      );
    return browser;
  }

  forget(browser: Promise<Browser>): void {
    if (this.#current === browser) this.#current = null;
  }

  /** Ends the browser, if there is one, for good or until the next `get`. */
  async close(): Promise<void> {
    const browser = await this.#current?.catch(() => null);
    this.#current = null;
    await browser?.close();
  }

  /** It ends by itself after its last window; with windows it has died. */
  #ended(browser: Promise<Browser>): void {
    const wasClosed = this.#current !== browser;
    this.forget(browser);
    if (wasClosed || !this.#options.hasWindows()) return;
    const now = performance.now();
    this.#deaths = [...this.#deaths.filter((time) => now - time < DEATHS_MS), now];
    if (this.#deaths.length < MAX_DEATHS) this.#options.died(() => this.get());
    else
      this.#fail("The browser that shows Vantorel's windows keeps ending. What you have written is saved.");
  }

  #fail(sentence: string): void {
    this.hasFailed = true;
    this.#options.failed(sentence);
  }
}
