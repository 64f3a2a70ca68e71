import { findChromium } from "@vantorel/shell/browser/launchBrowser";
import type { Browser, LaunchOptions, Page } from "playwright-core";
import { temporaryFolder } from "./temporaryFolder.js";

/** The browser that the application would start. */
export function chromiumPath(): string {
  const path = findChromium(process.env);
  if (!path) throw new Error("No Chromium on the path.");
  return path;
}

const QUIET_ARGUMENTS = [
  "--disable-gpu",
  "--disable-quic",
  "--disable-background-networking",
  "--disable-component-update",
];

export interface PageServer {
  browser: Browser;
  /** Where the folder is served. */
  address: string;
  /** Opens a page of the folder in a context of its own; a failure of its scripts is thrown by `close`. */
  open(path: string): Promise<Page>;
  close(): Promise<void>;
}

/** Serves the pages of a folder (with its `vite.config.ts`) on a free port and opens them in a real browser. */
export async function servePages(root: string, options: LaunchOptions = {}): Promise<PageServer> {
  // Loaded here, since most tests open no page and would wait a third of a second for nothing.
  const [{ chromium }, { createServer }] = await Promise.all([import("playwright-core"), import("vite")]);
  const cache = await temporaryFolder();
  const server = await createServer({
    root,
    cacheDir: cache.path,
    logLevel: "error",
    server: { host: "127.0.0.1", port: 0, strictPort: false, hmr: false, watch: null },
  });
  await server.listen();
  const address = server.resolvedUrls!.local[0]!;
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: QUIET_ARGUMENTS,
    ...options,
  });
  const failures: Error[] = [];
  return {
    browser,
    address,
    async open(path) {
      const page = await browser.newPage();
      page.on("pageerror", (error) => failures.push(error));
      await page.goto(new URL(path, address).href);
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
      await cache.remove();
      if (failures[0]) throw failures[0];
    },
  };
}
