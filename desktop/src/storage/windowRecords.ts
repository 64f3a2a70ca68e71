import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type FileSystem, LineLog, readLines, realFileSystem, replaceFile } from "@vantorel/files";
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
  readonly #log: LineLog;
  #storedAt = 0;
  #count = 0;
  #values: Map<string, string> | undefined;
  /** What the disk didn't take: the next line tells it as well. */
  #untold: StoredRecords | undefined;
  /** With a longer log, the file is written anew. */
  #maxLogLength = MAX_LOG_LENGTH;
  #hasChanged = false;
  #storing: Promise<void> | undefined;

  constructor(
    userData: string,
    readonly files: FileSystem = realFileSystem,
  ) {
    this.#path = join(userData, STORED_RECORDS_FILE_NAME);
    // All of that has its place also on a full disk: a letter in a long note takes some thousand bytes.
    this.#log = new LineLog(join(userData, STORED_CHANGES_FILE_NAME), files, MAX_LOG_LENGTH);
  }

  /** Read from the file when it is first needed: a reset at start may still remove it. */
  #load(): Map<string, string> {
    if (this.#values) return this.#values;
    this.#values = new Map();
    // Without any, the browser's own storage counts.
    const saved = parseRecords(readText(this.#path));
    if (saved) this.#take(saved);
    this.#count = saved?.count ?? 0;
    for (const line of readLines(this.#log.read())) {
      const changes = parseRecords(line);
      if (changes?.count !== this.#count + 1) continue;
      this.#take(changes);
      this.#count++;
    }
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
    this.#note(changes);
    this.#hasChanged = true;
    this.#storing ??= this.#store();
  }

  /** Whether the disk has all that was kept until now. What the log doesn't take may have its place in the file. */
  async isStored(): Promise<boolean> {
    if (this.#untold) await this.#storing;
    return this.#untold === undefined;
  }

  #note(changes: StoredRecords): void {
    const { values, isWhole = false } = (!changes.isWhole && this.#untold) || changes;
    const told = { ...changes, values: { ...values, ...changes.values }, isWhole };
    try {
      this.#log.append({ ...told, count: this.#count + 1 });
      this.#count++;
      this.#untold = undefined;
    } catch {
      this.#untold = told;
    }
  }

  /** Resolves when a power cut can't take what is kept by now, or the disk can't do that: then the next change tries again. */
  async #store(): Promise<void> {
    while (this.#hasChanged) {
      this.#hasChanged = false;
      const isLong = this.#log.length >= this.#maxLogLength;
      if ((!isLong && (await succeeds(this.#log.sync()))) || (await succeeds(this.#writeAnew()))) continue;
      // A nearly full disk has no place for the whole file, and isn't asked again at each letter.
      this.#maxLogLength = 2 * this.#log.length;
      await succeeds(this.#log.sync());
    }
    this.#storing = undefined;
  }

  async #writeAnew(): Promise<void> {
    const { length } = this.#log;
    const untold = this.#untold;
    const records = JSON.stringify({ ...this.read(), count: this.#count });
    await replaceFile(this.#path, records, { fileSystem: this.files });
    if (this.#untold === untold) this.#untold = undefined;
    await this.#log.dropUntil(length);
    this.#maxLogLength = MAX_LOG_LENGTH;
  }

  /** Resolves when everything is in the file, or can't be. What was removed is nowhere any more then. */
  async flush(): Promise<void> {
    await this.#storing;
    if (this.#count === 0 && !this.#untold) return;
    this.#maxLogLength = 0;
    this.#hasChanged = true;
    this.#storing = this.#store();
    await this.#storing;
    await this.#log.close();
  }
}

const succeeds = (work: Promise<void>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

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
