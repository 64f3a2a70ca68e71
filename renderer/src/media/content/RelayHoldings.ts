/** A member of the group that has it may have come back. */
const MISSING_MS = 60_000;

/**
 * What this window knows of the relay's attachments, by media key, so that it doesn't ask for each of them whenever one
 * arrives. Holds for one connection; the next one may lead to a relay that was started anew.
 */
export class RelayHoldings {
  /** Raised with every connection. */
  connection = 0;
  readonly #held = new Set<string>();
  readonly #missing = new Map<string, number>();
  /** Until when. */
  readonly #settled = new Map<string, number>();
  /** What the relay will never take, with its reasons. Stays: asking again would only give the same answer. */
  readonly #refused = new Map<string, string>();

  constructor(private readonly now: () => number) {}

  begin(): void {
    this.connection++;
    this.#held.clear();
    this.#missing.clear();
    this.#settled.clear();
  }

  holds(key: string): boolean {
    return this.#held.has(key);
  }

  lacks(key: string): boolean {
    const since = this.#missing.get(key);
    return since !== undefined && this.now() - since < MISSING_MS;
  }

  note(key: string, isHeld: boolean): void {
    if (!isHeld) {
      this.#held.delete(key);
      this.#missing.set(key, this.now());
      return;
    }
    this.#held.add(key);
    this.#missing.delete(key);
    this.#refused.delete(key);
  }

  refuse(key: string, reason: string): void {
    this.#refused.set(key, reason);
  }

  refusal(key: string): string | undefined {
    return this.#refused.get(key);
  }

  /** Nothing is to be done for the attachment, for a while or until there is news of it. */
  settle(key: string, isForGood: boolean): void {
    this.#settled.set(key, isForGood ? Number.POSITIVE_INFINITY : this.now() + MISSING_MS);
  }

  unsettle(key: string): void {
    this.#settled.delete(key);
  }

  isSettled(key: string): boolean {
    return this.now() < (this.#settled.get(key) ?? 0);
  }
}
