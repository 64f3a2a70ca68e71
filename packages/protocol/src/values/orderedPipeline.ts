/**
 * Begins operations in the order in which they were given, each without waiting for the answers to the last few. For work
 * elsewhere, where the way there and back takes longer than the work and the order of the questions matters.
 */
export class OrderedPipeline {
  #begun: Promise<unknown> = Promise.resolve();
  readonly #underWay: Promise<unknown>[] = [];

  constructor(private readonly places: number) {}

  /** Resolves or fails as the operation does; a failure that the caller doesn't look at is lost. */
  run<Result>(operation: () => Promise<Result>): Promise<Result> {
    const place = this.#underWay.length < this.places ? null : this.#underWay.shift();
    // In an object: this is to wait for the beginning alone.
    const begun = Promise.all([this.#begun, place]).then(() => ({ answer: operation() }));
    const outcome = begun.then(({ answer }) => answer);
    this.#begun = begun.catch(() => {});
    this.#underWay.push(outcome.catch(() => {}));
    return outcome;
  }
}
