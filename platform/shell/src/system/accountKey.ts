import { randomBytes } from "node:crypto";
import { dirname, join } from "node:path";
import {
  createFileOnce,
  type FileSystem,
  readIfPresent,
  realFileSystem,
  syncFolderOf,
} from "@vantorel/files";
import type { KeyRing } from "./keyRing.js";

const FILE_NAME = "secret-store";
const IN_KEY_RING = "key-ring";
const KEY_BYTES = 32;

export interface AccountKeyOptions {
  /** The user's configuration folder. It must lie outside the application-data folder, whose copies it locks. */
  folder: string;
  keyRing: KeyRing;
  /** Whether the key may lie in a file when there is no key ring. */
  mayUseFile: boolean;
  log(text: string): void;
  fileSystem?: FileSystem;
}

/**
 * The user's own 32-byte key, made at the first call; fails with a reason for people while it can't be read. It
 * lies in the key ring, else in a file that only the user can read, which the log tells at every start. The file
 * says which of the two it is and is written once: a key ring that is locked later makes the key unreadable and
 * never leads to a second key, with which everything sealed before would be lost.
 */
export async function loadAccountKey({
  folder,
  keyRing,
  mayUseFile,
  log,
  fileSystem = realFileSystem,
}: AccountKeyOptions): Promise<Buffer> {
  const file = join(folder, FILE_NAME);
  const readKept = async () => (await readIfPresent(file, fileSystem))?.toString() ?? null;
  let kept = await readKept();
  if (kept === null) {
    const firstCreated = await fileSystem.mkdir(folder, { recursive: true, mode: 0o700 });
    const key = (await keyRing.lookup()) ?? randomBytes(KEY_BYTES).toString("base64url");
    await keyRing.store(key);
    const inKeyRing = (await keyRing.lookup()) === key;
    if (!inKeyRing && !mayUseFile) throw new Error("the system's key store doesn't take it.");
    // Another process may be first: then its key counts.
    await createFileOnce(file, inKeyRing ? IN_KEY_RING : key, { fileSystem });
    // What is sealed from now on would be lost with the key, so the folders made for it have to last as well.
    const top = firstCreated ? dirname(firstCreated) : folder;
    for (let made = folder; made.length > top.length; made = dirname(made))
      await syncFolderOf(made, fileSystem);
    kept = await readKept();
  }
  if (kept !== IN_KEY_RING) log(`No desktop key ring: the key of Vantorel's protected files is in ${file}.`);
  const text = kept === IN_KEY_RING ? await keyRing.lookup() : kept;
  const key = Buffer.from(text ?? "", "base64url");
  if (key.length === KEY_BYTES) return key;
  throw new Error(
    kept === IN_KEY_RING
      ? `unlock the desktop's key ring and start again, or delete ${file} if the ring has lost the key.`
      : `put back ${file}, which is damaged, or delete it.`,
  );
}
