import { join } from "node:path";
import { chromiumPath, temporaryFolder } from "@vantorel/testing";
import { chromium, type Page, type ViewportSize } from "playwright-core";
import { build, type Plugin, preview } from "vite";

export interface ReleasedPages {
  open(path: string, viewport: ViewportSize): Promise<Page>;
  close(): Promise<void>;
}

/**
 * Pages of this workspace as they are released: a server for development, and React with all its warnings, make them many
 * times slower. Returns where they are.
 */
export async function serveReleasedFiles(
  paths: readonly string[],
  plugins: Plugin[] = [],
): Promise<{ address: string; close(): Promise<void> }> {
  process.env.NODE_ENV = "production";
  const folder = await temporaryFolder();
  const root = join(import.meta.dirname, "..");
  const configFile = join(root, "vite.config.ts");
  const outDir = folder.path;
  const input = paths.map((path) => join(root, path));
  await build({
    configFile,
    plugins,
    logLevel: "error",
    build: { outDir, emptyOutDir: true, rollupOptions: { input } },
  });
  const server = await preview({
    configFile,
    logLevel: "error",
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

/** The same pages, each in a real browser's context of its own. */
export async function serveReleasedPages(paths: readonly string[]): Promise<ReleasedPages> {
  const server = await serveReleasedFiles(paths);
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: ["--disable-gpu"] });
  return {
    async open(path, viewport) {
      const page = await browser.newPage({ viewport });
      await page.goto(new URL(path, server.address).href);
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
