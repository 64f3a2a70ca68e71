/**
 * Begins operations in the order in which they were given, each without waiting for the answers to the last few. For work
 * elsewhere, where the way there and back takes longer than the work and the order of the questions matters.
 */
export class OrderedPipeline {
  #underWay = 0;
  readonly #waiting: (() => void)[] = [];

  constructor(private readonly places: number) {}

  /** Begins at once where there is a place. Resolves or fails as the operation does. */
  run<Result>(operation: () => Promise<Result>): Promise<Result> {
    if (this.#underWay < this.places) {
      this.#underWay++;
      return this.#begin(operation);
    }
    return new Promise((resolve) => this.#waiting.push(() => resolve(this.#begin(operation))));
  }

  async #begin<Result>(operation: () => Promise<Result>): Promise<Result> {
    try {
      return await operation();
    } finally {
      // The next one begins right here: a moment later, one that is given meanwhile could come before it.
      const next = this.#waiting.shift();
      if (next) next();
      else this.#underWay--;
    }
  }
}
