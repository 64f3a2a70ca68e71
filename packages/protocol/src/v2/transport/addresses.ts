/**
 * Every rule for socket addresses, side by side because they differ on purpose:
 *
 * | rule                     | schemes  | paths                  | hosts                                     |
 * |--------------------------|----------|------------------------|-------------------------------------------|
 * | isSecureSocketEndpoint   | ws, wss  | /sync/v2, /v2/connect  | any                                       |
 * | isPrivateSecureSocketUrl | ws       | /sync/v2, /v2/connect  | 127.0.0.1, ::1, private                   |
 * | isPrivateV2Endpoint      | ws       | /sync/v2               | the same and localhost                    |
 * | isGroupLanEndpoint       | ws       | /sync/v2, no query     | literal loopback and private addresses    |
 * | isSecureTransportUrl     | ws, wss  | any                    | any; to the cloud, plain ws loopback only |
 *
 * None of them resolves a name, and none ever throws.
 */

const SYNC_PATH = "/sync/v2";
const CLOUD_PATH = "/v2/connect";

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

/** Looks at the text of the host alone, as the URL parser leaves it. */
const isPrivateHostText = (host: string) =>
  host === "127.0.0.1" ||
  host === "::1" ||
  host === "10" ||
  /^(10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|f[cd])/i.test(host);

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
  if (typeof value !== "string" || value.length > 512 || !isSecureSocketEndpoint(value)) return false;
  const url = new URL(value);
  return url.protocol === "ws:" && isPrivateHostText(hostText(url));
}

/** A local address that a reconnect profile may list. */
export function isPrivateV2Endpoint(value: unknown): value is string {
  if (!isSecureSocketEndpoint(value)) return false;
  const url = new URL(value);
  const host = hostText(url);
  return (
    url.protocol === "ws:" && url.pathname === SYNC_PATH && (host === "localhost" || isPrivateHostText(host))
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
