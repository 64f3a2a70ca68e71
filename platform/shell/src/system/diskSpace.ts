import { accessSync, constants } from "node:fs";
import { mkdir, rm, statfs, writeFile } from "node:fs/promises";
import { constants as system } from "node:os";
import { dirname, join } from "node:path";
import { getSystemErrorMap } from "node:util";
import { errorCode, isMissing, temporaryPath } from "@vantorel/files";

/**
 * What the browser writes before its first window, and a note as much again. With less the windows may still open, but
 * nothing that is typed in them is kept.
 */
const NEEDED_BYTES = 16 * 2 ** 20;
/** Written, because a limit for the user's own files shows only then. */
const PROBE_BYTES = 2 ** 20;

/** Fails with a sentence for the user when the folder can't be made or takes no more files. */
export async function requireDiskSpace(folder: string): Promise<void> {
  const probe = temporaryPath(join(folder, "room"));
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(probe, Buffer.alloc(PROBE_BYTES), { flag: "wx", mode: 0o600 });
    const { bavail, bsize } = await statfs(folder);
    if (bavail * bsize < NEEDED_BYTES - PROBE_BYTES)
      throw Object.assign(new Error("Too little room."), { errno: -system.errno.ENOSPC });
  } catch (error) {
    throw describeStorageFailure(folder, error as NodeJS.ErrnoException);
  } finally {
    await rm(probe, { force: true }).catch(() => {}); // there may not even be a folder
  }
}

/** The sentence about a folder in which something could not be stored, with the system's reason. */
export function describeStorageFailure(folder: string, error: NodeJS.ErrnoException): Error {
  const { errno = 0, message } = (isMissing(error) && refusalAbove(folder)) || error;
  const reason = getSystemErrorMap().get(errno)?.[1] ?? message;
  return new Error(`Vantorel can't store anything in ${folder}: ${reason}.`);
}

/** Why no folder can be made there; Node itself only says that there is none. */
function refusalAbove(folder: string): NodeJS.ErrnoException | null {
  try {
    accessSync(folder, constants.W_OK);
    return null;
  } catch (error) {
    const isTop = dirname(folder) === folder;
    return errorCode(error) === "ENOENT" && !isTop ? refusalAbove(dirname(folder)) : (error as Error);
  }
}
