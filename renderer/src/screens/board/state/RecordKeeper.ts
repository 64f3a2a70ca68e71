import { type WindowStorage, writeStorageKey } from "../../../storage/windowStorage.js";

/** Milliseconds. A drag changes records of a hundred kilobytes with every movement. */
const WRITTEN_WITHIN = 250;

/** Stores records a moment after they have changed, and at once when the window closes. */
export class RecordKeeper {
  readonly #written = new Map<string, string>();
  readonly #sources = new Set<() => readonly (readonly [key: string, text: string])[]>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(readonly storage: WindowStorage) {}

  /** `list` gives the records as they are at the moment of writing. */
  note(list: () => readonly (readonly [key: string, text: string])[]): void {
    this.#sources.add(list);
    this.#timer ??= setTimeout(() => this.flush(), WRITTEN_WITHIN);
  }

  /** What the storage refuses is tried again with the next change; the board goes on with what it has. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const records = [...this.#sources].flatMap((list) => list());
    this.#sources.clear();
    for (const [key, text] of records)
      if (this.#written.get(key) !== text && writeStorageKey(this.storage, key, text))
        this.#written.set(key, text);
  }
}
