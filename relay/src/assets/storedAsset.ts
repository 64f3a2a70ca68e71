import type { BigIntStats } from "node:fs";
import { lstat, mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { syncFolderOf } from "@vantorel/files";
import {
  isAttachmentKind,
  isRecord,
  isSha256Hex,
  isValidMediaAssetId,
  isValidMediaMimeType,
  isWholeNumber,
} from "@vantorel/protocol";
import { AssetHttpError } from "../model/assets.js";

/** What the store knows of one asset, in the order of its metadata file. */
export interface StoredAssetMetadata {
  version: 1;
  assetId: string;
  kind: "image" | "file";
  name: string;
  mimeType: string;
  /** Bytes. */
  size: number;
  /** Lower-case hexadecimal. */
  sha256: string;
  createdAt: number;
}

/** The two files of an asset. */
export interface AssetPaths {
  asset: string;
  metadata: string;
}

export const getAssetPaths = (directory: string, assetId: string): AssetPaths => ({
  asset: join(directory, `${assetId}.asset`),
  metadata: join(directory, `${assetId}.json`),
});

/** The room's folder, made when missing. Refuses anything else that has its name. */
export async function ensureAssetRoomDirectory(assetDirectory: string, roomCode: string): Promise<string> {
  const directory = join(assetDirectory, roomCode);
  // Making it fails where a file has the name; what that is shows the test below.
  const created = await mkdir(directory, { recursive: true }).catch((error) => {
    if (error.code !== "EEXIST") throw error;
  });
  if (created) await syncFolderOf(created);
  if (!(await lstat(directory)).isDirectory())
    throw new AssetHttpError(500, "Local asset storage is not available.");
  return directory;
}

/** The file's state; null when it is missing or no regular file. Links are not followed. */
export async function readFileStatus(path: string): Promise<BigIntStats | null> {
  try {
    const status = await lstat(path, { bigint: true });
    return status.isFile() ? status : null;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

/**
 * What a metadata file says, whichever asset it belongs to; null when it is missing, damaged or a link. Throws when the
 * disk didn't let it be read: then nobody knows whether there is an asset, and nobody may write over it.
 */
export async function readMetadataFile(path: string): Promise<StoredAssetMetadata | null> {
  if (!(await readFileStatus(path))) return null;
  const text = await readFile(path, "utf8");
  try {
    const metadata: unknown = JSON.parse(text);
    return isStoredAssetMetadata(metadata) ? metadata : null;
  } catch {
    return null;
  }
}

/** The metadata of that very asset; a file system that ignores case finds the file of another one too. */
export async function readStoredAssetMetadata(
  path: string,
  assetId: string,
): Promise<StoredAssetMetadata | null> {
  const metadata = await readMetadataFile(path);
  return metadata?.assetId === assetId ? metadata : null;
}

const isStoredAssetMetadata = (value: unknown): value is StoredAssetMetadata =>
  isRecord(value) &&
  value.version === 1 &&
  isValidMediaAssetId(value.assetId) &&
  isAttachmentKind(value.kind) &&
  isValidMediaMimeType(value.mimeType) &&
  typeof value.name === "string" &&
  isWholeNumber(value.size) &&
  isSha256Hex(value.sha256) &&
  isWholeNumber(value.createdAt);

/** What never changes once an asset is stored. */
export type StoredAssetContent = Omit<StoredAssetMetadata, "version" | "name" | "createdAt">;

/** Whether two records stand for the same bytes under the same id. */
export const sameStoredAssetContent = (left: StoredAssetContent, right: StoredAssetContent): boolean =>
  left.assetId === right.assetId &&
  left.kind === right.kind &&
  left.mimeType === right.mimeType &&
  left.size === right.size &&
  left.sha256 === right.sha256;
