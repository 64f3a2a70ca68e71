import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join, relative } from "node:path";
import { BrowserKeeper } from "./browser/browserKeeper.js";
import { type Browser, findChromium, launchBrowser } from "./browser/launchBrowser.js";
import { deferred } from "./deferred.js";
import { fileResponse } from "./fileResponse.js";
import { interceptRequests } from "./interception.js";
import { PAGE_ORIGIN } from "./pageAddress.js";
import { PageAnswers, type ServePage } from "./pageAnswers.js";
import type { RequestServer } from "./requests.js";
import { loadAccountKey } from "./system/accountKey.js";
import { createClipboard } from "./system/clipboard.js";
import { createDialogs, type ShellDialogs } from "./system/dialogs.js";
import { requireDiskSpace } from "./system/diskSpace.js";
import { ensureUtf8 } from "./system/ensureUtf8.js";
import { findProgram } from "./system/findProgram.js";
import { claimInstance, type InstanceLock } from "./system/instanceLock.js";
import { createKeyRing, type KeyRing } from "./system/keyRing.js";
import { runProgram } from "./system/runProgram.js";
import { createSecretStore } from "./system/secretStore.js";
import type { DesktopShell, Sender, WindowOptions } from "./types.js";
import { answerFileChooser } from "./windows/answerFileChooser.js";
import type { ChromiumWindow, Page } from "./windows/chromiumWindow.js";
import { addPageWorld } from "./windows/pageWorld.js";
import { WindowRegistry, type WorkArea } from "./windows/windowRegistry.js";
import type { X11Display } from "./windows/x11Display.js";

export interface ChromiumShellOptions {
  /**
   * The bundled text of the bridge script, run in every application window before its page. How it is written
   * stands at `openScope` in `window/windowScope.ts`.
   */
  bridgeScript: string;
  version: string;
  packaged?: boolean;
  /** Folder of the worker program and native libraries of a packaged build. */
  resources?: string;
  /** Application-data folder; by default the platform's usual one. */
  userData?: string;
  /** Folder of the user's own key, outside the application-data folder. */
  configuration?: string;
  /** Hosts outside this machine that website windows may reach. */
  websiteHosts?: readonly string[];
  /** Path of the browser; by default the setting VANTOREL_CHROMIUM, else the first one installed. */
  chromium?: string;
  /** Opens its windows nowhere: for self-tests and tests of pages, also without a display. */
  headless?: boolean;
  /** Of the programs it starts; DISPLAY names the display. */
  environment?: NodeJS.ProcessEnv;
  keyRing?: KeyRing;
  log?(text: string): void;
  /** Ends the process. */
  exit?(code: number): void;
}

const APPLICATION_FOLDERS: Partial<Record<NodeJS.Platform, string>> = {
  win32: "AppData/Roaming/Vantorel",
  darwin: "Library/Application Support/Vantorel",
};

/** The desktop shell over an installed Chromium. "ready" comes in a later turn of the event loop. */
export function createChromiumShell(options: ChromiumShellOptions): DesktopShell {
  return new ChromiumShell(options);
}

class ChromiumShell implements DesktopShell {
  readonly packaged: boolean;
  readonly version: string;
  readonly resources: string;
  readonly updates = null;
  readonly clipboard: DesktopShell["clipboard"];
  readonly dialogs: ShellDialogs;
  readonly secrets = createSecretStore(() => this.#key);
  readonly fileResponse = fileResponse;
  userData: string;
  readonly #options: ChromiumShellOptions;
  readonly #environment: NodeJS.ProcessEnv;
  /** For the programs that open files: the browser and the dialogs. */
  #utf8Environment: NodeJS.ProcessEnv;
  readonly #events = new EventEmitter();
  readonly #handlers = new Map<string, Parameters<DesktopShell["handle"]>[1]>();
  readonly #syncHandlers = new Map<string, Parameters<DesktopShell["handleSync"]>[1]>();
  readonly #tokens = new Map<ChromiumWindow, string>();
  readonly #exiting = new AbortController();
  readonly #endOnSignal = () => this.quit();
  readonly #browsers = new BrowserKeeper({
    launch: () => this.#launch(),
    hasWindows: () => this.windows().length > 0,
    died: (restart) => this.#changeBrowser(restart),
    failed: (sentence) => {
      if (!this.#ending) this.#complain(sentence);
      this.#registry?.closeAll();
    },
  });
  readonly #browserStarted = deferred<void>();
  readonly #registryOpened = deferred<WindowRegistry>();
  readonly #pageAnswers = new PageAnswers();
  #name = "Vantorel";
  #key: Buffer | null = null;
  #claim: Promise<InstanceLock | null> | null = null;
  #lock: InstanceLock | null = null;
  #display: X11Display | null = null;
  #registry: WindowRegistry | null = null;
  #requests: Promise<RequestServer<ChromiumWindow>> | null = null;
  #ready = false;
  #quitWanted = false;
  #ending = false;
  #relaunches = false;

  constructor(options: ChromiumShellOptions) {
    this.#options = options;
    this.#environment = this.#utf8Environment = options.environment ?? process.env;
    this.packaged = options.packaged ?? false;
    this.version = options.version;
    this.resources = options.resources ?? "";
    this.userData = options.userData ?? this.#defaultUserData();
    this.clipboard = createClipboard(this.#environment);
    this.dialogs = createDialogs({
      environment: () => this.#utf8Environment,
      log: this.#log,
      applicationName: () => this.#name,
      bringToFront: (processId, parent) => this.#registry?.bringToFront(processId, parent),
      ending: this.#exiting.signal,
      pageGone: (window) => (window as ChromiumWindow).pageGone,
    });
    for (const signal of SIGNALS) process.on(signal, this.#endOnSignal);
    setImmediate(() => this.#start().catch((error) => this.giveUp(error.message)));
  }

  readonly #log = (text: string) => (this.#options.log ?? console.error)(text);

  #defaultUserData(): string {
    const folder = APPLICATION_FOLDERS[process.platform];
    if (folder) return join(homedir(), folder);
    return join(this.#environment.XDG_DATA_HOME || join(homedir(), ".local/share"), "vantorel");
  }

  /** Everything that must be there before the application opens windows or reads its sealed files. */
  async #start(): Promise<void> {
    // Side by side: each takes 10 ms, and the browser waits for all.
    const [claim, space] = await Promise.allSettled([
      this.#claim,
      requireDiskSpace(this.userData),
      ensureUtf8(this.#environment).then((environment) => {
        this.#utf8Environment = environment;
      }),
    ]);
    if (claim.status === "rejected") throw claim.reason;
    if (this.#claim && !claim.value) return this.#becomeReady(); // only to end: another instance runs
    const usesX11 = process.platform === "linux" && !this.#options.headless;
    if (usesX11 && !this.#environment.DISPLAY) return this.giveUp(NO_DISPLAY);
    if (!this.#options.chromium && !findChromium(this.#environment))
      return this.giveUp("Please install Chromium, which shows Vantorel's windows, then start again.");
    if (space.status === "rejected") throw space.reason;
    // Before everything else, since the first window waits for it the longest.
    this.#browsers.get().catch(() => this.#browserStarted.resolve()); // its keeper tells the user
    await this.#browserStarted.promise;
    if (usesX11) {
      this.#display = await connectDisplay(this.#environment.DISPLAY!);
      if (!this.#display) return this.giveUp(NO_DISPLAY);
    }
    this.#registry = new WindowRegistry({
      display: this.#display,
      workAreas: [(await this.#display?.workArea()) ?? DEFAULT_AREA],
      prepare: (window, page) => this.#prepare(window, page),
      closed: (window) => this.#windowClosed(window),
      screensChanged: () => void this.#events.emit("work-areas"),
    });
    this.#registryOpened.resolve(this.#registry);
    const folder = this.#keyFolder();
    this.#key = await loadAccountKey({
      folder,
      keyRing: this.#options.keyRing ?? createKeyRing(folder, this.#environment),
      mayUseFile: process.platform === "linux",
      log: this.#log,
    }).catch((error) => {
      throw new Error(`The key of Vantorel's protected files can't be read or made: ${error.message}`);
    });
    this.#becomeReady();
  }

  /** Of the user's own key: never inside the application-data folder, whose copies it locks. */
  #keyFolder(): string {
    const folder =
      this.#options.configuration ??
      join(this.#environment.XDG_CONFIG_HOME || join(homedir(), ".config"), "vantorel");
    const way = relative(this.userData, folder);
    return way.startsWith("..") || isAbsolute(way) ? folder : `${this.userData}-key`;
  }

  #becomeReady(): void {
    this.#ready = true;
    this.#events.emit("ready");
  }

  giveUp(sentence: string): void {
    this.#complain(sentence);
    this.exit(1);
  }

  /** Says why nothing opens: in the log and, where there is a display, in a dialog that outlives the application. */
  #complain(sentence: string): void {
    const hasDisplay = process.platform !== "linux" || Boolean(this.#environment.DISPLAY);
    if (hasDisplay && !this.#options.headless) void this.dialogs.error(this.#name, sentence);
    else this.#log(sentence);
  }

  setName(name: string): void {
    this.#name = name;
  }

  async claimSingleInstance(): Promise<boolean> {
    this.#claim ??= claimInstance(this.userData, () => this.#events.emit("second-start"));
    this.#lock = await this.#claim;
    return this.#lock !== null;
  }

  on(event: string, run: (holdBack: () => void) => void): void {
    if (event === "ready" && this.#ready) queueMicrotask(() => run(() => {}));
    else this.#events.on(event, run);
  }

  quit(): void {
    if (this.#ending) return;
    this.#quitWanted = true;
    let heldBack = false;
    this.#events.emit("before-quit", () => {
      heldBack = true;
    });
    if (heldBack) return;
    this.#ending = true;
    void (async () => {
      await this.#browsers.close();
      this.#registry?.closeAll();
      this.#events.emit("quit");
      this.exit(this.#browsers.hasFailed ? 1 : 0);
    })();
  }

  exit(code: number): void {
    this.#ending = true;
    this.#exiting.abort();
    for (const signal of SIGNALS) process.off(signal, this.#endOnSignal);
    this.#lock?.release();
    this.#display?.close();
    void this.#requests?.then((server) => server.close());
    if (this.#relaunches)
      spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
        detached: true,
        stdio: "inherit",
      }).unref();
    (this.#options.exit ?? process.exit)(code);
  }

  relaunch(): void {
    this.#relaunches = true;
  }

  servePages(answer: ServePage, firstPage?: string): void {
    this.#pageAnswers.serve(answer, firstPage);
  }

  handle(channel: string, answer: Parameters<DesktopShell["handle"]>[1]): void {
    this.#handlers.set(channel, answer);
  }

  handleSync(channel: string, answer: Parameters<DesktopShell["handleSync"]>[1]): void {
    this.#syncHandlers.set(channel, answer);
  }

  openWindow(options: WindowOptions): ChromiumWindow {
    if (!this.#registry || !this.#ready) throw new Error("Windows can be opened once the shell is ready.");
    const browser = this.#browsers.get();
    browser.catch(() => this.#browsers.forget(browser)); // the next window tries again
    return this.#registry.open(options, browser);
  }

  windows(): readonly ChromiumWindow[] {
    return this.#registry?.all ?? [];
  }

  workAreas(): readonly WorkArea[] {
    return this.#registry?.workAreas ?? [DEFAULT_AREA];
  }

  async clearPageData(): Promise<void> {
    const page = this.windows().find(({ options }) => options.kind === "application")?.page;
    if (!page) {
      await this.#browsers.close();
      return rm(this.#profile, { recursive: true, force: true, maxRetries: 5 }); // its last processes still write
    }
    const send = (method: string, params?: object) => page.devTools.send(method, params, page.sessionId);
    await send("Storage.clearDataForOrigin", { origin: PAGE_ORIGIN, storageTypes: "all" });
    await send("Network.clearBrowserCache");
  }

  async openExternal(address: string): Promise<void> {
    const { href } = new URL(address); // never an option of the program
    const [program, ...args] = OPENERS[process.platform] ?? ["xdg-open"];
    const options = { environment: this.#environment, ignoreOutput: true };
    const { code } = await runProgram(program!, [...args, href], options);
    if (code !== 0) throw new Error("No program takes this address.");
  }

  get #profile(): string {
    return join(this.userData, "browser");
  }

  /** The windows of a dead browser go on in the next one, unless the application is about to end anyway. */
  #changeBrowser(restart: () => Promise<Browser>): void {
    if (this.#quitWanted) {
      this.#registry?.closeAll();
      return;
    }
    this.#events.emit("browser-lost");
    this.#registry?.reopen(restart());
  }

  async #launch(): Promise<Browser> {
    const { chromium, headless = false, websiteHosts = [] } = this.#options;
    const browser = await launchBrowser({
      ...(chromium ? { chromium } : {}),
      profile: this.#profile,
      headless,
      websiteHosts,
      environment: this.#utf8Environment,
      started: () => this.#browserStarted.resolve(),
      ending: this.#exiting.signal,
    });
    const registry = await this.#registryOpened.promise;
    registry.follow(browser);
    interceptRequests(browser.devTools, {
      windowOf: (frameId) => registry.ofMainFrame(frameId),
      servePage: (request) => this.#pageAnswers.answer(request),
      answerSync: async (window, channel) => this.#syncHandlers.get(channel)?.(window && senderOf(window)),
    });
    return browser;
  }

  /** What a page must have before its first script runs. */
  async #prepare(window: ChromiumWindow, page: Page): Promise<unknown> {
    const { devTools, sessionId } = page;
    const { kind, background } = window.options;
    const send = (method: string, params?: object) => devTools.send(method, params, sessionId);
    const bridge = kind === "application" ? await this.#bridgeFor(window) : null;
    return Promise.all([
      send("Page.enable"),
      addPageWorld(window, page),
      send("Page.setLifecycleEventsEnabled", { enabled: true }),
      send("Page.setDownloadBehavior", { behavior: "deny" }),
      send("Emulation.setDefaultBackgroundColorOverride", { color: colorOf(background) }),
      ...(this.#display && findProgram(["zenity"], this.#environment)
        ? [answerFileChooser(window, page, this.dialogs)]
        : []),
      ...(bridge ? [send("Page.addScriptToEvaluateOnNewDocument", { source: bridge })] : []),
    ]);
  }

  async #bridgeFor(window: ChromiumWindow): Promise<string> {
    this.#requests ??= import("./requests.js").then(({ openRequestServer }) =>
      openRequestServer((sender, channel, args) => this.#answer(sender, channel, args)),
    );
    const requests = await this.#requests;
    const former = this.#tokens.get(window); // of a browser that has died
    if (former) requests.dismiss(former);
    const token = requests.admit(window);
    this.#tokens.set(window, token);
    const access = JSON.stringify({ port: requests.port, token, platform: process.platform });
    // Strict, or a page could reach the bridge's inner functions as callers of replaced built-in ones.
    return `if (top === window && location.protocol !== "about:") ((__shell) => { "use strict";\n${this.#options.bridgeScript}\n})(${access});`;
  }

  async #answer(window: ChromiumWindow, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`Nobody answers on "${channel}".`);
    return handler(senderOf(window), ...args);
  }

  #windowClosed(window: ChromiumWindow): void {
    const token = this.#tokens.get(window);
    if (token) void this.#requests?.then((server) => server.dismiss(token));
    this.#tokens.delete(window);
    if (this.windows().length === 0 && !this.#ending) this.#events.emit("all-closed");
  }
}

// What only a running browser needs is read while it starts: here and in `#bridgeFor`.
const connectDisplay = (name: string): Promise<X11Display | null> =>
  import("./windows/x11Display.js").then(({ X11Display }) => X11Display.connect(name)).catch(() => null);

const NO_DISPLAY = "Vantorel needs a display: start it in a graphical session, or set DISPLAY.";

const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

/** Until the first window has told about the screens, and without any. */
const DEFAULT_AREA: WorkArea = { x: 0, y: 0, width: 1280, height: 800, primary: true };

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

const senderOf = (window: ChromiumWindow): Sender => ({ window, address: window.address });

/** From "#rrggbb". */
function colorOf(text: string): { r: number; g: number; b: number; a: number } {
  const value = Number.parseInt(text.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255, a: 1 };
}
