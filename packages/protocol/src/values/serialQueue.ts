/** Runs operations one after another, in the order in which they were given. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  /**
   * Begins the operation when all earlier ones have ended, whatever became of them. Resolves or fails as it does;
   * a failure that the caller doesn't look at is lost.
   */
  run<Result>(operation: () => Result | Promise<Result>): Promise<Result> {
    const outcome = this.#last.then(operation);
    this.#last = outcome.catch(() => {});
    return outcome;
  }

  /** Resolves when everything given so far has ended; never fails. */
  async settled(): Promise<void> {
    await this.#last;
  }
}
