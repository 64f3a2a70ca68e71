import { appendFileSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  type FileSystem,
  PRIVATE_FILE_MODE,
  realFileSystem,
  replaceFile,
  syncFolderOf,
  temporaryPath,
} from "@vantorel/files";
import { isRecord, isWholeNumber } from "@vantorel/protocol";
import type { StoredRecords } from "@vantorel/renderer/bridge/desktopBridge";
import { STORED_CHANGES_FILE_NAME, STORED_RECORDS_FILE_NAME } from "./dataFiles.js";

/** A start reads them within a tenth of a second, and thousands of letters share the work of writing a large board anew. */
const MAX_LOG_LENGTH = 4 * 1024 * 1024;

/**
 * The changes are numbered, and the file says which was its last. A line of the log counts if it's the next one: so nothing
 * builds upon a line that is missing, and a log that was left behind doesn't take the file back to an earlier state.
 */
interface CountedRecords extends StoredRecords {
  count?: number;
}

/**
 * What the windows have stored. The browser has it as well, but writes it to the disk up to a minute late; so this is what
 * is left when the browser dies. Each change is added to a log, where it outlives this process at once, and a power cut as soon
 * as it is synced. The file itself is only written when the log has become long, and at the end.
 */
export class WindowRecords {
  readonly #path: string;
  readonly #logPath: string;
  #storedAt = 0;
  #count = 0;
  #values: Map<string, string> | undefined;
  /** Infinite where no line can follow: there is no log yet, or it lacks a change. */
  #logLength = Number.POSITIVE_INFINITY;
  /** What the file doesn't have that is being written. */
  #newLines: string[] | undefined;
  #hasChanged = false;
  #storing: Promise<void> | undefined;

  constructor(
    userData: string,
    readonly files: FileSystem = realFileSystem,
  ) {
    this.#path = join(userData, STORED_RECORDS_FILE_NAME);
    this.#logPath = join(userData, STORED_CHANGES_FILE_NAME);
  }

  /** Read from the file when it is first needed: a reset at start may still remove it. */
  #load(): Map<string, string> {
    if (this.#values) return this.#values;
    this.#values = new Map();
    const saved = parseRecords(readText(this.#path));
    if (!saved) return this.#values; // the browser's own storage counts
    this.#take(saved);
    this.#count = saved.count ?? 0;
    const log = readText(this.#logPath);
    for (const line of log?.split("\n") ?? []) {
      const changes = parseRecords(line);
      if (changes?.count !== this.#count + 1) continue;
      this.#take(changes);
      this.#count++;
    }
    if (log !== null) this.#logLength = log.length;
    return this.#values;
  }

  #take({ storedAt, values, isWhole }: StoredRecords): void {
    const known = this.#load();
    if (isWhole) known.clear();
    for (const [key, text] of Object.entries(values))
      if (text === null) known.delete(key);
      else known.set(key, text);
    this.#storedAt = Math.max(this.#storedAt, storedAt);
  }

  get storedAt(): number {
    this.#load();
    return this.#storedAt;
  }

  read(): StoredRecords {
    const values = Object.fromEntries(this.#load());
    return { storedAt: this.#storedAt, values };
  }

  /** Takes a window's changes; anything else is refused whole. */
  keep(changes: unknown): void {
    if (!isStoredRecords(changes)) throw new Error("Invalid stored records.");
    this.#take(changes);
    // The break comes first: so a last line that was cut off doesn't spoil this one.
    this.#note(`\n${JSON.stringify({ ...changes, count: ++this.#count })}`);
    this.#hasChanged = true;
    this.#storing ??= this.#store(MAX_LOG_LENGTH);
  }

  #note(line: string): void {
    this.#newLines?.push(line);
    if (this.#logLength === Number.POSITIVE_INFINITY) return;
    try {
      appendFileSync(this.#logPath, line, { mode: PRIVATE_FILE_MODE });
      this.#logLength += line.length;
    } catch {
      this.#logLength = Number.POSITIVE_INFINITY;
    }
  }

  /** Resolves when the disk has everything. Where it can't, as a full one, the next change tries again. */
  async #store(maxLogLength: number): Promise<void> {
    while (this.#hasChanged) {
      this.#hasChanged = false;
      if (this.#logLength > maxLogLength) await this.#writeAnew().catch(() => {});
      else
        await this.#syncLog().catch(() => {
          this.#logLength = Number.POSITIVE_INFINITY;
        });
    }
    this.#storing = undefined;
  }

  async #syncLog(): Promise<void> {
    const log = await this.files.open(this.#logPath, "a", PRIVATE_FILE_MODE);
    try {
      await log.sync();
    } finally {
      await log.close();
    }
  }

  async #writeAnew(): Promise<void> {
    const newLines: string[] = [];
    this.#newLines = newLines;
    try {
      const records = JSON.stringify({ ...this.read(), count: this.#count });
      await replaceFile(this.#path, records, { fileSystem: this.files });
      const log = newLines.join("");
      const temporary = temporaryPath(this.#logPath);
      writeFileSync(temporary, log, { mode: PRIVATE_FILE_MODE });
      renameSync(temporary, this.#logPath);
      this.#logLength = log.length;
      await syncFolderOf(this.#logPath, this.files);
    } finally {
      this.#newLines = undefined;
    }
  }

  /** Resolves when everything is in the file, or can't be. What was removed is nowhere any more then. */
  async flush(): Promise<void> {
    await this.#storing;
    if (this.#count === 0 || this.#logLength === 0) return;
    this.#hasChanged = true;
    this.#storing = this.#store(0);
    await this.#storing;
  }
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return null;
  }
}

function parseRecords(text: string | null): CountedRecords | null {
  try {
    const records: unknown = JSON.parse(text ?? "");
    return isStoredRecords(records) ? records : null;
  } catch {
    return null;
  }
}

const isStoredRecords = (value: unknown): value is StoredRecords =>
  isRecord(value) &&
  isWholeNumber(value.storedAt) &&
  isRecord(value.values) &&
  Object.values(value.values).every((text) => text === null || typeof text === "string");
