import type { DesktopShell, ShellWindow } from "@vantorel/shell";
import {
  PACKAGED_RENDERER_ENTRY_URL,
  type PageOrigin,
  resolvePackagedRendererPath,
} from "../security/pageTrust.js";

/**
 * Whatever a phone writes into a note, a window loads nothing but its own files and what it has made itself, and speaks to
 * this computer alone: over the bridge and with the relay, whose attachments a development build may fetch as well.
 */
const CONTENT_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "style-src-attr 'unsafe-inline'", // of pasted text, which tells its formats that way
  "font-src 'self' data:",
  "img-src 'self' blob: data:",
  "connect-src 'self' blob: data: ws://127.0.0.1:* http://127.0.0.1:*",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

/** Answers the page scheme with the built pages below this folder; whatever else is asked for isn't there. */
export function installPackagedRendererProtocol(
  shell: Pick<DesktopShell, "servePages" | "fileResponse">,
  rendererRoot: string,
): void {
  const notFound = () => new Response("Not found", { status: 404 });
  shell.servePages(async ({ method, address }) => {
    if (method !== "GET") return new Response(null, { status: 405, headers: { Allow: "GET" } });
    const path = resolvePackagedRendererPath(address, rendererRoot);
    const response = path ? await shell.fileResponse(path).catch(notFound) : notFound();
    response.headers.set("content-security-policy", CONTENT_POLICY);
    return response;
  }, PACKAGED_RENDERER_ENTRY_URL);
}

/** Starts loading the application's page. A failure is told by the window's "load-failed". */
export function loadRenderer(window: ShellWindow, { devServerUrl }: PageOrigin, view?: "pinboard"): void {
  const url = new URL(devServerUrl ?? PACKAGED_RENDERER_ENTRY_URL);
  if (view) url.searchParams.set("view", view);
  window.load(url.href).catch(() => {});
}
