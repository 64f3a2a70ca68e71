/** Counts what each caller, and all of them together, hold at the moment. */
export class Holdings {
  readonly #held = new Map<string, number>();
  #total = 0;
  constructor(
    readonly limit: number,
    readonly totalLimit = Number.POSITIVE_INFINITY,
  ) {}

  /** False, and nothing is counted, when that is more than the caller or all may hold. */
  take(caller: string, amount = 1): boolean {
    const held = (this.#held.get(caller) ?? 0) + amount;
    if (held > this.limit || this.#total + amount > this.totalLimit) return false;
    this.#held.set(caller, held);
    this.#total += amount;
    return true;
  }

  give(caller: string, amount = 1): void {
    const held = (this.#held.get(caller) ?? 0) - amount;
    if (held > 0) this.#held.set(caller, held);
    else this.#held.delete(caller);
    this.#total -= amount;
  }
}

const MINUTE_MS = 60_000;

/** Counts what each caller asks for, minute by minute. */
export class MinuteBudget {
  readonly #spent = new Map<string, number>();
  #minute = Number.NaN;
  constructor(
    readonly limit: number,
    readonly now: () => number,
  ) {}

  /** 0 when one more may pass, else the seconds after which another try makes sense. */
  secondsToWait(caller: string): number {
    const now = this.now();
    const minute = Math.floor(now / MINUTE_MS);
    if (minute !== this.#minute) this.#spent.clear();
    this.#minute = minute;
    const spent = this.#spent.get(caller) ?? 0;
    if (spent >= this.limit) return Math.ceil(((minute + 1) * MINUTE_MS - now) / 1000);
    this.#spent.set(caller, spent + 1);
    return 0;
  }
}
