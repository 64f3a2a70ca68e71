import { createHash, randomBytes } from "node:crypto";
import { join } from "node:path";
import { errorCode, type FileSystem, isMissing, realFileSystem, syncFolderOf } from "./fileSystem.js";

/** Only the account that runs the program may read what it stores. */
export const PRIVATE_FILE_MODE = 0o600;

export interface WriteOptions {
  fileSystem?: FileSystem;
  platform?: NodeJS.Platform;
  /** Where the bytes are written first; must lie beside the target. Default: `temporaryPath(path)`. */
  temporary?: string;
  /** Called when the new file is in its place, though a power cut may still bring the old one back. */
  replaced?: (() => void) | undefined;
}

/** The name under which `path` is written before it is moved into place. `part` tells writes apart. */
export function temporaryPath(
  path: string,
  part: string | number = randomBytes(12).toString("hex"),
  processId = process.pid,
): string {
  return `${path}.${processId}.${part}.tmp`;
}

/**
 * Replaces a file in one step: afterwards it holds exactly `content`, power cut included. When it fails before the
 * move, the old file stands and nothing else is left behind.
 */
export function replaceFile(
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const { fileSystem = realFileSystem, replaced } = options;
  return writeAside(path, content, options, async (temporary) => {
    await fileSystem.rename(temporary, path);
    replaced?.();
  });
}

/** Like `replaceFile`, but never touches a file that is already there; false when there was one. */
export async function createFileOnce(
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<boolean> {
  const { fileSystem = realFileSystem } = options;
  let created = true;
  await writeAside(path, content, options, async (temporary) => {
    created = await moveToFreeName(temporary, path, fileSystem);
  });
  return created;
}

const NO_HARD_LINKS = new Set<unknown>(["EPERM", "ENOTSUP", "ENOSYS", "EMLINK"]);

async function moveToFreeName(temporary: string, path: string, fileSystem: FileSystem): Promise<boolean> {
  try {
    await fileSystem.link(temporary, path); // the only move that refuses to overwrite
  } catch (error) {
    if (errorCode(error) === "EEXIST") return false;
    if (!NO_HARD_LINKS.has(errorCode(error))) throw error;
    const taken = await fileSystem.open(path, "r").catch((reason) => {
      if (isMissing(reason)) return null;
      throw reason;
    });
    if (taken) {
      await taken.close();
      return false;
    }
    await fileSystem.rename(temporary, path);
  }
  return true;
}

async function writeAside(
  path: string,
  content: string | Uint8Array,
  { fileSystem = realFileSystem, platform, temporary = temporaryPath(path) }: WriteOptions,
  move: (temporary: string) => Promise<void>,
): Promise<void> {
  const file = await fileSystem.open(temporary, "wx", PRIVATE_FILE_MODE);
  try {
    try {
      await file.writeFile(content);
      await file.chmod(PRIVATE_FILE_MODE).catch(() => {}); // not every file system has modes
      await file.sync();
    } finally {
      await file.close();
    }
    await move(temporary);
  } finally {
    await fileSystem.rm(temporary, { force: true }).catch(() => {}); // gone already after a rename
  }
  await syncFolderOf(path, fileSystem, platform);
}

const TEMPORARY_NAME = /\.\d+\.[\w.-]+\.tmp$/;

/** Whether a file has the name of a write that was killed. */
export const isInterruptedWrite = (name: string): boolean => TEMPORARY_NAME.test(name);

/** Earlier versions noted what had changed since `path` got this text in a log of that text alone. */
export const formerLogPath = (path: string, text: string | Uint8Array): string =>
  `${path}.${createHash("sha256").update(text).digest("hex").slice(0, 32)}.changes`;

/** Whether a file has the name of such a log, or of a part of one. */
export const isFormerLog = (name: string): boolean => /\.[0-9a-f]{32}\.changes(\.tmp)?$/.test(name);

/**
 * Removes what killed writes left in a folder, or whatever else `isLeftover` names. Call it once at start, before the
 * first write. A file that can't be removed stays until the next start.
 */
export async function removeLeftovers(
  folder: string,
  isLeftover: (name: string) => boolean = isInterruptedWrite,
  fileSystem: FileSystem = realFileSystem,
): Promise<void> {
  const names = await fileSystem.readdir(folder).catch(() => []);
  const left = names.filter(isLeftover);
  await Promise.all(left.map((name) => fileSystem.rm(join(folder, name), { force: true }).catch(() => {})));
}
