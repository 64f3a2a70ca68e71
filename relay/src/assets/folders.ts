import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { type FileSystem, realFileSystem } from "@vantorel/files";
import { isSixDigits, isValidMediaAssetId } from "@vantorel/protocol";
import {
  getAssetPaths,
  readFileStatus,
  readStoredAssetMetadata,
  type StoredAssetMetadata,
} from "./storedAsset.js";

const ASSET_FILE = /^(.+)\.(?:asset|json)$/;
/** Assets that are looked at together; each takes an open file, and the system allows a thousand or so. */
const BATCH_SIZE = 64;

/** The folders of the rooms in the asset folder; none when that is missing. */
export async function listRoomFolders(assetDirectory: string): Promise<{ code: string; path: string }[]> {
  const entries = await readdir(assetDirectory, { withFileTypes: true }).catch((error) => {
    if (error.code === "ENOENT") return [];
    throw error;
  });
  return entries
    .filter((entry) => entry.isDirectory() && isSixDigits(entry.name))
    .map(({ name }) => ({ code: name, path: join(assetDirectory, name) }));
}

/**
 * Every asset of which a file lies in the folder; without metadata when the pair is not complete. One that the disk
 * didn't let be read may be complete: it is left out, so that nobody deletes it or fails over it.
 */
export async function listStoredAssets(
  directory: string,
): Promise<{ assetId: string; metadata: StoredAssetMetadata | null }[]> {
  const names = await readdir(directory);
  const ids = [...new Set(names.map((name) => ASSET_FILE.exec(name)?.[1]).filter(isValidMediaAssetId))];
  const assets = [];
  for (let start = 0; start < ids.length; start += BATCH_SIZE) {
    const batch = ids.slice(start, start + BATCH_SIZE).map((assetId) =>
      readCompleteAsset(directory, assetId).then(
        (metadata) => [{ assetId, metadata }],
        () => [],
      ),
    );
    assets.push(...(await Promise.all(batch)).flat());
  }
  return assets;
}

async function readCompleteAsset(directory: string, assetId: string): Promise<StoredAssetMetadata | null> {
  const paths = getAssetPaths(directory, assetId);
  const metadata = await readStoredAssetMetadata(paths.metadata, assetId);
  const content = metadata && (await readFileStatus(paths.asset));
  return content && Number(content.size) === metadata.size ? metadata : null;
}

/**
 * Deletes what interrupted writes left: temporary files, and assets of which a part is missing or too short. What
 * somebody else holds open just now is in nobody's way and stays until the next start.
 */
export async function cleanupInterruptedAssetWrites(
  assetDirectory: string,
  fileSystem: FileSystem = realFileSystem,
): Promise<void> {
  const unlink = (file: string) => fileSystem.rm(file, { force: true }).catch(() => {});
  for (const { path } of await listRoomFolders(assetDirectory)) {
    const entries = await readdir(path, { withFileTypes: true });
    const temporary = entries.filter((entry) => !entry.isDirectory() && entry.name.endsWith(".tmp"));
    await Promise.all(temporary.map(({ name }) => unlink(join(path, name))));
    for (const { assetId, metadata } of await listStoredAssets(path)) {
      if (metadata) continue;
      for (const file of Object.values(getAssetPaths(path, assetId)))
        if (!(await isFolder(file))) await unlink(file);
    }
  }
}

const isFolder = async (path: string): Promise<boolean> =>
  (await lstat(path).catch(() => null))?.isDirectory() ?? false;
