import type { WindowStorage } from "@vantorel/renderer/storage/windowStorage";
import type { WindowChannel } from "@vantorel/renderer/sync/session/environment";

/** Pages hear of each other within moments, however busy they are. */
const MAX_DELAY_MS = 500;

/**
 * The storage that the windows of one desktop share. As in a browser, each window has a copy of its own: what the other
 * one writes is there once the news of it has come, which the test decides.
 */
export class DesktopStorage {
  constructor(readonly now: () => number) {}

  /** What is on the disk; a browser writes there much later. */
  #disk: ReadonlyMap<string, string> = new Map();
  readonly #values = new Map<string, string>();
  readonly #views = new Set<StorageView>();

  open(): StorageView {
    const view = new StorageView(this.#values, this.now, (deliver) => {
      for (const other of this.#views) if (other !== view) deliver(other);
    });
    this.#views.add(view);
    return view;
  }

  /** Some page of the desktop has begun and not ended. */
  get isOpen(): boolean {
    return this.#views.size > 1;
  }

  close(view: StorageView): void {
    this.#views.delete(view);
  }

  writeToDisk(): void {
    this.#disk = new Map(this.#values);
  }

  /** What a browser finds that was killed. Every window is gone by then. */
  crash(): void {
    this.#values.clear();
    for (const [key, text] of this.#disk) this.#values.set(key, text);
  }
}

export class StorageView implements WindowStorage {
  readonly #values: Map<string, string>;
  /** What the other window did, in the order in which it did it. */
  readonly #news: { at: number; arrive(): void }[] = [];
  readonly #storageListeners = new Set<(key: string) => void>();
  readonly #channelListeners = new Set<(message: unknown) => void>();

  constructor(
    readonly shared: Map<string, string>,
    readonly now: () => number,
    readonly tellOthers: (deliver: (view: StorageView) => void) => void,
  ) {
    this.#values = new Map(shared);
  }

  get length(): number {
    return this.#values.size;
  }
  key = (index: number): string | null => [...this.#values.keys()][index] ?? null;
  getItem = (key: string): string | null => this.#values.get(key) ?? null;
  setItem = (key: string, text: string): void => this.#write(key, text);
  removeItem = (key: string): void => {
    if (this.#values.has(key)) this.#write(key, null);
  };

  #write(key: string, text: string | null): void {
    put(this.#values, key, text);
    put(this.shared, key, text);
    this.tellOthers((other) =>
      other.#hear(() => {
        put(other.#values, key, text);
        for (const listener of other.#storageListeners) listener(key);
      }),
    );
  }

  followStorage = (changed: (key: string) => void): (() => void) => {
    this.#storageListeners.add(changed);
    return () => this.#storageListeners.delete(changed);
  };

  joinChannel = (receive: (message: unknown) => void): WindowChannel => {
    this.#channelListeners.add(receive);
    return {
      post: (message) =>
        this.tellOthers((other) =>
          other.#hear(() => {
            for (const listener of other.#channelListeners) listener(structuredClone(message));
          }),
        ),
      close: () => this.#channelListeners.delete(receive),
    };
  };

  #hear(arrive: () => void): void {
    this.#news.push({ at: this.now(), arrive });
  }

  /** Something is on its way for longer than it takes. */
  get hasLateNews(): boolean {
    return this.now() - (this.#news[0]?.at ?? this.now()) > MAX_DELAY_MS;
  }

  get hasNews(): boolean {
    return this.#news.length > 0;
  }

  /** Lets the oldest news arrive. */
  deliver(): void {
    this.#news.shift()?.arrive();
  }
}

function put(values: Map<string, string>, key: string, text: string | null): void {
  if (text === null) values.delete(key);
  else values.set(key, text);
}
