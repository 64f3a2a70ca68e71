import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { getSystemErrorMap } from "node:util";
import { temporaryPath } from "@vantorel/files";

/** The browser writes more than that before its first window; without room it dies with a message of its own. */
const NEEDED_BYTES = 2 ** 20;

/** Fails with a sentence for the user when the folder can't be made or takes no more files. */
export async function requireRoom(folder: string): Promise<void> {
  const probe = temporaryPath(join(folder, "room"));
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(probe, Buffer.alloc(NEEDED_BYTES), { flag: "wx", mode: 0o600 });
  } catch (error) {
    throw describeNoRoom(folder, error as NodeJS.ErrnoException);
  } finally {
    await rm(probe, { force: true }).catch(() => {}); // there may not even be a folder
  }
}

export function describeNoRoom(folder: string, { errno = 0, message }: NodeJS.ErrnoException): Error {
  const reason = getSystemErrorMap().get(errno)?.[1] ?? message;
  return new Error(`Vantorel can't store anything in ${folder}: ${reason}.`);
}
