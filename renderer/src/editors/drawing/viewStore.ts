/** Holds what a view shows and tells its subscribers, for changes of a gesture once in each frame. */
export class ViewStore<View extends object> {
  #next: View;
  #shown: View;
  #frame: number | null = null;
  readonly #listeners = new Set<() => void>();

  constructor(initial: View) {
    this.#next = initial;
    this.#shown = initial;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly getShown = (): View => this.#shown;

  get latest(): View {
    return this.#next;
  }

  /** Shows the change in the next frame, with those that follow until then. */
  change(change: Partial<View>): void {
    this.#next = { ...this.#next, ...change };
    this.#frame ??= requestAnimationFrame(() => this.#show());
  }

  /** Shows the change, and everything that waited for a frame, now. */
  changeNow(change: Partial<View>): void {
    this.#next = { ...this.#next, ...change };
    this.cancelFrame();
    this.#show();
  }

  cancelFrame(): void {
    if (this.#frame !== null) cancelAnimationFrame(this.#frame);
    this.#frame = null;
  }

  #show(): void {
    this.#frame = null;
    this.#shown = this.#next;
    for (const listener of this.#listeners) listener();
  }
}
