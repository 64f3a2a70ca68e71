/**
 * Every rule for socket addresses, side by side because they differ on purpose:
 *
 * | rule                     | schemes  | paths                  | hosts                                     |
 * |--------------------------|----------|------------------------|-------------------------------------------|
 * | isSecureSocketEndpoint   | ws, wss  | /sync/v2, /v2/connect  | any                                       |
 * | isPrivateSecureSocketUrl | ws       | /sync/v2, /v2/connect  | 127.0.0.1, ::1, private                   |
 * | isPrivateV2Endpoint      | ws       | /sync/v2               | the same and localhost                    |
 * | isGroupLanEndpoint       | ws       | /sync/v2, no query     | literal loopback and private addresses    |
 * | isDesktopLanUrl          | ws       | /sync/v2, no query     | private alone                             |
 * | isSecureTransportUrl     | ws, wss  | any                    | any; to the cloud, plain ws loopback only |
 *
 * None of them resolves a name, and none ever throws.
 */

const SYNC_PATH = "/sync/v2";
const CLOUD_PATH = "/v2/connect";
const MAX_URL_LENGTH = 512;

/** The parsed address, or null when it doesn't parse or carries a user, a password or a fragment. */
function parseAddress(value: unknown): URL | null {
  if (typeof value !== "string") return null;
  try {
    const url = new URL(value);
    return url.username || url.password || url.hash ? null : url;
  } catch {
    return null;
  }
}

const hostText = (url: URL) => url.hostname.replace(/^\[(.*)\]$/, "$1");

/** Whether what is sent there in plain text stays on this machine. */
export const isLoopbackHost = ({ hostname }: URL): boolean =>
  ["127.0.0.1", "[::1]", "localhost"].includes(hostname);

/**
 * True for a host that reads like a private network address (no loopback, no link-local), without brackets. It looks
 * at the text alone, as the URL parser leaves it.
 */
export const isPrivateAddress = (host: string): boolean =>
  /^(10(\.|$)|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|f[cd])/i.test(host);

const isPrivateOrLoopback = (host: string) =>
  host === "127.0.0.1" || host === "::1" || isPrivateAddress(host);

/** An address at which a secure socket can be opened at all, in the local network or at the cloud relay. */
export function isSecureSocketEndpoint(value: unknown): value is string {
  const url = parseAddress(value);
  return (
    url !== null &&
    (url.protocol === "ws:" || url.protocol === "wss:") &&
    (url.pathname === SYNC_PATH || url.pathname === CLOUD_PATH)
  );
}

/** Whether a socket to this endpoint must present an admission of the cloud relay. */
export const wantsRelayAdmission = (endpoint: string): boolean =>
  endpoint.startsWith("wss:") || parseAddress(endpoint)?.pathname === CLOUD_PATH;

/** An address that an invitation may list. */
export function isPrivateSecureSocketUrl(value: unknown): value is string {
  if (typeof value !== "string" || value.length > MAX_URL_LENGTH || !isSecureSocketEndpoint(value))
    return false;
  const url = new URL(value);
  return url.protocol === "ws:" && isPrivateOrLoopback(hostText(url));
}

/**
 * An address of this desktop, as a paired device was told it. A record of that device stands or falls with it, so no
 * more is asked than of the addresses that were ever given out.
 */
export function isDesktopLanUrl(value: unknown): value is string {
  if (typeof value !== "string" || value.length > MAX_URL_LENGTH) return false;
  const url = parseAddress(value);
  return (
    url?.protocol === "ws:" && url.pathname === SYNC_PATH && !url.search && isPrivateAddress(hostText(url))
  );
}

/** A local address that a reconnect profile may list. */
export function isPrivateV2Endpoint(value: unknown): value is string {
  if (!isSecureSocketEndpoint(value)) return false;
  const url = new URL(value);
  const host = hostText(url);
  return (
    url.protocol === "ws:" &&
    url.pathname === SYNC_PATH &&
    (host === "localhost" || isPrivateOrLoopback(host))
  );
}

/** An address at which desktops of one group dial each other. */
export function isGroupLanEndpoint(value: unknown): value is string {
  if (typeof value !== "string" || value.length > 256) return false;
  const url = parseAddress(value);
  if (url?.protocol !== "ws:" || url.pathname !== SYNC_PATH || url.search) return false;
  const host = hostText(url);
  // A host that ends in a number has been parsed as IPv4, so digits and dots alone are a real address.
  return (
    host === "::1" ||
    /^f[cd][0-9a-f]{2}:[0-9a-f:]+$/.test(host) ||
    /^(127|10|192\.168|172\.(1[6-9]|2\d|3[01]))\.[\d.]+$/.test(host)
  );
}

/** Whether a route of this kind may use the address: plain text leaves the machine only inside the LAN. */
export function isSecureTransportUrl(value: unknown, kind: "lan" | "cloud"): value is string {
  const url = parseAddress(value);
  if (url?.protocol === "wss:") return true;
  if (url?.protocol !== "ws:") return false;
  return kind === "lan" || isLoopbackHost(url);
}
