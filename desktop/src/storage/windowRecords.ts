import { appendFileSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PRIVATE_FILE_MODE, replaceFile, temporaryPath } from "@vantorel/files";
import { isRecord, isWholeNumber } from "@vantorel/protocol";
import type { StoredRecords } from "@vantorel/renderer/bridge/desktopBridge";
import { STORED_CHANGES_FILE_NAME, STORED_RECORDS_FILE_NAME } from "./dataFiles.js";

/** A burst of letters is written once. Until then each of them stands in the log. */
const WRITE_DELAY_MS = 100;
/** Writing takes at most a tenth of the time, however much the windows have stored: others wait for this process. */
const PAUSE_PER_WRITE = 10;

/**
 * The file and each line of the log say up to which change they go. So a log that was left behind, perhaps without its last
 * lines, doesn't take the file back to an earlier state.
 */
interface CountedRecords extends StoredRecords {
  count?: number;
}

/**
 * What the windows have stored. The browser has it as well, but writes it to the disk up to a minute late; so this is what
 * is left when the browser dies. Each change is also added to a log at once, for the case that this process dies with it.
 */
export class WindowRecords {
  readonly #path: string;
  readonly #logPath: string;
  /** The lines of the log that the file may lack: those since it was last begun. */
  #noted: string[] = [];
  /** A line that follows a missing one could build upon it. */
  #isLogWhole = true;
  #storedAt = 0;
  #count = 0;
  #values: Map<string, string> | undefined;
  #hasChanged = false;
  #timer: NodeJS.Timeout | undefined;
  #writing: Promise<void> | null = null;

  constructor(userData: string) {
    this.#path = join(userData, STORED_RECORDS_FILE_NAME);
    this.#logPath = join(userData, STORED_CHANGES_FILE_NAME);
  }

  /** Read from the file when it is first needed: a reset at start may still remove it. */
  #load(): Map<string, string> {
    if (this.#values) return this.#values;
    this.#values = new Map();
    const saved = readRecords(() => readFileSync(this.#path, "utf8"));
    if (saved) this.#take(saved);
    let isKnown = saved !== null;
    this.#count = saved?.count ?? 0;
    for (const line of readLines(this.#logPath)) {
      const changes = readRecords(() => line);
      if (!changes?.count || changes.count <= this.#count) continue;
      this.#count = changes.count;
      isKnown ||= changes.isWhole === true;
      if (isKnown) this.#take(changes);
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
    this.#note(JSON.stringify({ ...changes, count: ++this.#count }));
    this.#hasChanged = true;
    if (!this.#writing) this.#schedule(WRITE_DELAY_MS);
  }

  /** The line begins with its break: so a last one that was cut off doesn't spoil it. */
  #note(line: string): void {
    this.#noted.push(line);
    if (!this.#isLogWhole) return;
    try {
      appendFileSync(this.#logPath, `\n${line}`, { mode: PRIVATE_FILE_MODE });
    } catch {
      this.#isLogWhole = false;
    }
  }

  /** Leaves what has come since the file was written. */
  #shortenLog(): void {
    try {
      if (this.#noted.length === 0) rmSync(this.#logPath, { force: true });
      else {
        const path = temporaryPath(this.#logPath);
        writeFileSync(path, this.#noted.join("\n"), { mode: PRIVATE_FILE_MODE });
        renameSync(path, this.#logPath);
      }
      this.#isLogWhole = true;
    } catch {
      // The next write tries again.
    }
  }

  #schedule(delay: number): void {
    this.#timer ??= setTimeout(() => void this.#write(), delay);
  }

  #write(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#hasChanged = false;
    const start = performance.now();
    const records = JSON.stringify({ ...this.read(), count: this.#count });
    this.#noted = [];
    this.#writing = replaceFile(this.#path, records)
      .then(() => this.#shortenLog())
      .catch(() => {
        // A full disk: the next change tries again.
      })
      .then(() => {
        this.#writing = null;
        const pause = Math.max(WRITE_DELAY_MS, PAUSE_PER_WRITE * (performance.now() - start));
        if (this.#hasChanged) this.#schedule(pause);
      });
    return this.#writing;
  }

  /** Resolves when everything is on the disk, or can't be. */
  async flush(): Promise<void> {
    await this.#writing;
    if (this.#timer) await this.#write();
  }
}

function readRecords(read: () => string): CountedRecords | null {
  try {
    const records: unknown = JSON.parse(read());
    return isStoredRecords(records) ? records : null;
  } catch {
    return null; // Without a file, the browser's own storage counts.
  }
}

function readLines(path: string): string[] {
  try {
    return readFileSync(path, "utf8").split("\n").filter(Boolean);
  } catch {
    return [];
  }
}

const isStoredRecords = (value: unknown): value is StoredRecords =>
  isRecord(value) &&
  isWholeNumber(value.storedAt) &&
  isRecord(value.values) &&
  Object.values(value.values).every((text) => text === null || typeof text === "string");
