import { pick, type Random } from "@vantorel/testing";

/** What takes time, in the order that the test chooses; but what goes the same way comes in its own order. */
export class Delays {
  readonly #ways = new Map<object, (() => void)[]>();

  add = (way: object, arrive: () => void): void => {
    const waiting = this.#ways.get(way);
    if (waiting) waiting.push(arrive);
    else this.#ways.set(way, [arrive]);
  };

  get isEmpty(): boolean {
    return this.#ways.size === 0;
  }

  /** Ends one of them. */
  endOne(random: Random): void {
    if (this.isEmpty) return;
    this.#end(pick(random, [...this.#ways.keys()]));
  }

  endAll(way: object): void {
    while (this.#ways.has(way)) this.#end(way);
  }

  #end(way: object): void {
    const waiting = this.#ways.get(way)!;
    const arrive = waiting.shift()!;
    if (waiting.length === 0) this.#ways.delete(way);
    arrive();
  }
}
