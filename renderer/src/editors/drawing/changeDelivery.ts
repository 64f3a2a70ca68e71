import { type DrawingPath, deepEqual } from "@vantorel/protocol";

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

const windowClock: DeliveryClock = {
  now: () => performance.now(),
  schedule(call, milliseconds) {
    const timer = setTimeout(call, milliseconds);
    return () => clearTimeout(timer);
  },
};

export interface DeliveryHandlers {
  onBeginChange(): void;
  /** `previous` is the list that was changed, so that the host can keep what others drew meanwhile. */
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
  /** What the gesture began on, and what the host has of it now. */
  #base: DrawingPath[] = [];
  #delivered: DrawingPath[] = [];
  /** By what the host's drawings are known to contain the last commit. */
  #echo: CommitEcho = { changed: [], before: new Set(), removed: new Set() };
  #offer: (() => DrawingPath[]) | null = null;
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
    if (this.#hasDelivered && drawings !== this.#delivered) this.#followHost(drawings);
    if (this.#cancelEcho && containsCommit(drawings, this.#echo)) this.#dropWorkingCopy();
  }

  /**
   * The host may have taken back what the gesture did so far, by an undo or because another device cleared the note.
   * The gesture goes on, so its next change counts from what the host has now, or a merge would leave it out, and is
   * announced as a new one. What lay there before and was deleted meanwhile stays deleted.
   */
  #followHost(drawings: readonly DrawingPath[]): void {
    const received = new Map(drawings.map((drawing) => [drawing.id, drawing]));
    const untouched = new Set(this.#base);
    const before = getIds(this.#base);
    const expected = this.#delivered;
    this.#delivered = expected
      .filter(({ id }) => received.has(id) || before.has(id))
      .map((drawing) => (untouched.has(drawing) ? drawing : (received.get(drawing.id) ?? drawing)));
    if (!deepEqual(this.#delivered, expected)) this.#hasBegun = false;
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

  /**
   * Passes the list on now or when the interval is over, unless a newer one replaces it. One that costs time is made
   * only then.
   */
  offer(drawings: DrawingPath[] | (() => DrawingPath[])): void {
    this.#offer = typeof drawings === "function" ? drawings : () => drawings;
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
    this.#echo = describeCommit(drawings, this.#base, this.#delivered);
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
    if (offer) this.#deliver(offer());
  }

  #deliver(drawings: DrawingPath[]): void {
    this.beginChange();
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

const getIds = (drawings: readonly DrawingPath[]): ReadonlySet<string> =>
  new Set(drawings.map(({ id }) => id));

interface CommitEcho {
  /** What the commit added or changed. */
  changed: readonly DrawingPath[];
  before: ReadonlySet<string>;
  removed: ReadonlySet<string>;
}

/** What a commit does to a host that has the base of the gesture and its last preview. */
function describeCommit(
  committed: readonly DrawingPath[],
  base: readonly DrawingPath[],
  delivered: readonly DrawingPath[],
): CommitEcho {
  const [untouched, previewed] = [new Set(base), new Set(delivered)];
  const kept = getIds(committed);
  return {
    changed: committed.filter((drawing) => !untouched.has(drawing) || !previewed.has(drawing)),
    before: getIds(base),
    removed: getIds([...base, ...delivered].filter(({ id }) => !kept.has(id))),
  };
}

/** What others drew or deleted meanwhile makes no difference. */
function containsCommit(input: readonly DrawingPath[], { changed, before, removed }: CommitEcho): boolean {
  const received = new Map(input.map((drawing) => [drawing.id, drawing]));
  return (
    changed.every((drawing) => {
      const found = received.get(drawing.id);
      return found ? deepEqual(found, drawing) : before.has(drawing.id);
    }) && !input.some(({ id }) => removed.has(id))
  );
}
