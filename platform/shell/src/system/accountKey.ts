import { randomBytes } from "node:crypto";
import * as realDisk from "node:fs/promises";
import { dirname, join } from "node:path";
import type { KeyRing } from "./keyRing.js";

const FILE_NAME = "secret-store";
const IN_KEY_RING = "key-ring";
const KEY_BYTES = 32;

type Disk = typeof realDisk;

export interface AccountKeyOptions {
  /** The user's configuration folder. It must lie outside the application-data folder, whose copies it locks. */
  folder: string;
  keyRing: KeyRing;
  /** Whether the key may lie in a file when there is no key ring. */
  mayUseFile: boolean;
  log(text: string): void;
  disk?: Disk;
}

/**
 * The user's own 32-byte key, made at the first call; null while it can't be read. It lies in the key ring,
 * else in a file that only the user can read, which the log tells at every start. The file says which of the
 * two it is and is written once: a key ring that is locked later makes the key unreadable and never leads to a
 * second key, with which everything sealed before would be lost.
 */
export async function loadAccountKey({
  folder,
  keyRing,
  mayUseFile,
  log,
  disk = realDisk,
}: AccountKeyOptions): Promise<Buffer | null> {
  const file = join(folder, FILE_NAME);
  let kept = await readKept(disk, file);
  if (kept === null) {
    const firstCreated = await disk.mkdir(folder, { recursive: true, mode: 0o700 });
    const key = (await keyRing.lookup()) ?? randomBytes(KEY_BYTES).toString("base64url");
    await keyRing.store(key);
    const inKeyRing = (await keyRing.lookup()) === key;
    if (!inKeyRing && !mayUseFile) return null;
    await writeOnce(disk, file, inKeyRing ? IN_KEY_RING : key);
    await syncFolders(disk, folder, firstCreated ? dirname(firstCreated) : folder);
    kept = await readKept(disk, file);
  }
  if (kept !== IN_KEY_RING) log(`No desktop key ring: the key of Vantorel's protected files is in ${file}.`);
  const text = kept === IN_KEY_RING ? await keyRing.lookup() : kept;
  const key = Buffer.from(text ?? "", "base64url");
  if (key.length === KEY_BYTES) return key;
  log("The key of Vantorel's protected files can't be read: unlock the desktop's key ring and start again.");
  return null;
}

async function readKept(disk: Disk, file: string): Promise<string | null> {
  try {
    return await disk.readFile(file, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

/** Writes the file whole and on the disk, unless another process was first. */
async function writeOnce(disk: Disk, file: string, text: string): Promise<void> {
  const draft = `${file}.${randomBytes(6).toString("hex")}`;
  try {
    await disk.writeFile(draft, text, { flag: "wx", mode: 0o600, flush: true });
    await disk.link(draft, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  } finally {
    await disk.rm(draft, { force: true });
  }
}

// Some network and user-space file systems can't sync a folder at all; they order their changes themselves.
const FOLDER_SYNC_UNSUPPORTED = new Set(["EINVAL", "ENOTSUP", "ENOSYS"]);

/**
 * Makes the names in this folder and in those above it, up to `top`, survive a power cut: what is sealed from now
 * on would be lost with the key.
 */
async function syncFolders(disk: Disk, folder: string, top: string): Promise<void> {
  if (process.platform === "win32") return; // has no such operation
  const handle = await disk.open(folder, "r");
  try {
    await handle.sync();
  } catch (error) {
    if (!FOLDER_SYNC_UNSUPPORTED.has((error as NodeJS.ErrnoException).code ?? "")) throw error;
  } finally {
    await handle.close();
  }
  if (folder.length > top.length) await syncFolders(disk, dirname(folder), top);
}
