import {
  closeSync,
  existsSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
  writevSync,
} from "node:fs";
import { type FileHandle, readFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { setImmediate } from "node:timers/promises";
import {
  changeLogPath,
  type FileSystem,
  isChangeLog,
  PRIVATE_FILE_MODE,
  realFileSystem,
  syncFolderOf,
} from "@vantorel/files";
import { isRecord } from "@vantorel/protocol";
import { createTextHistory } from "../merging/textHistory.js";
import type { RelayRoom } from "../model/room.js";
import { describeChange } from "./roomChanges.js";
import { findStored, isStorable } from "./storedRoom.js";

/** Notes of an endless burst are summed up before they fill the disk. */
const MAX_NOTED_BYTES = 64 * 1024 * 1024;

type Rooms = ReadonlyMap<string, RelayRoom>;

/** What is known of a log whose next line has to tell everything. */
const NOTHING: Rooms = new Map();

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has ended, but
 * the windows and phones of this computer are told of each change at once. So every change is noted here first, in one line
 * with what the room's group has of it. The line outlives the process at once, and a power cut as soon as it is synced: other
 * computers wait for that.
 */
export class ChangeLog {
  /**
   * Each log with the rooms as its state file and it tell them together. Two while the state file is being written: only the
   * outcome shows which of them counts.
   */
  #logs: ReadonlyMap<string, Rooms> = new Map();
  #appendedBytes = 0;
  readonly #open = new Map<string, OpenLog>();
  /** How many notes there are, and up to which of them a power cut can't take any more. */
  #noted = 0;
  #safe = 0;
  /** Who waits until that many are safe, in the order of the notes. */
  #waiting: { readonly noted: number; readonly tell: () => void }[] = [];
  /** A log came into the folder: a power cut may still take its name, and all of it with that. */
  #hasNewName = false;
  #syncing: Promise<void> | undefined;

  /** `stateText` is what the state file holds now. */
  constructor(
    readonly stateFile: string,
    stateText: string | Uint8Array,
    readonly files: FileSystem = realFileSystem,
  ) {
    this.attach(stateText);
  }

  /**
   * Notes what differs in the rooms since the last call. Returns what has kept the disk from taking it: then the next note
   * tells it as well.
   */
  note(rooms: Rooms): unknown {
    if (this.#appendedBytes > MAX_NOTED_BYTES) this.#setKnown(NOTHING);
    const [first = NOTHING, ...others] = this.#logs.values();
    // A line has to be right in each log: where they differ, it tells everything.
    const earlier = others.every((other) => other === first) ? first : NOTHING;
    try {
      const known = new Map<string, RelayRoom>();
      const lines: Buffer[] = [];
      for (const room of rooms.values()) {
        const before = earlier.get(room.code);
        const present = findStored(room);
        lines.push(...describeChange(present, before));
        known.set(room.code, { ...present });
      }
      if (lines.length > 0) {
        this.#write(lines);
        this.#noted++;
        this.#syncing ??= this.#sync();
      }
      this.#setKnown(known);
      return undefined;
    } catch (error) {
      return error;
    }
  }

  #setKnown(rooms: Rooms): void {
    this.#logs = new Map(Array.from(this.#logs.keys(), (file) => [file, rooms]));
  }

  /** All logs get the lines, or none. */
  #write(lines: readonly Buffer[]): void {
    const isFull = this.#appendedBytes > MAX_NOTED_BYTES;
    try {
      for (const file of this.#logs.keys())
        if (isFull) this.#replace(file, lines);
        else append(this.#openLog(file).notes, lines);
    } catch (error) {
      this.#takeBack();
      throw error;
    }
    for (const log of this.#open.values()) log.length += lengthOf(lines);
    this.#appendedBytes = isFull ? 0 : this.#appendedBytes + lengthOf(lines);
  }

  /** Of a note that doesn't fit, a full disk takes a part, and has no space for the next one then. */
  #takeBack(): void {
    try {
      for (const { notes, length } of this.#open.values()) ftruncateSync(notes, length);
    } catch {
      // What is half written can't be built upon.
      this.#setKnown(NOTHING);
    }
  }

  /** Resolves when a power cut can't take what is noted by now: on a disk that fails, when it works again. */
  whenSafe(): Promise<void> {
    const noted = this.#noted;
    if (noted <= this.#safe) return Promise.resolve();
    return new Promise((tell) => this.#waiting.push({ noted, tell }));
  }

  #tellSafe(noted: number): void {
    this.#safe = Math.max(this.#safe, noted);
    while (this.#waiting[0] && this.#waiting[0].noted <= this.#safe) this.#waiting.shift()!.tell();
  }

  /** One sync after the other, each for all that was noted during the last one. */
  async #sync(): Promise<void> {
    while (this.#noted > this.#safe) {
      // Others get the change first: to begin a sync keeps this thread busy.
      await setImmediate();
      const [files, noted] = [[...this.#logs.keys()], this.#noted];
      const syncs: Promise<unknown>[] = files.map((file) => this.#syncLog(file));
      if (this.#hasNewName) syncs.push(syncFolderOf(this.stateFile, this.files));
      this.#hasNewName = false;
      const outcomes = await Promise.allSettled(syncs);
      // One that was removed just before it was opened is there again, and empty.
      this.#remove(files.filter((file) => !this.#logs.has(file)));
      if (outcomes.some(({ status }) => status === "rejected")) {
        // The system may have dropped what it couldn't write, and take the next sync for a good one. So the next note, which
        // comes with the state file at the latest, tells everything again.
        this.#setKnown(NOTHING);
        this.#hasNewName = true;
        this.#closeAll();
        break;
      }
      this.#tellSafe(noted);
    }
    this.#syncing = undefined;
  }

  async #syncLog(file: string): Promise<void> {
    if (!existsSync(file)) return;
    const log = this.#openLog(file);
    log.syncs ??= this.files.open(file, "a", PRIVATE_FILE_MODE);
    await (await log.syncs).sync();
  }

  #openLog(file: string): OpenLog {
    const known = this.#open.get(file);
    if (known) return known;
    this.#hasNewName ||= !existsSync(file);
    const notes = openSync(file, "a", PRIVATE_FILE_MODE);
    const log = { notes, length: fstatSync(notes).size };
    this.#open.set(file, log);
    return log;
  }

  #replace(file: string, lines: readonly Buffer[]): void {
    this.#close(file);
    this.#hasNewName = true;
    // What it takes the place of may be safe already.
    replaceLog(file, lines, true);
  }

  /** One that can't be removed now means nothing any more, and goes at the next start. */
  #remove(files: readonly string[]): void {
    for (const file of files)
      try {
        this.#close(file);
        rmSync(file, { force: true });
      } catch {}
  }

  #close(file: string): void {
    const log = this.#open.get(file);
    this.#open.delete(file);
    if (!log) return;
    // It waits for a sync that is under way.
    log.syncs?.then((syncs) => syncs.close()).catch(() => {});
    try {
      closeSync(log.notes);
    } catch {
      // A network disk tells here once more what a sync has told or will tell.
    }
  }

  #closeAll(): void {
    for (const file of [...this.#open.keys()]) this.#close(file);
  }

  /** Closes the log when all of it is safe; a later note opens it again. */
  async close(): Promise<void> {
    await this.#syncing;
    this.#closeAll();
  }

  /**
   * The state file is about to get this text of the rooms. Call the returned function when it has it; where that isn't
   * sure, find out and call `attach`.
   */
  begin(stateText: Buffer, rooms: Rooms): () => void {
    // The text may have what the earlier log can't take, and lacks a damaged document.
    const isSame =
      this.note(rooms) === undefined && [...rooms.values()].every(({ document }) => isStorable(document));
    const [known = NOTHING] = isSame ? this.#logs.values() : [];
    const next = changeLogPath(this.stateFile, stateText);
    this.#close(next);
    // Where the text is stored once more, another log takes the name.
    this.#hasNewName ||= this.#logs.has(next);
    beginLog(this.stateFile, stateText, rooms);
    this.#logs = new Map(this.#logs).set(next, known);
    const noted = this.#noted;
    return () => {
      this.#keepOnly(next);
      this.#appendedBytes = 0;
      this.#tellSafe(noted);
    };
  }

  /** Whether a file beside the state file is a log, or a part of one, that means nothing any more. */
  isOutdated(name: string): boolean {
    return isChangeLog(name) && ![...this.#logs.keys()].some((file) => basename(file) === name);
  }

  /**
   * Goes on beside this text, which the state file was found to hold. Only where somebody else has written it, the next note tells
   * everything: a disk that has no place for the state file has none for that either.
   */
  attach(stateText: string | Uint8Array): void {
    this.#keepOnly(changeLogPath(this.stateFile, stateText));
  }

  #keepOnly(current: string): void {
    const known = this.#logs.get(current) ?? NOTHING;
    this.#remove([...this.#logs.keys()].filter((file) => file !== current));
    this.#logs = new Map([[current, known]]);
  }
}

/** A log is kept open: to open and close it takes longer than a note, and as long as a sync. */
interface OpenLog {
  readonly notes: number;
  /** In bytes, up to the end of the last whole note. */
  length: number;
  /** The same file once more, as syncs don't keep this thread waiting. Opened by the first one. */
  syncs?: Promise<FileHandle>;
}

const lengthOf = (pieces: readonly Buffer[]): number =>
  pieces.reduce((length, piece) => length + piece.length, 0);

function append(file: number, pieces: readonly Buffer[]): void {
  const written = writevSync(file, pieces);
  // A disk that is nearly full takes a part and says nothing. With the rest it tells the reason.
  if (written < lengthOf(pieces)) writeFileSync(file, Buffer.concat(pieces).subarray(written));
}

function replaceLog(file: string, lines: readonly Buffer[], flush = false): void {
  const temporary = `${file}.tmp`;
  try {
    writeFileSync(temporary, Buffer.concat(lines), { mode: PRIVATE_FILE_MODE, flush });
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** The room without all for which the state file has no place. */
const withoutMemory = (room: RelayRoom): RelayRoom => ({
  ...room,
  submissions: new Map(),
  textHistory: createTextHistory(room.document),
  groupBase: undefined,
  groupChanges: [],
});

/**
 * Begins the log of a text that the state file is about to get: with what clients submitted last and how the texts have
 * changed, for which that file has no place.
 */
export function beginLog(stateFile: string, stateText: Buffer, rooms: Rooms): void {
  const file = changeLogPath(stateFile, stateText);
  mkdirSync(dirname(file), { recursive: true });
  const lines = [...rooms.values()].flatMap((room) => {
    const stored = findStored(room);
    return describeChange(stored, withoutMemory(stored));
  });
  // Where the text is stored once more, its log may be all that has what other computers know.
  if (lines.length > 0) replaceLog(file, lines, existsSync(file));
  else rmSync(file, { force: true });
}

/** Resolves when all that the log tells by now outlives a power cut. There may be none. */
export async function syncLog(path: string, files: FileSystem): Promise<void> {
  if (!existsSync(path)) return;
  const file = await files.open(path, "a", PRIVATE_FILE_MODE);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/**
 * The changes noted since the state file got this text, oldest first; each holds some members of a room. Null for a line that was
 * torn, or of which a power cut has taken a part: that leaves a hole, whatever came after it.
 */
export async function readChanges(
  stateFile: string,
  stateText: string,
): Promise<(Record<string, unknown> | null)[]> {
  const text = await readFile(changeLogPath(stateFile, stateText), "utf8").catch(() => "");
  const lines = text.split("\n").filter((line) => line !== "");
  return lines.map((line) => {
    try {
      const change: unknown = JSON.parse(line);
      return isRecord(change) ? change : null;
    } catch {
      return null;
    }
  });
}
