import * as disk from "node:fs/promises";
import { dirname } from "node:path";

/** The file operations that state files need; tests hand in one that fails or keeps a record. */
export interface FileSystem {
  link(existing: string, path: string): Promise<void>;
  mkdir(path: string, options: { recursive: true; mode?: number }): Promise<string | undefined>;
  open(path: string, flags: "r" | "wx" | "a", mode?: number): Promise<disk.FileHandle>;
  readFile(path: string): Promise<Buffer>;
  readdir(path: string): Promise<string[]>;
  realpath(path: string): Promise<string>;
  rename(from: string, to: string): Promise<void>;
  rm(path: string, options?: { recursive?: boolean; force?: boolean }): Promise<void>;
}

export const realFileSystem: FileSystem = disk;

/** True when an operation failed because the file or folder doesn't exist. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === "ENOENT";
}

export function errorCode(error: unknown): unknown {
  return (error as { code?: unknown } | null | undefined)?.code;
}

/** The file's content, or null when there is no file. */
export async function readIfPresent(
  path: string,
  fileSystem: FileSystem = realFileSystem,
): Promise<Buffer | null> {
  try {
    return await fileSystem.readFile(path);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

// Some network and user-space file systems can't sync a folder at all; they order their renames themselves.
const FOLDER_SYNC_UNSUPPORTED = new Set<unknown>(["EINVAL", "ENOTSUP", "ENOSYS"]);

/** Makes the names in the folder of `path` survive a power cut. Windows has no such operation. */
export async function syncFolderOf(
  path: string,
  fileSystem: FileSystem = realFileSystem,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  if (platform === "win32") return;
  const folder = await fileSystem.open(dirname(path), "r");
  try {
    await folder.sync();
  } catch (error) {
    if (!FOLDER_SYNC_UNSUPPORTED.has(errorCode(error))) throw error;
  } finally {
    await folder.close();
  }
}
