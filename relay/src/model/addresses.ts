import { hostname, type NetworkInterfaceInfo, networkInterfaces } from "node:os";

type Interfaces = Record<string, Pick<NetworkInterfaceInfo, "address" | "family" | "internal">[] | undefined>;

/** Invitations list no more addresses than this. */
const MAX_LAN_URLS = 8;

/** Whether the peer at this remote address runs on the same machine. */
export const isLoopbackAddress = (address: string | undefined): boolean =>
  address === "127.0.0.1" || address === "::1" || address === "::ffff:127.0.0.1";

/** The same question for the host of an address that a peer would dial. */
export function isLoopbackRelayHostname(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[/, "").replace(/\]$/, "").replace(/\.$/, "");
  return (
    ["localhost", "::1", "::ffff:127.0.0.1"].includes(name) || /^127\.\d{1,3}\.\d{1,3}\.\d{1,3}$/.test(name)
  );
}

function ipv4Parts(text: string): number[] | null {
  const parts = text.split(".");
  if (parts.length !== 4 || !parts.every((part) => /^\d+$/.test(part) && Number(part) <= 255)) return null;
  return parts.map(Number);
}

export function isPrivateIpv4Address(text: string): boolean {
  const [first, second] = ipv4Parts(text) ?? [];
  return (
    first === 10 || (first === 172 && second! >= 16 && second! <= 31) || (first === 192 && second === 168)
  );
}

export const isPrivateOrLoopbackIpv4Address = (text: string): boolean =>
  text === "127.0.0.1" || isPrivateIpv4Address(text);

/** The plain dotted form, also of an IPv4 address in IPv6 clothing; null for anything else. */
export const normalizeIpv4Address = (address: string | null | undefined): string | null =>
  ipv4Parts((address ?? "").replace(/^::ffff:/i, ""))?.join(".") ?? null;

/** The machine's addresses in networks. Others mean that it is in another one. */
export const getLanAddresses = (interfaces: Interfaces = networkInterfaces()): string[] =>
  Object.values(interfaces)
    .flatMap((list) => list ?? [])
    .filter(({ family, internal }) => family === "IPv4" && !internal)
    .map(({ address }) => address);

/** The first of them; the loopback address when there is none. */
export const getLanAddress = (interfaces?: Interfaces): string =>
  getLanAddresses(interfaces)[0] ?? "127.0.0.1";

/** The computer's name as a host name in the local network, without ".local". */
export function getStableHostName(name: string = hostname()): string {
  const words = name.replace(/\.local$/i, "").replace(/[^a-z0-9-]/gi, "-");
  return words.replace(/^-+|-+$/g, "").toLowerCase() || "vantorel-desktop";
}

const PREFERRED_INTERFACE = /(?<![a-z])(wi-?fi|wlan|ethernet|eth\d*|en\d+)(?![a-z])/i;
const VIRTUAL_INTERFACE = /virtual|vethernet|hyper-v|vmware|docker|wsl|tailscale|zerotier|vpn/i;

/**
 * The addresses at which phones in the same network reach the secure endpoint, the likeliest first. Throws a
 * type error for a port that nobody can dial.
 */
export function getSecureLanUrls(port: number, interfaces: Interfaces = networkInterfaces()): string[] {
  if (!Number.isSafeInteger(port) || port < 1 || port > 65535)
    throw new TypeError("Invalid secure LAN port.");
  const rank = (name: string) => (VIRTUAL_INTERFACE.test(name) ? 2 : PREFERRED_INTERFACE.test(name) ? 0 : 1);
  const candidates = Object.entries(interfaces).flatMap(([name, addresses]) =>
    (addresses ?? [])
      .filter(
        ({ address, family, internal }) => family === "IPv4" && !internal && isPrivateIpv4Address(address),
      )
      .map(({ address }) => ({ address, priority: rank(name) })),
  );
  candidates.sort((a, b) => a.priority - b.priority || (a.address < b.address ? -1 : 1));
  const distinct = [...new Set(candidates.map(({ address }) => address))].slice(0, MAX_LAN_URLS);
  return distinct.map((address) => `ws://${address}:${port}/sync/v2`);
}
