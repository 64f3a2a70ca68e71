import { MAX_ASSET_CHUNKS_AHEAD } from "@vantorel/protocol";

/** So much longer may what people type take because chunks of attachments lie before it on the line. */
const MAX_WAIT_MS = 50;
/** One is on the line while the answer to the one before comes back. */
const MIN_CHUNKS = 2;
/** By the median of so many a computer that is busy for a moment doesn't pass for a slow line. */
const KNOWN_GAPS = 15;

/**
 * How many chunks may be under way to a receiver at once: as many as fill its line, and hardly more. All others would only
 * lie in its queues, before what somebody types meanwhile.
 */
export class Pace {
  #quickest = Number.POSITIVE_INFINITY;
  #answeredAt = 0;
  /** What the line took for each of the last chunks, in milliseconds. */
  #gaps: number[] = [];

  constructor(public chunks = MIN_CHUNKS) {}

  /** A chunk was acknowledged that was sent then. */
  answered(sentAt: number, now: number): void {
    this.#quickest = Math.min(this.#quickest, now - sentAt);
    // Of one that was alone on the line, nobody knows how long it took to get through and how long the answer to return.
    if (sentAt < this.#answeredAt) this.#gaps = [...this.#gaps.slice(1 - KNOWN_GAPS), now - this.#answeredAt];
    this.#answeredAt = now;
    const gap = this.#gaps.toSorted((left, right) => left - right)[this.#gaps.length >> 1];
    if (gap === undefined) return;
    const carried = Math.floor((this.#quickest + MAX_WAIT_MS) / gap);
    this.chunks = Math.min(MAX_ASSET_CHUNKS_AHEAD, Math.max(MIN_CHUNKS, carried));
  }
}
