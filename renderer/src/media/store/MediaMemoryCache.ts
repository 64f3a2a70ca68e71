/**
 * Keeps blobs in a Map whose insertion order is their age, and drops the oldest until both limits
 * hold. Reading a blob doesn't renew its place.
 */
export const MEDIA_MEMORY_CACHE_ENTRIES = 24;
export const MEDIA_MEMORY_CACHE_BYTES = 150 * 1024 * 1024;

/** The blobs that were needed last. */
export class MediaMemoryCache {
  readonly #blobs = new Map<string, Blob>();

  get(key: string): Blob | null {
    return this.#blobs.get(key) ?? null;
  }

  rememberMediaBlob(key: string, blob: Blob): void {
    // Setting an existing key would leave it at its old place, so it is removed first.
    this.#blobs.delete(key);
    this.#blobs.set(key, blob);
    let bytes = 0;
    for (const { size } of this.#blobs.values()) bytes += size;
    for (const [oldest, { size }] of this.#blobs) {
      if (this.#blobs.size <= MEDIA_MEMORY_CACHE_ENTRIES && bytes <= MEDIA_MEMORY_CACHE_BYTES) return;
      this.#blobs.delete(oldest);
      bytes -= size;
    }
  }

  delete(key: string): void {
    this.#blobs.delete(key);
  }
}
