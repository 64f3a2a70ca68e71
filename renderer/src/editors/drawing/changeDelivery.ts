import type { DrawingPath } from "@vantorel/protocol";

/** Milliseconds between two previews: smooth on the other devices without flooding them. */
const PREVIEW_INTERVAL = 50;
/** Milliseconds after which a change that the host didn't take over is no longer shown. */
const ECHO_TIMEOUT = 1000;

export interface DeliveryClock {
  /** Milliseconds on a clock that never goes back. */
  now(): number;
  /** Calls back after the time; the result cancels it. */
  schedule(call: () => void, milliseconds: number): () => void;
}

export const windowClock: DeliveryClock = {
  now: () => performance.now(),
  schedule(call, milliseconds) {
    const timer = setTimeout(call, milliseconds);
    return () => clearTimeout(timer);
  },
};

export interface DeliveryHandlers {
  onBeginChange(): void;
  /** `previous` is what the host had from here before, so it can keep what others drew meanwhile. */
  onChange(drawings: DrawingPath[], previous: DrawingPath[]): void;
  /** The drawings to show are others now. */
  onShow(): void;
}

/**
 * Stands between the gestures and the host, which owns the drawings: previews at intervals, a commit at once.
 * Until the host gives a commit back, this copy of it is what the next gesture starts from.
 */
export class ChangeDelivery {
  #input: DrawingPath[] = [];
  #workingCopy: DrawingPath[] | null = null;
  /** What the host had last, from itself or from here. */
  #delivered: DrawingPath[] = [];
  /** What the host had before the commit: the base of the gesture and its last preview. */
  #before: ReadonlySet<DrawingPath> = new Set();
  #base: DrawingPath[] = [];
  #offer: DrawingPath[] | null = null;
  #lastDelivery = -Infinity;
  #hasBegun = false;
  #hasDelivered = false;
  #cancelOffer: (() => void) | null = null;
  #cancelEcho: (() => void) | null = null;
  readonly #handlers: DeliveryHandlers;
  readonly #clock: DeliveryClock;

  constructor(handlers: DeliveryHandlers, clock: DeliveryClock = windowClock) {
    this.#handlers = handlers;
    this.#clock = clock;
  }

  /** What a gesture starts from. */
  get drawings(): DrawingPath[] {
    return this.#workingCopy ?? this.#input;
  }

  /** The latest preview or commit that the host hasn't given back yet. */
  get workingCopy(): DrawingPath[] | null {
    return this.#workingCopy;
  }

  /** Takes the host's drawings, which replace a commit as soon as they contain it. */
  receive(drawings: DrawingPath[]): void {
    this.#input = drawings;
    if (this.#cancelEcho && this.#workingCopy && containsCommit(drawings, this.#workingCopy, this.#before))
      this.#dropWorkingCopy();
  }

  /** A gesture or an action begins: its first change will be announced. */
  start(): void {
    this.#hasBegun = false;
    this.#hasDelivered = false;
    this.#base = this.drawings;
    this.#delivered = this.#base;
  }

  /** Announces the change, once for each gesture. */
  beginChange(): void {
    if (this.#hasBegun) return;
    this.#hasBegun = true;
    this.#handlers.onBeginChange();
  }

  /** Passes the list on now or when the interval is over, unless a newer one replaces it. */
  offer(drawings: DrawingPath[]): void {
    this.#offer = drawings;
    const wait = this.#lastDelivery + PREVIEW_INTERVAL - this.#clock.now();
    if (wait <= 0) this.#deliverOffer();
    else this.#cancelOffer ??= this.#clock.schedule(() => this.#deliverOffer(), wait);
  }

  /** Offers a state of the whole list, which is shown from now on. */
  preview(drawings: DrawingPath[]): void {
    this.#stopWaitingForEcho();
    this.#workingCopy = drawings;
    this.offer(drawings);
  }

  /** Hands the list over at once and shows it until the host gives it back. */
  commit(drawings: DrawingPath[]): void {
    this.cancelOffer();
    this.#stopWaitingForEcho();
    this.#before = new Set([...this.#base, ...this.#delivered]);
    this.#workingCopy = drawings;
    this.#cancelEcho = this.#clock.schedule(() => this.#dropWorkingCopy(), ECHO_TIMEOUT);
    this.#deliver(drawings);
    this.#handlers.onShow();
  }

  /** Ends a gesture that came to nothing: the host gets back what it had before the previews. */
  withdraw(): void {
    this.cancelOffer();
    if (this.#hasDelivered) this.commit(this.#base);
    else this.dropPreview();
  }

  /** Shows the host's drawings again unless they are about to contain a commit. */
  dropPreview(): void {
    this.cancelOffer();
    if (!this.#cancelEcho) this.#dropWorkingCopy();
  }

  cancelOffer(): void {
    this.#cancelOffer?.();
    this.#cancelOffer = null;
    this.#offer = null;
  }

  close(): void {
    this.cancelOffer();
    this.#stopWaitingForEcho();
  }

  #deliverOffer(): void {
    const offer = this.#offer;
    this.cancelOffer();
    if (offer) this.#deliver(offer);
  }

  #deliver(drawings: DrawingPath[]): void {
    const previous = this.#delivered;
    this.#delivered = drawings;
    this.#lastDelivery = this.#clock.now();
    this.#hasDelivered = true;
    this.#handlers.onChange(drawings, previous);
  }

  #stopWaitingForEcho(): void {
    this.#cancelEcho?.();
    this.#cancelEcho = null;
  }

  #dropWorkingCopy(): void {
    this.#stopWaitingForEcho();
    if (!this.#workingCopy) return;
    this.#workingCopy = null;
    this.#handlers.onShow();
  }
}

/**
 * Whether the host's drawings contain a commit: all that it added or changed, and nothing that it removed. What
 * others drew meanwhile may stand beside it.
 */
function containsCommit(
  input: readonly DrawingPath[],
  committed: readonly DrawingPath[],
  before: ReadonlySet<DrawingPath>,
): boolean {
  const received = new Map(input.map((drawing) => [drawing.id, drawing]));
  const kept = new Set(committed.map(({ id }) => id));
  return (
    committed.every((drawing) => before.has(drawing) || hasSameText(received.get(drawing.id), drawing)) &&
    !Array.from(before).some(({ id }) => received.has(id) && !kept.has(id))
  );
}

const hasSameText = (left: DrawingPath | undefined, right: DrawingPath): boolean =>
  left === right || JSON.stringify(left) === JSON.stringify(right);
