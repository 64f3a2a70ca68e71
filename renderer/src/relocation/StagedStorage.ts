import type { WindowStorage } from "../storage/windowStorage.js";

/**
 * One coherent look at the store, and changes to it that come all together: what was read stays as it was at first, and what
 * is written waits for `commit`.
 */
export class StagedStorage implements WindowStorage {
  readonly #storage: WindowStorage;
  readonly #read = new Map<string, string | null>();
  readonly #written = new Map<string, string | null>();

  constructor(storage: WindowStorage) {
    this.#storage = storage;
  }

  /**
   * Names no keys, so that nobody tidies up here: a window that is still open may count on lists of pins that no journal
   * names at the moment.
   */
  readonly length = 0;
  key = (): null => null;

  getItem = (key: string): string | null => {
    const written = this.#written.get(key);
    if (written !== undefined) return written;
    if (!this.#read.has(key)) this.#read.set(key, this.#storage.getItem(key));
    return this.#read.get(key)!;
  };

  setItem = (key: string, text: string): void => this.#stage(key, text);
  removeItem = (key: string): void => this.#stage(key, null);

  /** A change that comes before all others. */
  setFirst(key: string, text: string): void {
    const others = [...this.#written].filter(([other]) => other !== key);
    this.#written.clear();
    for (const [other, value] of [[key, text] as const, ...others]) this.#written.set(other, value);
  }

  /** The last change of a key counts, and at its own place: it may need what was written before it. */
  #stage(key: string, text: string | null): void {
    this.#written.delete(key);
    this.#written.set(key, text);
  }

  /**
   * Writes in the order of the changes. False when something that was read is different by now, which is looked at again
   * before the last write, or when a write fails: then everything is as before.
   */
  commit(): boolean {
    const before = new Map<string, string | null>();
    const checkRead = () => {
      for (const [key, text] of this.#read)
        if (!before.has(key) && this.#storage.getItem(key) !== text) throw new Error(`${key} has changed.`);
    };
    try {
      checkRead();
      const last = [...this.#written.keys()].at(-1);
      for (const [key, text] of this.#written) {
        if (key === last) checkRead();
        before.set(key, this.#storage.getItem(key));
        this.#write(key, text);
      }
      return true;
    } catch {
      for (const [key, text] of [...before].reverse()) this.#restore(key, text);
      return false;
    }
  }

  #write(key: string, text: string | null): void {
    if (text === null) this.#storage.removeItem(key);
    else this.#storage.setItem(key, text);
  }

  #restore(key: string, text: string | null): void {
    try {
      this.#write(key, text);
    } catch {
      // The others are still worth restoring.
    }
  }
}
