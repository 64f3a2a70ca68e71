import { join } from "node:path";
import { findChromium } from "@vantorel/shell/browser/launchBrowser";
import type { Browser, LaunchOptions, Page } from "playwright-core";
import type { Plugin } from "vite";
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

/** As for everything else that a busy machine brings late. */
const PATIENCE_MS = 60_000;

export interface PageServer {
  browser: Browser;
  /** Of the page. */
  address: string;
  /** Opens it in a context of its own; a failure of its scripts is thrown by `close`. */
  open(): Promise<Page>;
  close(): Promise<void>;
}

/**
 * Builds pages of a folder with its `vite.config.ts` and serves them on a free port. A server for development would send
 * each module by itself: hundreds for every page that loads.
 */
export async function serveFiles(
  root: string,
  paths: readonly string[],
  plugins: Plugin[] = [],
): Promise<{ address: string; close(): Promise<void> }> {
  // Loaded here, since most tests open no page and would wait a third of a second for nothing.
  const [{ build, preview }, folder] = await Promise.all([import("vite"), temporaryFolder()]);
  const shared = { root, logLevel: "error" } as const;
  const outDir = folder.path;
  await build({
    ...shared,
    plugins,
    build: {
      outDir,
      emptyOutDir: true,
      minify: process.env.NODE_ENV === "production",
      rolldownOptions: { input: paths.map((path) => join(root, path)) },
    },
  });
  const server = await preview({
    ...shared,
    build: { outDir },
    preview: { host: "127.0.0.1", port: 0, strictPort: false },
  });
  return {
    address: server.resolvedUrls!.local[0]!,
    async close() {
      await server.close();
      await folder.remove();
    },
  };
}

/** One such page, to be opened in a real browser. */
export async function servePage(
  root: string,
  path: string,
  options: LaunchOptions = {},
): Promise<PageServer> {
  const { chromium } = await import("playwright-core");
  const [server, browser] = await Promise.all([
    serveFiles(root, [path]),
    chromium.launch({ executablePath: chromiumPath(), args: QUIET_ARGUMENTS, ...options }),
  ]);
  const address = new URL(path, server.address).href;
  const failures: Error[] = [];
  return {
    browser,
    address,
    async open() {
      const page = await browser.newPage();
      page.setDefaultTimeout(PATIENCE_MS);
      page.on("pageerror", (error) => failures.push(error));
      await page.goto(address);
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
      if (failures[0]) throw failures[0];
    },
  };
}
