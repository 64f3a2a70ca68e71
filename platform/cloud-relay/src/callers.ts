import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";

/**
 * The network that an address counts for: an IPv4 address itself, of an IPv6 address the first 56 bits, since a
 * household may have all addresses below them.
 */
export function networkOf(address = ""): string {
  const mapped = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(address);
  if (mapped) return mapped[1]!;
  if (!address.includes(":")) return address;
  const [start = "", end] = address.split("%")[0]!.split("::");
  const groups = start ? start.split(":") : [];
  const last = end ? end.split(":") : [];
  while (end !== undefined && groups.length + last.length < 8) groups.push("0");
  const [first, second, third, fourth = "0"] = [...groups, ...last];
  return [first, second, third, (Number.parseInt(fourth, 16) & 0xff00).toString(16)].join(":");
}

const addressOf = ({ remoteAddress, remotePort }: Socket): string => `${remoteAddress} ${remotePort}`;

/** Tells for whom each open connection counts in all budgets: for its network, and at home for its account. */
export class Callers {
  readonly #known = new Map<string, Promise<string>>();

  /** `isPersonal`: see `CloudRelayOptions`. */
  constructor(readonly isPersonal = false) {}

  /** Takes note of a new connection. */
  meet(socket: Socket): Promise<string> {
    const address = addressOf(socket);
    const caller = this.#identify(socket);
    this.#known.set(address, caller);
    socket.once("close", () => {
      // The next connection may come from the same port.
      if (this.#known.get(address) === caller) this.#known.delete(address);
    });
    return caller;
  }

  /** The same for what a connection has become since, like an encrypted one. */
  async of(socket: Socket): Promise<string> {
    return (await this.#known.get(addressOf(socket))) ?? networkOf(socket.remoteAddress);
  }

  async #identify(socket: Socket): Promise<string> {
    // They could come from any address that begins with 127, so none of these counts for itself.
    if (this.isPersonal && !(await isOfThisAccount(socket))) return "other accounts";
    return networkOf(socket.remoteAddress);
  }
}

/** Whether a program of this account is at the other end. Where the system doesn't tell, everybody passes for one. */
async function isOfThisAccount(socket: Socket): Promise<boolean> {
  const { remoteAddress, remotePort, localAddress, localPort } = socket;
  const ends = [endOf(remoteAddress, remotePort), endOf(localAddress, localPort)];
  try {
    return findOwner(await readConnections(), ends) === String(process.getuid?.());
  } catch {
    return true;
  }
}

/** As Linux writes an end of a connection: the bytes of the address from behind. */
function endOf(address = "", port = 0): string {
  const bytes = networkOf(address).split(".").map(Number).reverse();
  return `${Buffer.from(bytes).toString("hex")}:${port.toString(16).padStart(4, "0")}`.toUpperCase();
}

/** Before an IPv4 address, for programs that know only IPv6. */
const MAPPED = "0000000000000000FFFF0000";
const OWNER_COLUMN = 5;

/** The account that holds the first end of a connection to the second one, or nothing. */
function findOwner(connections: string, ends: readonly string[]): string | undefined {
  for (const prefix of ["", MAPPED]) {
    const connection = `${ends.map((end) => prefix + end).join(" ")} `;
    const start = connections.indexOf(` ${connection}`);
    if (start >= 0) return connections.slice(start + 1 + connection.length).split(/ +/, OWNER_COLUMN)[4];
  }
  return undefined;
}

let reading: Promise<unknown> = Promise.resolve();
let next: Promise<string> | undefined;

/** All connections of this computer. Whoever asks while they are read gets the next reading, with all others. */
function readConnections(): Promise<string> {
  next ??= reading.then(async () => {
    next = undefined;
    const withoutIpv6 = () => "";
    const tables = [
      readFile("/proc/net/tcp", "latin1"),
      readFile("/proc/net/tcp6", "latin1").catch(withoutIpv6),
    ];
    return (await Promise.all(tables)).join("");
  });
  reading = next.catch(() => {});
  return next;
}
