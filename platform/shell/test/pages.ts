/*
 * Holds the address, window options and HTML page that the shell's tests share; a caller names
 * just the options that differ, which replace the defaults.
 */
import type { WindowOptions } from "../src/index.js";

export const PAGE = "vantorel-app://app/index.html";

/** Options of an ordinary window; the page may go nowhere. */
export const windowOptions = (options: Partial<WindowOptions> = {}): WindowOptions => ({
  kind: "application",
  title: "Vantorel",
  background: "#222027",
  bounds: { x: 100, y: 80, width: 484, height: 638 },
  minimum: { width: 300, height: 200 },
  visible: true,
  mayNavigate: () => false,
  openRequested: () => {},
  ...options,
});

/**
 * Makes a new Response for each call, since a body can be read only once.
 */
export const htmlPage = (body: string) =>
  new Response(`<!doctype html><meta charset="utf-8"><title>Test</title>${body}`, {
    headers: { "content-type": "text/html; charset=utf-8" },
  });
