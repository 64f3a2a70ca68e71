/*
 * Brings the assets that a merged room refers to into that room's own folder, in a way that can be
 * reversed. Planning only reads: it looks each asset up in all source rooms, insists that their
 * copies agree, and lists what the merged room lacks. Copying then writes temporary files beside
 * the targets and renames them once all are verified. The copier remembers its temporary files,
 * installed files and new folders, so a caller whose copy throws must call undo on the same
 * instance.
 */
import { randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, lstat, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { PRIVATE_FILE_MODE } from "@vantorel/files";
import { compareStableIdentifiers } from "@vantorel/protocol";
import { collectDurableAssetIds } from "../assets/durableAssetIds.js";
import {
  type AssetPaths,
  ensureAssetRoomDirectory,
  getAssetPaths,
  readStoredAssetMetadata,
  type StoredAssetMetadata,
  sameStoredAssetContent,
} from "../assets/storedAsset.js";
import type { AssetFolder } from "../assets/verification.js";
import { rememberVerifiedAsset, verifyStoredAsset } from "../assets/verification.js";
import type { RelayRoom } from "../model/room.js";

export interface StoredAssetRecord {
  roomCode: string;
  paths: AssetPaths;
  metadata: StoredAssetMetadata;
}

/** An asset of a shadow room that the established room needs as well. */
export interface AssetCopy {
  source: StoredAssetRecord;
  destinationRoomCode: string;
  destination: AssetPaths;
}

/** Whether anything has that name, a broken link included. */
export async function pathEntryExists(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    // Any other failure, such as a denied permission, is thrown, so that an entry that can't be
    // examined doesn't pass for a free name.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw error;
  }
}

/** The asset as that room stores it, or null when it doesn't. Throws when it is there but can't be trusted. */
export async function inspectStoredAssetRecord(
  roomCode: string,
  assetId: string,
  { directory, verificationCache }: AssetFolder,
): Promise<StoredAssetRecord | null> {
  const paths = getAssetPaths(join(directory, roomCode), assetId);
  // Null needs both files to be absent. One without the other goes on to the checks below.
  if (!(await pathEntryExists(paths.asset)) && !(await pathEntryExists(paths.metadata))) return null;
  const metadata = await readStoredAssetMetadata(paths.metadata, assetId);
  if (!metadata || !(await verifyStoredAsset(paths.asset, metadata, verificationCache)))
    throw new Error(`Stored shadow asset ${assetId} is incomplete or corrupt.`);
  return { roomCode, paths, metadata };
}

/** What has to be copied so that the merged room finds all its assets in its own folder. Sources: canonical first. */
export async function planShadowAssetCopies(
  merged: RelayRoom,
  sources: readonly RelayRoom[],
  folder: AssetFolder,
): Promise<AssetCopy[]> {
  const copies: AssetCopy[] = [];
  for (const assetId of [...collectDurableAssetIds(merged)].sort(compareStableIdentifiers)) {
    const records: StoredAssetRecord[] = [];
    for (const { code } of sources) {
      const record = await inspectStoredAssetRecord(code, assetId, folder);
      if (record) records.push(record);
    }
    const [source] = records;
    // An asset that no source room stores is skipped without an error.
    if (!source) continue;
    // Comes before the next check, so differing content under one id stops the merge even when the
    // merged room has its own copy.
    if (!records.every(({ metadata }) => sameStoredAssetContent(metadata, source.metadata)))
      throw new Error(`Immutable asset collision while consolidating ${assetId}.`);
    // With rooms A, B and C merged into A, an asset in B and C gives one copy, from B; one that A
    // also has gives none.
    if (records.some(({ roomCode }) => roomCode === merged.code)) continue;
    const destination = getAssetPaths(join(folder.directory, merged.code), assetId);
    copies.push({ source, destinationRoomCode: merged.code, destination });
  }
  return copies;
}

/** Copies that can be taken back: nothing else of the store changes. */
export class AssetCopying {
  #staged: { copy: AssetCopy; temporary: AssetPaths }[] = [];
  #installed: string[] = [];
  #createdDirectories: string[] = [];

  constructor(readonly folder: AssetFolder) {}

  /** Copies everything beside its target first, so that a full disk shows before anything is in place. */
  async copy(copies: readonly AssetCopy[]): Promise<void> {
    for (const copy of copies) await this.#stage(copy);
    for (const staged of this.#staged) await this.#install(staged.copy, staged.temporary);
  }

  async #stage(copy: AssetCopy): Promise<void> {
    const { directory, verificationCache } = this.folder;
    const { source, destination, destinationRoomCode } = copy;
    // Must be asked before the next call makes the folder. A second copy into the same room finds
    // it there, so undo lists it once.
    const isNew = !(await pathEntryExists(join(directory, destinationRoomCode)));
    const roomDirectory = await ensureAssetRoomDirectory(directory, destinationRoomCode);
    if (isNew) this.#createdDirectories.push(roomDirectory);
    const ending = `.${process.pid}-${randomBytes(8).toString("hex")}.shadow.tmp`;
    const temporary = { asset: destination.asset + ending, metadata: destination.metadata + ending };
    // Noted before anything is written, so undo also finds a half-written copy.
    this.#staged.push({ copy, temporary });
    await copyFile(source.paths.asset, temporary.asset, constants.COPYFILE_EXCL);
    const metadata = JSON.stringify(source.metadata);
    await writeFile(temporary.metadata, metadata, { flag: "wx", mode: PRIVATE_FILE_MODE });
    // Checks the copy rather than its source, which may have changed since the plan.
    if (!(await verifyStoredAsset(temporary.asset, source.metadata, verificationCache)))
      throw new Error("A staged shadow asset failed integrity verification.");
  }

  async #install({ source, destination }: AssetCopy, temporary: AssetPaths): Promise<void> {
    const { verificationCache } = this.folder;
    // A rename would silently replace a file that has appeared there since the plan.
    if ((await pathEntryExists(destination.asset)) || (await pathEntryExists(destination.metadata)))
      throw new Error("A canonical asset changed during shadow consolidation.");
    for (const file of ["asset", "metadata"] as const) {
      await rename(temporary[file], destination[file]);
      // Noted after each rename, so undo also removes an asset whose metadata didn't follow.
      this.#installed.push(destination[file]);
    }
    verificationCache.delete(temporary.asset);
    await rememberVerifiedAsset(destination.asset, source.metadata, verificationCache);
  }

  /**
   * Failed removals are swallowed: the rest is still tried, and the caller can report the error
   * that led here.
   */
  async undo(): Promise<void> {
    const { verificationCache } = this.folder;
    const remove = async (path: string) => {
      verificationCache.delete(path);
      await rm(path, { force: true }).catch(() => {});
    };
    // Installed copies are still listed here; their temporary names are gone, which `force`
    // tolerates.
    for (const { temporary } of this.#staged) {
      await remove(temporary.asset);
      await remove(temporary.metadata);
    }
    // Files go before folders, because `rmdir` only removes empty ones.
    for (const path of this.#installed.reverse()) await remove(path);
    // A folder that isn't empty has been found useful by someone else.
    for (const path of this.#createdDirectories.reverse()) await rmdir(path).catch(() => {});
  }
}
