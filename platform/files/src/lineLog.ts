import {
  closeSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { type FileSystem, realFileSystem, syncFolderOf } from "./fileSystem.js";
import { PRIVATE_FILE_MODE, temporaryPath } from "./writeFile.js";

/**
 * What has changed since another file was written, in lines. A line outlives the process at once, and a power cut as soon as it is
 * synced; that file follows now and then. A kill may leave lines that it has by then: they have to tell that by themselves.
 */
export class LineLog {
  /** Kept open: to open and close it takes longer than a line, and as long as a sync. */
  #lines: number | undefined;
  /** The same file once more, as syncs don't keep this thread waiting. */
  #syncs: Promise<FileHandle> | undefined;
  /** A power cut may still take its name, and all of it with that. */
  #hasNewName = true;
  #syncFailure: unknown;

  constructor(
    readonly path: string,
    readonly files: FileSystem = realFileSystem,
  ) {}

  /** In bytes. */
  get length(): number {
    return statSync(this.path, { throwIfNoEntry: false })?.size ?? 0;
  }

  /** Throws when the disk doesn't take all of it. */
  append(line: string): void {
    const file = this.#open();
    // The break comes first: so a line that was cut off doesn't spoil this one.
    const text = Buffer.from(`\n${line}`);
    let written = 0;
    try {
      // A disk that is nearly full takes a part and says nothing. With the rest it tells the reason.
      while (written < text.length) written += writeSync(file, text, written);
    } catch (error) {
      // That part would take the place of the next line. Windows shortens no file that was opened to append.
      truncateSync(this.path, this.length - written);
      throw error;
    }
  }

  #open = (): number => (this.#lines ??= openSync(this.path, "a+", PRIVATE_FILE_MODE));

  /** Resolves when a power cut can't take what is in it by now. After a failure, only the other file makes that safe. */
  async sync(): Promise<void> {
    // The system may have dropped what it couldn't write, and take the next sync for a good one.
    if (this.#syncFailure) throw this.#syncFailure;
    try {
      this.#syncs ??= this.files.open(this.path, "a", PRIVATE_FILE_MODE);
      await (await this.#syncs).sync();
      const hadNewName = this.#hasNewName;
      this.#hasNewName = false;
      if (hadNewName) await syncFolderOf(this.path, this.files);
    } catch (error) {
      this.#syncFailure = error;
      throw error;
    }
  }

  /** Forgets all up to that length: the other file has it. */
  async dropUntil(length: number): Promise<void> {
    // Windows puts no other file in the place of one that is open.
    await this.close();
    const left = Buffer.alloc(this.length - length);
    if (left.length === 0) writeFileSync(this.path, left, { mode: PRIVATE_FILE_MODE });
    else {
      readSync(this.#open(), left, 0, left.length, length);
      void this.close();
      const temporary = temporaryPath(this.path);
      try {
        writeFileSync(temporary, left, { mode: PRIVATE_FILE_MODE, flush: true });
        renameSync(temporary, this.path);
      } finally {
        rmSync(temporary, { force: true }); // gone already after a rename
      }
      this.#hasNewName = true;
    }
    this.#syncFailure = undefined;
  }

  /** Resolves when a sync that is under way has ended as well. A later line opens it again. */
  async close(): Promise<void> {
    const syncs = this.#syncs;
    this.#syncs = undefined;
    try {
      if (this.#lines !== undefined) closeSync(this.#lines);
    } catch {
      // A network disk tells here once more what a sync has told or will tell.
    }
    this.#lines = undefined;
    await syncs?.then((file) => file.close()).catch(() => {});
  }
}
