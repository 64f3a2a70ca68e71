import type { DesktopShell, ShellWindow } from "@vantorel/shell";
import { ABORTED } from "@vantorel/shell/types";
import { isAllowedExternalUrl } from "../security/pageTrust.js";

/** The platform's services that a website window needs. */
export type WebsiteShell = Pick<DesktopShell, "openWindow" | "openExternal">;

/** True for pages of the product's own website. */
export function isVantorelWebsiteUrl(value: unknown): value is string {
  return isAllowedExternalUrl(value) && new URL(value as string).protocol === "https:";
}

/** True for what a website page may hand to other programs: any secure page, and a mail to our support. */
export function isExternalWebsiteLink(value: unknown): value is string {
  if (typeof value !== "string" || !URL.canParse(value)) return false;
  const { protocol, port, username, password } = new URL(value);
  if (username || password) return false;
  return protocol === "https:" ? !port : protocol === "mailto:" && isAllowedExternalUrl(value);
}

/**
 * Opens a page of the product's website in a plain window of its own, which closes with its parent. It never leaves
 * the website: other links go to the system's browser. Throws for any other address.
 */
export function createWebsiteWindow(url: string, parent: ShellWindow, shell: WebsiteShell): ShellWindow {
  if (!isVantorelWebsiteUrl(url)) throw new Error("Invalid Vantorel website URL.");
  let retryUrl = url;
  const load = (address: string) => void window.load(address).catch(() => {}); // "load-failed" tells it too
  const openElsewhere = (address: string) => {
    if (isExternalWebsiteLink(address)) shell.openExternal(address).catch(() => {});
  };

  const window = shell.openWindow({
    kind: "website",
    title: "Vantorel",
    background: "#222027",
    bounds: { width: 900, height: 720 },
    minimum: { width: 360, height: 400 },
    visible: parent.state.visible,
    parent,
    menuTitle: "Page",
    menu: [
      { label: "Back", key: "Alt+Left", run: () => window.goBack() },
      {
        label: "Reload",
        key: "CommandOrControl+R",
        run: () => load(isVantorelWebsiteUrl(window.address) ? window.address : retryUrl),
      },
      { label: "Close", key: "CommandOrControl+W", startsGroup: true, run: () => window.close() },
      { key: "Escape", run: () => window.close() },
    ],
    mayNavigate(address, redirect) {
      if (isVantorelWebsiteUrl(address)) return true;
      if (!redirect) openElsewhere(address);
      return false;
    },
    openRequested(address) {
      if (isVantorelWebsiteUrl(address)) load(address);
      else openElsewhere(address);
    },
  });
  window.on("load-failed", ({ code, address, mainFrame }) => {
    if (!mainFrame || code === ABORTED || !isVantorelWebsiteUrl(address)) return;
    retryUrl = address;
    load(`data:text/html;charset=utf-8,${encodeURIComponent(errorPage(address))}`);
  });
  load(url);
  // Dark and empty at first: where the website is slow, one would press the link again.
  if (parent.state.visible) window.reveal().catch(() => {}); // it may have closed
  return window;
}

const REFERENCES: Record<string, string> = { "&": "&amp;", '"': "&quot;", "<": "&lt;", ">": "&gt;" };

const errorPage = (failedUrl: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
<title>Vantorel</title>
<style>
  html { min-height: 100%; display: flex; flex-direction: column }
  body { margin: 0; flex: 1; display: grid; place-content: center; justify-items: center; gap: 12px;
    padding: 32px; box-sizing: border-box; text-align: center; background: #222027; color: #f3f1f7;
    font: 14px/20px "Segoe UI", system-ui, sans-serif }
  h1 { margin: 0; font-size: 22px; line-height: 28px; font-weight: 600 }
  p { margin: 0; max-width: 340px; color: #bdb8c8 }
  a { margin-top: 12px; padding: 10px 18px; border-radius: 12px; background: #fff; color: #131216; font-weight: 600;
    text-decoration: none }
  a:hover { background: #e9e6f0 }
  a:focus-visible { outline: 2px solid #9ad9ff; outline-offset: 2px }
</style>
<h1>Couldn’t load this page</h1>
<p>Check your internet connection and try again. The website may be temporarily unavailable.</p>
<a href="${failedUrl.replace(/[&"<>]/g, (character) => REFERENCES[character]!)}">Try again</a>
</html>`;
