/** A clock that stands still until the test moves it. */
export class ManualClock {
  #timers: { at: number; call: () => void }[] = [];

  constructor(private time = 1_000_000) {}

  now = (): number => this.time;

  after = (milliseconds: number, call: () => void): (() => void) => {
    const timer = { at: this.time + milliseconds, call };
    this.#timers.push(timer);
    return () => {
      this.#timers = this.#timers.filter((other) => other !== timer);
    };
  };

  /** Lets time pass and runs, each at its moment, what is due. */
  advance(milliseconds: number): void {
    const end = this.time + milliseconds;
    for (;;) {
      const [next] = this.#timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at);
      if (!next) break;
      this.#timers = this.#timers.filter((timer) => timer !== next);
      this.time = Math.max(this.time, next.at);
      next.call();
    }
    this.time = end;
  }

  /** Lets time pass as for a page whose timers are held back: all that was due runs at the end. */
  oversleep(milliseconds: number): void {
    this.time += milliseconds;
    this.advance(0);
  }
}
