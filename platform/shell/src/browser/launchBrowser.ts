import { spawn } from "node:child_process";
import { mkdir, readFile, readlink, rm, rmdir, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { dirname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { PAGE_ORIGIN } from "../pageAddress.js";
import { findProgram, isProgram } from "../system/findProgram.js";
import { BrowserEnded, DevTools } from "./devTools.js";
import { handOver } from "./handOver.js";

export interface BrowserOptions {
  /** The program; without it the first one found on the path. */
  chromium?: string;
  /** Folder of the browser's own profile. */
  profile: string;
  headless: boolean;
  /** Hosts outside this machine that website windows may reach; everything else is unreachable. */
  websiteHosts: readonly string[];
  environment: NodeJS.ProcessEnv;
  /** Its process runs, and has been told what it must know before the first page. */
  started?(): void;
  /** The application ends: then a browser that doesn't start isn't tried again. */
  ending?: AbortSignal;
}

export interface Browser {
  readonly devTools: DevTools;
  /** Opens an application-style window of this browser at this address. */
  openWindow(address: string, incognito: boolean): Promise<void>;
  /** Ends the browser and resolves when its process has gone. */
  close(): Promise<void>;
}

/** A browser that an earlier run left behind ends a moment after that run; until then the profile is its own. */
const PROFILE_WAIT_MS = 10_000;
const PROFILE_RETRY_MS = 100;
/** It answers within half a second; on a slow machine that has just been switched on, a few. */
const START_MS = 20_000;
/** It closes within 100 ms; one that hangs must not keep the application from ending. */
const CLOSE_MS = 5_000;

const PROGRAMS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];
const FIXED_PLACES = [
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
];

/** Path of the installed browser, or null. */
export const findChromium = (environment: NodeJS.ProcessEnv): string | null =>
  environment.VANTOREL_CHROMIUM || findProgram(PROGRAMS, environment) || FIXED_PLACES.find(isProgram) || null;

const DISABLED_FEATURES = [
  "Translate",
  "MediaRouter",
  "OptimizationHints",
  "AutofillServerCommunication",
  "IntensiveWakeUpThrottling", // timers once a minute in pages that have been hidden for a while
  // Suggestions below an address bar that no window shows: two processes more, started before the first page.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  // A process in reserve for a next page. It would start beside the first page's own, which then comes 60 ms later.
  "SpareRendererForSitePerProcess",
];

function browserArguments({ profile, headless, websiteHosts }: BrowserOptions): string[] {
  // Only these rules silence the browser's calls home, and only without a proxy, which would resolve the names.
  const reachable = ["localhost", "*.localhost", "127.0.0.1", ...websiteHosts];
  const rules = ["MAP * ~NOTFOUND", ...reachable.map((host) => `EXCLUDE ${host}`)].join(" , ");
  return [
    `--user-data-dir=${profile}`,
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-sync",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-domain-reliability",
    "--disable-breakpad",
    "--disable-client-side-phishing-detection",
    "--disable-extensions",
    "--disable-pinch",
    "--no-pings",
    "--metrics-recording-only",
    "--password-store=basic",
    "--use-mock-keychain",
    "--hide-crash-restore-bubble",
    "--disable-search-engine-choice-screen",
    "--deny-permission-prompts",
    "--noerrdialogs", // a damaged profile, say: the user doesn't know this program
    // A hidden or minimised window goes on with its work: its timers keep its connection alive.
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    // New windows begin next to invisible, until they have their own place and something to show.
    "--window-size=1,1",
    // Counts once: a second list would replace the first.
    `--disable-features=${DISABLED_FEATURES.join(",")}`,
    `--host-resolver-rules=${rules}`,
    "--no-proxy-server",
    ...(headless ? ["--headless=new"] : []),
    ...(process.platform === "linux" && !headless ? ["--ozone-platform=x11"] : []),
    // Without it a bar across the first window complains about some of these flags.
    "--test-type",
    // The browser refuses its sandbox to the administrator.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ];
}

/**
 * Leaves in the profile what the browser must find there: no title bar of its own, none of the placements that it
 * remembered for windows that never come back, and nothing that only grows.
 */
async function prepareProfile(profile: string): Promise<void> {
  // Measurements for the browser's maker: 4 MB of each run that ended in a crash.
  await rm(join(profile, "BrowserMetrics"), { recursive: true, force: true });
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  let preferences: { browser?: Record<string, unknown> } = {};
  try {
    preferences = JSON.parse(await readFile(file, "utf8"));
  } catch {
    // first start, or a damaged file that the browser would replace too
  }
  preferences.browser = { ...preferences.browser, custom_chrome_frame: false };
  delete preferences.browser.app_window_placement;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(file, JSON.stringify(preferences));
}

/**
 * Removes what a crashed browser has left: its lock, which after a change of the computer's name would make the next one
 * ask the user whether another computer is at work, and its socket in the temporary folder.
 */
async function removeLeftovers(profile: string): Promise<void> {
  const lock = join(profile, "SingletonLock");
  const owner = await readlink(lock).catch(() => null); // "<host name>-<process id>"
  if (owner === null) return;
  const [, host, processId] = /^(.*)-(\d+)$/.exec(owner) ?? [];
  if (host === hostname() && isRunning(Number(processId))) return;
  const socket = await readlink(join(profile, "SingletonSocket")).catch(() => null);
  if (socket !== null) {
    const folder = dirname(socket);
    for (const name of ["SingletonSocket", "SingletonCookie"]) await rm(join(folder, name), { force: true });
    await rmdir(folder).catch(() => {}); // it has gone, or isn't the browser's alone
  }
  await rm(lock, { force: true });
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch {
    return false;
  }
}

/**
 * Starts the browser without a window, with every request of every page intercepted and every new page paused
 * until the shell lets it run. Fails when there is no browser or it does not start.
 */
export async function launchBrowser(options: BrowserOptions): Promise<Browser> {
  const program = options.chromium ?? findChromium(options.environment);
  if (!program) throw new Error("No Chromium is installed.");
  const common = browserArguments(options);
  const until = Date.now() + PROFILE_WAIT_MS;
  for (; ; await wait(PROFILE_RETRY_MS)) {
    await removeLeftovers(options.profile);
    await prepareProfile(options.profile);
    const started = await startBrowser(program, common, options);
    if (started) {
      const open = (address: string, incognito: boolean) =>
        openWindow(program, common, options, started.devTools, address, incognito);
      return { ...started, openWindow: open };
    }
    if (Date.now() > until || options.ending?.aborted) throw new Error("The browser did not start.");
  }
}

/** Null when it ends or hangs before it answers; fails when the program can't be run or is too old. */
async function startBrowser(
  program: string,
  common: string[],
  options: BrowserOptions,
): Promise<Omit<Browser, "openWindow"> | null> {
  const child = spawn(program, ["--remote-debugging-pipe", "--no-startup-window", ...common], {
    // What a crash leaves behind can hold parts of notes: it stays with the other data, and goes with them.
    env: { ...options.environment, BREAKPAD_DUMP_LOCATION: join(options.profile, "crashes") },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    // A key that interrupts the application in a terminal must not reach the browser: its windows close last.
    detached: process.platform !== "win32",
  });
  const ended = new Promise<void>((done, fail) => {
    child.once("exit", () => done());
    child.once("error", fail);
  });
  const killAfter = (milliseconds: number) => {
    const timer = setTimeout(() => child.kill("SIGKILL"), milliseconds);
    child.once("exit", () => clearTimeout(timer));
    child.once("error", () => clearTimeout(timer));
    return timer;
  };
  const hanging = killAfter(START_MS);
  const devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const prepared = prepare(devTools);
  options.started?.();
  try {
    await Promise.race([prepared, ended.then(() => Promise.reject(new BrowserEnded()))]);
  } catch (error) {
    child.kill("SIGKILL");
    await ended;
    if (error instanceof BrowserEnded) return null;
    throw new Error(`this Chromium is too old, please update it (${(error as Error).message}).`);
  }
  clearTimeout(hanging);
  return {
    devTools,
    async close() {
      killAfter(CLOSE_MS);
      await devTools.send("Browser.close").catch(() => {}); // may already be gone
      await ended;
    },
  };
}

function prepare(devTools: DevTools): Promise<unknown> {
  // Grants this and denies all others. Without it a page's socket to 127.0.0.1 hangs on an invisible prompt.
  const permission = { origin: PAGE_ORIGIN, permissions: ["loopbackNetwork"] };
  const granted = devTools.send("Browser.grantPermissions", permission);
  const followed = Promise.all([
    devTools.send("Fetch.enable", {
      patterns: [
        { urlPattern: "*" },
        { urlPattern: "*", resourceType: "Document", requestStage: "Response" },
      ],
    }),
    devTools.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ]);
  // A browser that doesn't know the permission says so before it answers the others; one that does answers 100 ms later.
  return Promise.race([granted.then(() => followed), followed]);
}

async function openWindow(
  program: string,
  common: string[],
  { profile, environment, headless }: BrowserOptions,
  devTools: DevTools,
  address: string,
  incognito: boolean,
): Promise<void> {
  if (headless) {
    const context = incognito ? await devTools.send<object>("Target.createBrowserContext") : {};
    await devTools.send("Target.createTarget", { url: address, newWindow: true, ...context });
    return;
  }
  const request = [...common, ...(incognito ? ["--incognito"] : []), `--app=${address}`];
  if (await handOver(profile, request)) return;
  // A second start with the same profile does the same and ends.
  const child = spawn(program, request, {
    env: environment,
    stdio: "ignore",
  });
  await new Promise<void>((done, fail) => {
    child.once("exit", () => done());
    child.once("error", fail);
  });
}
