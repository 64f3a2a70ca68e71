/**
 * The network that an address counts for: an IPv4 address itself, of an IPv6 address the first 64 bits,
 * since every household has all addresses below them.
 */
export function networkOf(address = ""): string {
  const mapped = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(address);
  if (mapped) return mapped[1]!;
  if (!address.includes(":")) return address;
  const [start = "", end] = address.split("%")[0]!.split("::");
  const groups = start ? start.split(":") : [];
  const last = end ? end.split(":") : [];
  while (end !== undefined && groups.length + last.length < 8) groups.push("0");
  return [...groups, ...last].slice(0, 4).join(":");
}

/** Counts what each network holds at the moment. */
export class Holdings {
  readonly #held = new Map<string, number>();
  constructor(readonly limit: number) {}

  /** False, and nothing is counted, when the network already holds all it may. */
  take(network: string): boolean {
    const held = this.#held.get(network) ?? 0;
    if (held >= this.limit) return false;
    this.#held.set(network, held + 1);
    return true;
  }

  give(network: string): void {
    const held = this.#held.get(network) ?? 0;
    if (held > 1) this.#held.set(network, held - 1);
    else this.#held.delete(network);
  }
}

const MINUTE_MS = 60_000;

/** Counts the requests of each network, minute by minute. */
export class RequestBudget {
  readonly #spent = new Map<string, number>();
  #minute = Number.NaN;
  constructor(
    readonly limit: number,
    readonly now: () => number,
  ) {}

  /** 0 when the request may pass, else the seconds after which another try makes sense. */
  secondsToWait(network: string): number {
    const now = this.now();
    const minute = Math.floor(now / MINUTE_MS);
    if (minute !== this.#minute) this.#spent.clear();
    this.#minute = minute;
    const spent = this.#spent.get(network) ?? 0;
    if (spent >= this.limit) return Math.ceil(((minute + 1) * MINUTE_MS - now) / 1000);
    this.#spent.set(network, spent + 1);
    return 0;
  }
}
