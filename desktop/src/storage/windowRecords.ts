import { readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "@vantorel/files";
import { isRecord, isWholeNumber } from "@vantorel/protocol";
import type { StoredRecords } from "@vantorel/renderer/bridge/desktopBridge";
import { STORED_RECORDS_FILE_NAME } from "./dataFiles.js";

/** A burst of letters is written once. Until then it is lost only if this process dies together with the browser. */
const WRITE_DELAY_MS = 100;
/** Writing takes at most a tenth of the time, however much the windows have stored: others wait for this process. */
const PAUSE_PER_WRITE = 10;

/**
 * What the windows have stored. The browser has it as well, but writes it to the disk up to a minute late; so this is what
 * is left when the browser dies.
 */
export class WindowRecords {
  readonly #path: string;
  #storedAt = 0;
  #values: Map<string, string> | undefined;
  #hasChanged = false;
  #timer: NodeJS.Timeout | undefined;
  #writing: Promise<void> | null = null;

  constructor(userData: string) {
    this.#path = join(userData, STORED_RECORDS_FILE_NAME);
  }

  /** Read from the file when it is first needed: a reset at start may still remove it. */
  #load(): Map<string, string> {
    if (this.#values) return this.#values;
    this.#values = new Map();
    try {
      const saved: unknown = JSON.parse(readFileSync(this.#path, "utf8"));
      if (isStoredRecords(saved)) this.#take(saved);
    } catch {
      // Then the browser's own storage counts.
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

  read(): StoredRecords {
    const values = Object.fromEntries(this.#load());
    return { storedAt: this.#storedAt, values };
  }

  /** Takes a window's changes; anything else is refused whole. */
  keep(changes: unknown): void {
    if (!isStoredRecords(changes)) throw new Error("Invalid stored records.");
    this.#take(changes);
    this.#hasChanged = true;
    if (!this.#writing) this.#schedule(WRITE_DELAY_MS);
  }

  #schedule(delay: number): void {
    this.#timer ??= setTimeout(() => void this.#write(), delay);
  }

  #write(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#hasChanged = false;
    const start = performance.now();
    // A full disk: the next change tries again.
    this.#writing = replaceFile(this.#path, JSON.stringify(this.read()))
      .catch(() => {})
      .then(() => {
        this.#writing = null;
        const pause = Math.max(WRITE_DELAY_MS, PAUSE_PER_WRITE * (performance.now() - start));
        if (this.#hasChanged) this.#schedule(pause);
      });
    return this.#writing;
  }

  get isWriting(): boolean {
    return this.#writing !== null || this.#timer !== undefined;
  }

  /** Resolves when everything is on the disk, or can't be. */
  async flush(): Promise<void> {
    await this.#writing;
    if (this.#timer) await this.#write();
  }
}

const isStoredRecords = (value: unknown): value is StoredRecords =>
  isRecord(value) &&
  isWholeNumber(value.storedAt) &&
  isRecord(value.values) &&
  Object.values(value.values).every((text) => text === null || typeof text === "string");
