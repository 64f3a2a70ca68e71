import { deepEqual } from "@vantorel/protocol";
import type { MediaState } from "../mediaState.js";

/** Addresses of pictures that this window keeps at a time, unless more of them are on the screen. */
export const MAX_MEDIA_OBJECT_URLS = 40;

/** Makes addresses of blobs, as `URL` does. */
export type ObjectUrls = Pick<typeof URL, "createObjectURL" | "revokeObjectURL">;

export const PENDING: MediaState = Object.freeze({ status: "pending" });

/** Which addresses to give up, oldest first: never one that is shown, or its view would ask for it again at once. */
export function chooseUrlsToGiveUp(
  keys: readonly string[],
  isShown: (key: string) => boolean,
  maximum = MAX_MEDIA_OBJECT_URLS,
): string[] {
  return keys.filter((key) => !isShown(key)).slice(0, Math.max(0, keys.length - maximum));
}

/** How each attachment stands, with the addresses of the pictures. */
export class MediaStates {
  readonly #states = new Map<string, MediaState>();
  /** In the order in which they got their addresses. */
  readonly #withUrls = new Set<string>();
  /** How many views show it. */
  readonly #shown = new Map<string, number>();
  readonly #listeners = new Set<() => void>();

  constructor(private readonly urls: ObjectUrls) {}

  get(key: string): MediaState {
    return this.#states.get(key) ?? PENDING;
  }

  /** Replaces a state and tells the listeners. An address that is no longer in use is given up. */
  setMediaState(key: string, state: MediaState): void {
    const previous = this.get(key);
    if (deepEqual(previous, state)) return;
    if (previous.url !== state.url) this.#revoke(key, previous);
    this.#states.set(key, state);
    if (state.url?.startsWith("blob:")) {
      this.#withUrls.delete(key);
      this.#withUrls.add(key);
      this.#trim();
    }
    this.notifyMediaStateListeners();
  }

  /** Shows the blob from now on. */
  showBlob(key: string, blob: Blob, state: Omit<MediaState, "url">): void {
    this.setMediaState(key, { ...state, url: this.urls.createObjectURL(blob) });
  }

  /** A view shows these. Returns what ends that. */
  hold(keys: readonly string[]): () => void {
    const count = (key: string, change: number) => {
      const views = (this.#shown.get(key) ?? 0) + change;
      if (views > 0) this.#shown.set(key, views);
      else this.#shown.delete(key);
    };
    for (const key of keys) count(key, 1);
    return () => {
      for (const key of keys) count(key, -1);
      // A view that changes its list ends before it begins anew, and shows most of them again.
      queueMicrotask(() => this.#trim());
    };
  }

  isShown(key: string): boolean {
    return this.#shown.has(key);
  }

  #trim(): void {
    for (const key of chooseUrlsToGiveUp([...this.#withUrls], (shown) => this.isShown(shown))) {
      this.#revoke(key, this.get(key));
      this.#states.set(key, PENDING);
    }
  }

  #revoke(key: string, { url }: MediaState): void {
    if (this.#withUrls.delete(key)) this.urls.revokeObjectURL(url!);
  }

  /** Returns what ends it. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  notifyMediaStateListeners(): void {
    for (const listener of [...this.#listeners]) listener();
  }
}
