import type { DesktopShell, ShellWindow } from "@vantorel/shell";
import {
  PACKAGED_RENDERER_ENTRY_URL,
  type PageOrigin,
  resolvePackagedRendererPath,
} from "../security/pageTrust.js";

/** Answers the page scheme with the built pages below this folder; whatever else is asked for isn't there. */
export function installPackagedRendererProtocol(
  shell: Pick<DesktopShell, "servePages" | "fileResponse">,
  rendererRoot: string,
): void {
  const notFound = () => new Response("Not found", { status: 404 });
  shell.servePages(async ({ method, address }) => {
    if (method !== "GET") return new Response(null, { status: 405, headers: { Allow: "GET" } });
    const path = resolvePackagedRendererPath(address, rendererRoot);
    return path ? shell.fileResponse(path).catch(notFound) : notFound();
  }, PACKAGED_RENDERER_ENTRY_URL);
}

/** Starts loading the application's page. A failure is told by the window's "load-failed". */
export function loadRenderer(window: ShellWindow, { devServerUrl }: PageOrigin, view?: "pinboard"): void {
  const url = new URL(devServerUrl ?? PACKAGED_RENDERER_ENTRY_URL);
  if (view) url.searchParams.set("view", view);
  window.load(url.href).catch(() => {});
}
