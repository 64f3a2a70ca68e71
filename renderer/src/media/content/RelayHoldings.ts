/** Until what has failed is tried again: at first so long, and twice as long each time up to the maximum. */
const MIN_PAUSE_MS = 1000;
const MAX_PAUSE_MS = 30_000;

/** How an attachment came out of its last replication. */
interface Outcome {
  /** Nothing is to be done for it until then. */
  readonly until: number;
  readonly pause: number;
  /** Whether its upload was still running at the device that has inserted it. */
  readonly wasUploading: boolean;
}

/**
 * What this window knows of the relay's attachments, by media key, so that it doesn't ask for each of them whenever one
 * arrives. Holds for one connection; the next one may lead to a relay that was started anew.
 */
export class RelayHoldings {
  /** Raised with every connection. */
  connection = 0;
  /** True for what it has, false for what it said that it lacks. */
  readonly #held = new Map<string, boolean>();
  readonly #outcomes = new Map<string, Outcome>();
  /** What the relay doesn't take, with its reasons. Stays: asking again for what it never will gives the same answer. */
  readonly #refused = new Map<string, { reason: string; isForGood: boolean }>();
  #peerIds: readonly string[] = [];

  constructor(private readonly now: () => number) {}

  begin(): void {
    this.connection++;
    this.#held.clear();
    this.#outcomes.clear();
  }

  holds(key: string): boolean {
    return this.#held.get(key) === true;
  }

  lacks(key: string): boolean {
    return this.#held.get(key) === false;
  }

  note(key: string, isHeld: boolean): void {
    this.#held.set(key, isHeld);
    if (isHeld) this.#refused.delete(key);
  }

  refuse(key: string, reason: string, isForGood: boolean): void {
    this.#refused.set(key, { reason, isForGood });
  }

  refusal(key: string): string | undefined {
    return this.#refused.get(key)?.reason;
  }

  isRefusedForGood(key: string): boolean {
    return this.#refused.get(key)?.isForGood === true;
  }

  /** The window and the relay both have the attachment: nothing is to be done until there is news of it. */
  settle(key: string): void {
    this.#outcomes.set(key, { until: Number.POSITIVE_INFINITY, pause: 0, wasUploading: false });
  }

  /** One of them still lacks it. */
  postpone(key: string, isUploading: boolean): void {
    const last = this.#outcomes.get(key);
    const pause = Math.min(Math.max(MIN_PAUSE_MS, 2 * (last?.pause ?? 0)), MAX_PAUSE_MS);
    this.#outcomes.set(key, { until: this.now() + pause, pause, wasUploading: isUploading });
  }

  /** These are there now. Whoever has just come may have what is missing: that needn't wait any longer. */
  notePeers(clientIds: readonly string[]): void {
    const hasSomebodyCome = clientIds.some((clientId) => !this.#peerIds.includes(clientId));
    this.#peerIds = clientIds;
    if (!hasSomebodyCome) return;
    for (const [key, { until }] of this.#outcomes) if (Number.isFinite(until)) this.#outcomes.delete(key);
  }

  unsettle(key: string): void {
    this.#outcomes.delete(key);
  }

  /** False as soon as an upload that was awaited has ended. */
  isSettled(key: string, isUploading: boolean): boolean {
    const last = this.#outcomes.get(key);
    return last !== undefined && this.now() < last.until && (isUploading || !last.wasUploading);
  }
}
