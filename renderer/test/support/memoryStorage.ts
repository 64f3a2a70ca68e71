/*
 * Keeps a window's storage in a Map, so tests can copy, inspect and limit it. Its storage methods
 * are arrow functions in fields, which lets tests detach and wrap them.
 */
import type { WindowStorage } from "../../src/storage/windowStorage.js";

/** A window's storage that a test can fill up. */
export class MemoryStorage extends Map<string, string> implements WindowStorage {
  /** Characters that fit in. */
  capacity = Number.POSITIVE_INFINITY;

  get length(): number {
    return this.size;
  }
  key = (index: number): string | null => [...this.keys()][index] ?? null;
  getItem = (key: string): string | null => this.get(key) ?? null;
  removeItem = (key: string): void => void this.delete(key);
  setItem = (key: string, text: string): void => {
    if (this.capacity < Number.POSITIVE_INFINITY) {
      // The old text of the same key doesn't count, since it is replaced. A refused write leaves
      // it untouched.
      const others = [...this].filter(([other]) => other !== key);
      const used = others.reduce((sum, [, value]) => sum + value.length, 0);
      if (used + text.length > this.capacity) throw new Error("QuotaExceededError");
    }
    this.set(key, text);
  };
}
