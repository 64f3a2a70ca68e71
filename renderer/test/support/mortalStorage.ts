import { MemoryStorage } from "./memoryStorage.js";

/** Dies after so many writes: from then on nothing is stored any more, until the next start. */
export class MortalStorage extends MemoryStorage {
  writesLeft = Number.POSITIVE_INFINITY;

  constructor() {
    super();
    const { setItem, removeItem } = this;
    this.setItem = (key, text) => this.#write(() => setItem(key, text));
    this.removeItem = (key) => this.#write(() => removeItem(key));
  }

  #write(write: () => void): void {
    if (this.writesLeft-- <= 0) throw new Error("The window is gone.");
    write();
  }
}
