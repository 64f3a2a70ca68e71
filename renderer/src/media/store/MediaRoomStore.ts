/*
 * Reads, adds and deletes the blobs of rooms across the memory cache and the database. A read asks
 * the database even when memory has the blob, and the two must agree in size and SHA-256 digest. A
 * blob found only in memory is first written to the database and read back, so that read returns
 * content only once it is stored there.
 */
import { sha256HexOfBlob } from "../../storage/sha256HexOfBlob.js";
import { mediaKey } from "../mediaKeys.js";
import type { MediaMemoryCache } from "./MediaMemoryCache.js";
import type { MediaDatabase } from "./mediaDatabase.js";

/** The attachments of rooms as a move from one to another sees them. Unlike everything else here it never guesses. */
export interface MediaRoomStore {
  read(code: string, assetId: string): Promise<Blob | null>;
  /** Whether it was written. */
  writeIfAbsent(code: string, assetId: string, blob: Blob): Promise<boolean>;
  delete(code: string, assetId: string): Promise<void>;
}

export async function sameMediaBlob(left: Blob, right: Blob): Promise<boolean> {
  // Different sizes settle it without hashing either blob.
  if (left.size !== right.size) return false;
  const [leftDigest, rightDigest] = await Promise.all([sha256HexOfBlob(left), sha256HexOfBlob(right)]);
  return leftDigest === rightDigest;
}

export function createMediaRoomStore(database: MediaDatabase, memory: MediaMemoryCache): MediaRoomStore {
  return {
    async read(code, assetId) {
      const key = mediaKey(code, assetId);
      const cached = memory.get(key);
      const stored = await database.readStoredMediaBlob(code, assetId);
      if (!cached) {
        if (stored) memory.rememberMediaBlob(key, stored);
        return stored;
      }
      if (stored) {
        if (await sameMediaBlob(cached, stored)) return stored;
        throw new Error(`Local media cache differs from durable storage for asset ${assetId}.`);
      }
      // The result of the add isn't used: the bytes read back decide, which also catches a
      // different blob stored under the same id meanwhile.
      await database.addMediaBlobIfAbsent(code, assetId, cached);
      const written = await database.readStoredMediaBlob(code, assetId);
      if (!written || !(await sameMediaBlob(cached, written)))
        throw new Error(`Could not verify durable local media for asset ${assetId}.`);
      return cached;
    },
    async writeIfAbsent(code, assetId, blob) {
      const key = mediaKey(code, assetId);
      if (memory.get(key)) return false;
      const isWritten = await database.addMediaBlobIfAbsent(code, assetId, blob);
      const stored = await database.readStoredMediaBlob(code, assetId);
      // Memory gets what was read back, not the argument: the two may differ if the database
      // already had a blob.
      if (stored) memory.rememberMediaBlob(key, stored);
      return isWritten;
    },
    async delete(code, assetId) {
      // The database goes first: if it rejects, the copy in memory stays.
      await database.deleteStoredMediaBlob(code, assetId);
      memory.delete(mediaKey(code, assetId));
    },
  };
}
