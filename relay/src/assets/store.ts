import { type FileSystem, realFileSystem } from "@vantorel/files";
import type { RelayOptions } from "../model/options.js";
import type { RelayRoom } from "../model/room.js";
import { type AssetSpace, resolveAssetQuotaPolicy } from "./quota.js";
import { loadAssetUsage } from "./usage.js";
import type { AssetFolder } from "./verification.js";

/** Everything that the relay keeps of its assets beside the files; one for all who read or write them. */
export interface AssetStore extends AssetFolder, AssetSpace {
  fileSystem: FileSystem;
  now: () => number;
  /** Whose notes hold the assets. */
  rooms: ReadonlyMap<string, RelayRoom>;
  /** When it was last noted that a note holds an asset, by lock key. */
  heldAt: Map<string, number>;
  /** Held by a write over HTTP from its beginning to its end. */
  assetWriteLocks: AssetLocks;
  /** Held by every write while it puts its files in place. */
  assetCommitLocks: AssetLocks;
}

/** Lock key to the end of the last action that waits for it. */
export type AssetLocks = Map<string, Promise<unknown>>;

/** Counts what the folder holds. Throws a range error for a bad limit. */
export async function openAssetStore(
  folder: AssetFolder,
  options: RelayOptions,
  rooms: ReadonlyMap<string, RelayRoom>,
  fileSystem: FileSystem = realFileSystem,
): Promise<AssetStore> {
  const quotaPolicy = resolveAssetQuotaPolicy(options);
  return {
    ...folder,
    quotaPolicy,
    usage: await loadAssetUsage(folder.directory),
    fileSystem,
    now: options.now,
    rooms,
    heldAt: new Map(),
    assetWriteLocks: new Map(),
    assetCommitLocks: new Map(),
  };
}

/** One key for ids that differ in case only: some file systems take them for the same name. */
export const getAssetLockKey = (roomCode: string, assetId: string): string =>
  `${roomCode}:${assetId.toLowerCase()}`;

/** Runs the action when all earlier ones of that key have ended, whatever became of them. */
export async function withAssetWriteLock<Result>(
  locks: AssetLocks,
  key: string,
  action: () => Promise<Result>,
): Promise<Result> {
  const outcome = (locks.get(key) ?? Promise.resolve()).then(action);
  const ended = outcome.catch(() => {});
  locks.set(key, ended);
  try {
    return await outcome;
  } finally {
    if (locks.get(key) === ended) locks.delete(key);
  }
}
