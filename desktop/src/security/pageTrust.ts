import { dirname, isAbsolute, relative, resolve, sep } from "node:path";
import { SUPPORT_ADDRESS, WEBSITE_HOSTS } from "../buildSettings.js";

export const PACKAGED_RENDERER_SCHEME = "vantorel-app";
export const PACKAGED_RENDERER_HOST = "app";
const ENTRY_PATH = "/index.html";
export const PACKAGED_RENDERER_ENTRY_URL = `${PACKAGED_RENDERER_SCHEME}://${PACKAGED_RENDERER_HOST}${ENTRY_PATH}`;
export const TRUSTED_DEV_HOSTS: readonly string[] = ["127.0.0.1", "localhost"];
const DEV_SERVER_PORT = "5173";
export const TRUSTED_EXTERNAL_HTTPS_HOSTS = WEBSITE_HOSTS;
export const TRUSTED_FEEDBACK_ADDRESS = SUPPORT_ADDRESS;

/** Where the application's own pages come from; fixed when the main process starts. */
export interface PageOrigin {
  packagedEntryPath: string;
  devServerUrl?: string | null;
}

/** The development server's normalised address, or null unless it is exactly the local one of an unpackaged build. */
export function resolveTrustedDevServerUrl(rawValue: unknown, isPackaged: boolean): string | null {
  const url = isPackaged ? null : parseUrl(rawValue);
  if (!url || url.username || url.password || url.search || url.hash) return null;
  const isLocal = url.protocol === "http:" && TRUSTED_DEV_HOSTS.includes(url.hostname);
  return isLocal && url.port === DEV_SERVER_PORT && url.pathname === "/" ? url.href : null;
}

/** True without a query, or with the one that names the pin board's view. */
export function hasOnlyAllowedViewQuery(url: URL): boolean {
  if (!url.search) return true;
  const parameters = [...url.searchParams];
  return parameters.length === 1 && parameters[0]![0] === "view" && parameters[0]![1] === "pinboard";
}

// Tested on the raw text: the URL parser resolves such segments before anybody can look at them.
const HIDDEN_SEPARATOR = /%2e|%2f|%5c/i;
const PARENT_SEGMENT = /(^|[/\\])\.\.([/\\]|$)/;

/** The file under `rendererRoot` that an address of the page scheme names, or null. Doesn't look at the disk. */
export function resolvePackagedRendererPath(rawValue: unknown, rendererRoot: string): string | null {
  const url = parseUrl(rawValue);
  if (!url || typeof rendererRoot !== "string") return null;
  if (HIDDEN_SEPARATOR.test(rawValue as string) || PARENT_SEGMENT.test(rawValue as string)) return null;
  if (url.protocol !== `${PACKAGED_RENDERER_SCHEME}:` || url.host !== PACKAGED_RENDERER_HOST) return null;
  if (url.username || url.password || url.hash) return null;

  const path = decodePath(url.pathname);
  if (path === null || /[\0\\]/.test(path)) return null;
  const resource = path === "/" ? ENTRY_PATH : path;
  if (resource === ENTRY_PATH ? !hasOnlyAllowedViewQuery(url) : url.search) return null;

  const root = resolve(rendererRoot);
  const file = resolve(root, `.${resource}`);
  const inside = relative(root, file);
  return inside && inside !== ".." && !inside.startsWith(`..${sep}`) && !isAbsolute(inside) ? file : null;
}

/** True for the entry page of the application windows, and for nothing else that the page scheme serves. */
export function isTrustedRendererUrl(
  rawValue: unknown,
  { packagedEntryPath, devServerUrl }: PageOrigin,
): boolean {
  const url = parseUrl(rawValue);
  if (!url || url.username || url.password || url.hash || !hasOnlyAllowedViewQuery(url)) return false;
  if (devServerUrl) {
    const server = new URL(devServerUrl);
    return url.protocol === server.protocol && url.host === server.host && url.pathname === "/";
  }
  if (!packagedEntryPath) return false;
  const entry = resolve(packagedEntryPath);
  return resolvePackagedRendererPath(rawValue, dirname(entry)) === entry;
}

/** True for addresses that a page may hand to a website window or to the system: our website and our support. */
export function isAllowedExternalUrl(rawValue: unknown): boolean {
  const url = parseUrl(rawValue);
  if (!url || url.username || url.password) return false;
  if (url.protocol === "https:") return !url.port && TRUSTED_EXTERNAL_HTTPS_HOSTS.includes(url.hostname);
  return url.protocol === "mailto:" && url.pathname.toLowerCase() === TRUSTED_FEEDBACK_ADDRESS && !url.hash;
}

/**
 * True when a request comes from the main frame of an allowed window that shows one of our pages. `event` is the
 * sender as the shell reports it: the window and its current address, or null for any other frame.
 */
export function isTrustedIpcSender<Contents>(
  event: { readonly window: Contents; readonly address: string } | null | undefined,
  { allowedWebContents, ...origin }: PageOrigin & { allowedWebContents: readonly Contents[] },
): boolean {
  if (!event || !Array.isArray(allowedWebContents)) return false;
  return allowedWebContents.includes(event.window) && isTrustedRendererUrl(event.address, origin);
}

function parseUrl(value: unknown): URL | null {
  return typeof value === "string" && URL.canParse(value) ? new URL(value) : null;
}

function decodePath(path: string): string | null {
  try {
    return decodeURIComponent(path);
  } catch {
    return null;
  }
}
