import { createHash } from "node:crypto";
import { type BigIntStats, createReadStream } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { dropOldest } from "@vantorel/protocol";
import {
  getAssetPaths,
  readFileStatus,
  readStoredAssetMetadata,
  type StoredAssetMetadata,
} from "./storedAsset.js";

/** Files whose verdict is remembered. */
export const MAX_VERIFICATION_CACHE_ENTRIES = 2048;

/** How a content file was when it was read last, and whether it held what it should. */
export interface AssetVerificationEntry {
  size: number;
  modifiedAtNs: bigint;
  changedAtNs: bigint;
  sha256: string;
  valid: boolean;
}

/** Path to verdict, the least recently used first. */
export type AssetVerificationCache = Map<string, AssetVerificationEntry>;

/** The folder with a folder for each room, and what is known of the files in it. */
export interface AssetFolder {
  directory: string;
  verificationCache: AssetVerificationCache;
}

export function setVerificationCache(
  cache: AssetVerificationCache,
  path: string,
  entry: AssetVerificationEntry,
): void {
  cache.delete(path);
  cache.set(path, entry);
  dropOldest(cache, MAX_VERIFICATION_CACHE_ENTRIES);
}

const describe = (status: BigIntStats, sha256: string, valid: boolean): AssetVerificationEntry => ({
  size: Number(status.size),
  modifiedAtNs: status.mtimeNs,
  changedAtNs: status.ctimeNs,
  sha256,
  valid,
});

const isSameFileState = (left: AssetVerificationEntry, right: AssetVerificationEntry): boolean =>
  left.size === right.size &&
  left.modifiedAtNs === right.modifiedAtNs &&
  left.changedAtNs === right.changedAtNs &&
  left.sha256 === right.sha256;

/** Whether a content file holds the bytes that its metadata promise. Reads them only when the file has changed. */
export async function verifyStoredAsset(
  path: string,
  { size, sha256 }: StoredAssetMetadata,
  cache: AssetVerificationCache,
): Promise<boolean> {
  const before = await readFileStatus(path);
  if (!before) cache.delete(path);
  if (!before || Number(before.size) !== size) return false;
  const state = describe(before, sha256, true);
  const known = cache.get(path);
  if (known && isSameFileState(known, state)) {
    setVerificationCache(cache, path, known);
    return known.valid;
  }

  const hash = createHash("sha256");
  try {
    await pipeline(createReadStream(path), hash);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  const after = await readFileStatus(path);
  if (!after || !isSameFileState(describe(after, sha256, true), state)) {
    cache.delete(path);
    return false;
  }
  const valid = hash.digest("hex") === sha256;
  setVerificationCache(cache, path, { ...state, valid });
  return valid;
}

/** An asset of a room, or why there is none: "damaged" is one whose bytes are not those that were stored. */
export async function findStoredAsset(
  { directory, verificationCache }: AssetFolder,
  roomCode: string,
  assetId: string,
): Promise<{ metadata: StoredAssetMetadata; path: string } | "missing" | "damaged"> {
  const paths = getAssetPaths(join(directory, roomCode), assetId);
  const metadata = await readStoredAssetMetadata(paths.metadata, assetId);
  if (!metadata) return "missing";
  const isIntact = await verifyStoredAsset(paths.asset, metadata, verificationCache);
  return isIntact ? { metadata, path: paths.asset } : "damaged";
}

/** Records a file that has just been put in place with known content, so that nobody reads it again for that. */
export async function rememberVerifiedAsset(
  path: string,
  { size, sha256 }: StoredAssetMetadata,
  cache: AssetVerificationCache,
): Promise<void> {
  const status = await readFileStatus(path);
  if (!status || Number(status.size) !== size) {
    cache.delete(path);
    throw new Error("Committed asset size does not match its metadata.");
  }
  setVerificationCache(cache, path, describe(status, sha256, true));
}
