interface QueuedTransfer {
  readonly key: string;
  /** Somebody sees that it isn't there yet. */
  isUrgent: boolean;
  start(): void;
}

/**
 * Which transfer begins next: the first urgent one, else the first of all. What nobody waits for never takes the last
 * free place, or a picture that comes into view would wait for the end of a large file.
 */
export function chooseNextTransfer<Transfer extends { isUrgent: boolean }>(
  waiting: readonly Transfer[],
  freePlaces: number,
): Transfer | undefined {
  if (freePlaces < 1) return undefined;
  return waiting.find(({ isUrgent }) => isUrgent) ?? (freePlaces > 1 ? waiting[0] : undefined);
}

/** Lets only so many transfers run at a time. */
export class TransferQueue {
  #waiting: QueuedTransfer[] = [];
  #running = 0;

  constructor(private readonly places: number) {}

  run<Result>(key: string, isUrgent: boolean, transfer: () => Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const start = () => {
        this.#running++;
        transfer()
          .then(resolve, reject)
          .finally(() => {
            this.#running--;
            this.#startNext();
          });
      };
      this.#waiting.push({ key, isUrgent, start });
      this.#startNext();
    });
  }

  /** Somebody waits for it now. */
  hurry(key: string): void {
    for (const transfer of this.#waiting) if (transfer.key === key) transfer.isUrgent = true;
    this.#startNext();
  }

  #startNext(): void {
    for (;;) {
      const next = chooseNextTransfer(this.#waiting, this.places - this.#running);
      if (!next) return;
      this.#waiting = this.#waiting.filter((transfer) => transfer !== next);
      next.start();
    }
  }
}
