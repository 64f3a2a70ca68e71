import {
  closeSync,
  fstatSync,
  ftruncateSync,
  constants as modes,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { type FileSystem, realFileSystem, syncFolderOf } from "./fileSystem.js";
import { PRIVATE_FILE_MODE, temporaryPath } from "./writeFile.js";

/** What a disk still takes here when it is full: half of it at least, which is hundreds of lines. */
const RESERVE_BYTES = 512 * 1024;

const createBlanks = (length: number) => Buffer.alloc(length, " ");

/** The last member of each line, which earlier versions pass over. */
const SUM = ',"crc32":';

const addSum = (line: string): string => `${line.slice(0, -1)}${SUM}${crc32(line)}}`;

/** Those of a log's text that are whole. Where earlier lines were, a power cut may leave one that is made of parts of two. */
export const readLines = (text: string): string[] =>
  text.split("\n").flatMap((rest) => {
    const written = rest.trimEnd();
    const end = written.lastIndexOf(SUM);
    if (end < 0) return written || []; // as earlier versions wrote it
    const line = `${written.slice(0, end)}}`;
    return addSum(line) === written ? line : [];
  });

/**
 * What has changed since another file was written, in lines. A line outlives the process at once, and a power cut as soon as it is
 * synced; that file follows now and then. A kill may leave lines that it has by then: they have to tell that by themselves.
 *
 * Blanks after the last line keep the place of the next ones.
 */
export class LineLog {
  /** Kept open: to open and close it takes longer than a line, and as long as a sync. */
  #lines: number | undefined;
  /** With the blanks, and without. */
  #size = 0;
  #length: number | undefined;
  /** The same file once more, as syncs don't keep this thread waiting. */
  #syncs: Promise<FileHandle> | undefined;
  /** A power cut may still take its name, and all of it with that. */
  #hasNewName = true;
  #syncFailure: unknown;

  constructor(
    readonly path: string,
    readonly files: FileSystem = realFileSystem,
    readonly reserveBytes = RESERVE_BYTES,
  ) {}

  /** All that is in it, for `readLines`; nothing where the disk can't read it. */
  read(): string {
    try {
      const content = readFileSync(this.path, "latin1").trimEnd();
      this.#length = content.length;
      return Buffer.from(content, "latin1").toString();
    } catch {
      this.#length = statSync(this.path, { throwIfNoEntry: false })?.size ?? 0;
      return "";
    }
  }

  /** In bytes, up to the end of the last line. */
  get length(): number {
    if (this.#length === undefined) this.read();
    return this.#length!;
  }

  /** Adds a line for each record, which has at least one member. Throws when the disk doesn't take all of it. */
  append(...records: readonly object[]): void {
    const file = this.#open();
    const { length } = this;
    // Breaks on both sides: so neither a line before them that was cut off nor what is left behind them spoils these.
    const lines = records.map((record) => addSum(JSON.stringify(record)));
    const text = Buffer.from(["", ...lines, ""].join("\n"));
    // A disk that is nearly full takes a part and says nothing. With the rest it tells the reason.
    for (let written = 0; written < text.length; )
      written += writeSync(file, text, written, text.length - written, length + written);
    this.#length = length + text.length - 1; // the next line begins with the last break
    this.#size = Math.max(this.#size, length + text.length);
    if (this.#size - this.#length > this.reserveBytes / 2) return;
    try {
      this.#size += writeSync(file, createBlanks(this.reserveBytes), 0, this.reserveBytes, this.#size);
    } catch {} // The disk is full, and what is left of the reserve is for the next lines.
  }

  #open(): number {
    if (this.#lines === undefined) {
      this.#lines = openSync(this.path, modes.O_RDWR | modes.O_CREAT, PRIVATE_FILE_MODE);
      this.#size = fstatSync(this.#lines).size;
    }
    return this.#lines;
  }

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
    const file = this.#open();
    const left = Buffer.alloc(this.length - length);
    if (left.length === 0) {
      this.#size = Math.min(this.#size, this.reserveBytes);
      ftruncateSync(file, this.#size);
      writeSync(file, createBlanks(Math.min(length, this.#size)), 0, undefined, 0);
    } else {
      readSync(file, left, 0, left.length, length);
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
    this.#length = left.length;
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
