import { randomBytes } from "node:crypto";
import * as nodeFiles from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/** Only the account that runs the relay may read what it stores. */
export const PRIVATE_FILE_MODE = 0o600;

/** What safe writing needs of the file system. Tests let single operations fail. */
export type StateFiles = Pick<typeof nodeFiles, "mkdir" | "open" | "rename" | "chmod" | "rm">;

const isWindows = process.platform === "win32";

/** Made by `replaceFile`, for the file itself or for one named after it. */
const TEMPORARY_NAME = /\.\d+\.[0-9a-f]{12}(\.rollback)?\.tmp$/;

/**
 * Puts the content in place of the file's own, which is at any moment either the old or the new one. When this
 * resolves, the new one outlives a power cut; when it fails, nothing is left beside the file.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  ending: ".tmp" | ".rollback.tmp" = ".tmp",
  files: StateFiles = nodeFiles,
): Promise<void> {
  const temporary = `${path}.${process.pid}.${randomBytes(6).toString("hex")}${ending}`;
  await files.mkdir(dirname(path), { recursive: true });
  try {
    const file = await files.open(temporary, "wx", PRIVATE_FILE_MODE);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await files.rename(temporary, path);
    if (!isWindows) await files.chmod(path, PRIVATE_FILE_MODE);
    await syncParentDirectory(path, files);
  } catch (error) {
    await files.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** Some network and user-space file systems can't sync a folder at all; they order their renames themselves. */
const FOLDER_SYNC_UNSUPPORTED: readonly unknown[] = ["EINVAL", "ENOTSUP", "ENOSYS"];

/** Makes the names in the file's folder outlive a power cut. Windows does that by itself. */
export async function syncParentDirectory(path: string, files: StateFiles = nodeFiles): Promise<void> {
  if (isWindows) return;
  const folder = await files.open(dirname(path), "r");
  try {
    await folder.sync();
  } catch (error) {
    if (!FOLDER_SYNC_UNSUPPORTED.includes((error as NodeJS.ErrnoException).code)) throw error;
  } finally {
    await folder.close();
  }
}

/** Deletes what writers that were killed left beside the file: temporary files, and others that `isOld` names. */
export async function removeLeftovers(path: string, isOld: (name: string) => boolean): Promise<void> {
  const folder = dirname(path);
  const names = await nodeFiles.readdir(folder).catch(() => []);
  const leftovers = names.filter(
    (name) => name.startsWith(`${basename(path)}.`) && (TEMPORARY_NAME.test(name) || isOld(name)),
  );
  await Promise.all(leftovers.map((name) => nodeFiles.rm(join(folder, name), { force: true })));
}
