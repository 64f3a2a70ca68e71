import { join } from "node:path";
import { chromiumPath, serveFiles } from "@vantorel/testing";
import { chromium, type Page, type ViewportSize } from "playwright-core";
import type { Plugin } from "vite";

export interface ReleasedPages {
  open(path: string, viewport: ViewportSize): Promise<Page>;
  close(): Promise<void>;
}

/** Pages of this workspace as they are released: React with all its warnings makes them many times slower. */
export function serveReleasedFiles(paths: readonly string[], plugins?: Plugin[]) {
  process.env.NODE_ENV = "production";
  return serveFiles(join(import.meta.dirname, ".."), paths, plugins);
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
