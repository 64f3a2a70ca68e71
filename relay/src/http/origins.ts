import type { IncomingMessage } from "node:http";
import {
  isLoopbackAddress,
  isPrivateOrLoopbackIpv4Address,
  normalizeIpv4Address,
} from "../model/addresses.js";

/** Under which the packaged application's windows run. */
export const PACKAGED_RENDERER_ORIGIN = "vantorel-app://app";

export const TRUSTED_DEVELOPMENT_ORIGINS: readonly string[] = Object.freeze([
  "http://127.0.0.1:5173",
  "http://localhost:5173",
  "http://[::1]:5173",
]);

/** The header's value; the first one when the request has several. */
export function singleHeader(request: IncomingMessage, name: string): string | undefined {
  const value = request.headers[name.toLowerCase()];
  return Array.isArray(value) ? value[0] : value;
}

/**
 * Whether a page of this origin may talk to the relay from that address: only the application's own pages on
 * this machine may. What sends no origin isn't a page and passes. `windowOrigin` stands for the packaged one.
 */
export const isAllowedRelayOrigin = (
  origin: string | undefined,
  remoteAddress: string | undefined,
  windowOrigin?: string,
): boolean =>
  !origin ||
  (isLoopbackAddress(remoteAddress) &&
    [PACKAGED_RENDERER_ORIGIN, ...TRUSTED_DEVELOPMENT_ORIGINS, windowOrigin].includes(origin));

const parseBareUrl = (text: string, protocol: string): URL | null => {
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  const isBare =
    !url.username && !url.password && !url.search && !url.hash && (url.pathname === "/" || !url.pathname);
  return url.protocol === protocol && isBare ? url : null;
};

/**
 * Phones name as their origin the very address that they dialled. It is allowed when that is this machine's own
 * IPv4 address and port in a private network.
 */
export function isAllowedNativeLanV2Origin(
  origin: string | undefined,
  remoteAddress: string | undefined,
  hostHeader: string | undefined,
  localAddress: string | undefined,
  localPort: number | undefined,
): boolean {
  if (!origin || !hostHeader || localPort === undefined) return false;
  const [remote, local] = [normalizeIpv4Address(remoteAddress), normalizeIpv4Address(localAddress)];
  if (!remote || !local) return false;
  if (!isPrivateOrLoopbackIpv4Address(remote) || !isPrivateOrLoopbackIpv4Address(local)) return false;

  const endpoint = parseBareUrl(`ws://${hostHeader}`, "ws:");
  const page = parseBareUrl(origin, "http:");
  return (
    endpoint !== null &&
    page !== null &&
    // Parsing drops a default port and rewrites odd notations, which thereby fail.
    endpoint.host === hostHeader.toLowerCase() &&
    normalizeIpv4Address(endpoint.hostname) === local &&
    endpoint.port === String(localPort) &&
    page.host === endpoint.host
  );
}

/** Guards the HTTP routes and "/sync". */
export const isAllowedRequestOrigin = (request: IncomingMessage, windowOrigin?: string): boolean =>
  isAllowedRelayOrigin(singleHeader(request, "origin"), request.socket.remoteAddress, windowOrigin);

/** Guards "/sync/v2". */
export const isAllowedSecureV2RequestOrigin = (request: IncomingMessage, windowOrigin?: string): boolean =>
  isAllowedRequestOrigin(request, windowOrigin) ||
  isAllowedNativeLanV2Origin(
    singleHeader(request, "origin"),
    request.socket.remoteAddress,
    singleHeader(request, "host"),
    request.socket.localAddress,
    request.socket.localPort,
  );
