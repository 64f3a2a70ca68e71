import { closeSync, existsSync, fstatSync, ftruncateSync, openSync, rmSync, writeSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { setImmediate } from "node:timers/promises";
import {
  changeLogPath,
  type FileSystem,
  isChangeLog,
  PRIVATE_FILE_MODE,
  realFileSystem,
  replaceFile,
  syncFolderOf,
} from "@vantorel/files";
import type { RelayRoom, Rooms } from "../model/room.js";
import { describeChange, describeEnd } from "./roomChanges.js";
import { findStored, withoutMemory } from "./storedRoom.js";

/** An endless burst is summed up in the state file before it fills the disk. */
const MAX_LENGTH = 64 * 1024 * 1024;

/** Rooms change in place; what is stored of them doesn't. */
const copyRooms = (rooms: Rooms, read = (room: RelayRoom) => room): Rooms =>
  new Map(Array.from(rooms, ([code, room]) => [code, { ...read(room) }]));

const describeRooms = (rooms: Rooms, known: Rooms): Buffer[] => [
  ...[...rooms.values()].flatMap((room) => describeChange(room, known.get(room.code))),
  ...[...known.keys()].flatMap((code) => (rooms.has(code) ? [] : [describeEnd(code)])),
];

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has ended, but
 * the windows and phones of this computer are told of each change at once. So every change is noted here first, in one line
 * with what the room's group has of it. The line outlives the process at once, and a power cut as soon as it is synced: other
 * computers wait for that.
 */
export class ChangeLog {
  /** One, and while the state file is being written a second: only the outcome shows which of them counts. */
  #logs: readonly LogFile[] = [];
  /** How many notes there are, and up to which of them a power cut can't take any more. */
  #noted = 0;
  /** The disk didn't take the last note. The next one tells it as well. */
  #isBehind = false;
  #safe = 0;
  /** Who waits until that many are safe, in the order of the notes. */
  #waiting: { readonly noted: number; readonly tell: () => void }[] = [];
  #syncing: Promise<void> | undefined;

  constructor(
    readonly stateFile: string,
    readonly files: FileSystem = realFileSystem,
  ) {}

  /** Whether the state file should follow, though the changes go on. */
  get isLong(): boolean {
    return this.#logs.some(({ length }) => length > MAX_LENGTH);
  }

  /**
   * Notes what differs in the rooms since the last call. Returns what has kept the disk from taking it.
   */
  note(rooms: Rooms): unknown {
    try {
      if (tell(this.#logs, rooms) || this.#isBehind) this.#noted++;
      this.#isBehind = false;
    } catch (error) {
      this.#isBehind = true;
      return error;
    }
    if (this.#noted > this.#safe) this.#syncing ??= this.#sync();
    return undefined;
  }

  /** Resolves when a power cut can't take what was to be noted by now: on a disk that fails, when it works again. */
  whenSafe(): Promise<void> {
    const noted = this.#noted + Number(this.#isBehind);
    if (noted <= this.#safe) return Promise.resolve();
    return new Promise((tell) => this.#waiting.push({ noted, tell }));
  }

  #tellSafe(noted: number): void {
    this.#safe = Math.max(this.#safe, noted);
    while (this.#waiting[0] && this.#waiting[0].noted <= this.#safe) this.#waiting.shift()!.tell();
  }

  /** One sync after the other, each for all that was noted during the last one. After a failure, the state file makes it safe. */
  async #sync(): Promise<void> {
    while (this.#noted > this.#safe) {
      // Others get the change first: to begin a sync keeps this thread busy.
      await setImmediate();
      const [logs, noted] = [this.#logs, this.#noted];
      const outcomes = await Promise.allSettled(logs.map((log) => log.sync(this.files)));
      // One that was removed just before it was opened is there again, and empty.
      for (const log of logs) if (!this.#logs.includes(log)) log.remove();
      if (outcomes.some(({ status }) => status === "rejected")) break;
      this.#tellSafe(noted);
    }
    this.#syncing = undefined;
  }

  /** Closes the log when all of it is safe; a later note opens it again. */
  async close(): Promise<void> {
    await this.#syncing;
    for (const log of this.#logs) log.close();
  }

  /**
   * Begins the log of a text that the state file is about to get: with what has no place in that file. `stored` are the rooms as
   * the text has them. Call the returned function when the file has it; where that isn't sure, find out and call `attach`.
   */
  async begin(stateText: Buffer, stored: Rooms, rooms: Rooms): Promise<() => void> {
    this.note(rooms);
    const noted = this.#noted;
    const path = changeLogPath(this.stateFile, stateText);
    let next = this.#logs.find((log) => log.path === path);
    if (!next) {
      const known = copyRooms(stored);
      const lines = describeRooms(known, copyRooms(known, withoutMemory));
      await this.files.mkdir(dirname(path), { recursive: true });
      if (lines.length > 0 || existsSync(path))
        await replaceFile(path, Buffer.concat(lines), { fileSystem: this.files });
      next = new LogFile(path, known);
      this.#logs = [...this.#logs, next];
      // What came meanwhile.
      tell([next], rooms);
    }
    await next.sync(this.files);
    const current = next;
    return () => {
      this.#keepOnly(current);
      this.#tellSafe(noted);
      // What the earlier log couldn't take.
      this.note(rooms);
    };
  }

  /** Whether a file beside the state file is a log, or a part of one, that means nothing any more. */
  isOutdated(name: string): boolean {
    return isChangeLog(name) && !this.#logs.some(({ path }) => basename(path) === name);
  }

  /** Goes on beside this text, which the state file was found to hold. `known` are the rooms as the disk tells them. */
  attach(stateText: string | Uint8Array, known: Rooms = new Map()): void {
    const path = changeLogPath(this.stateFile, stateText);
    this.#keepOnly(this.#logs.find((log) => log.path === path) ?? new LogFile(path, copyRooms(known)));
  }

  #keepOnly(current: LogFile): void {
    for (const log of this.#logs) if (log !== current) log.remove();
    this.#logs = [current];
  }
}

/** Each log gets what it lacks, or none gets anything. Returns whether there was something new. */
function tell(logs: readonly LogFile[], rooms: Rooms): boolean {
  const stored = copyRooms(rooms, findStored);
  const notes = logs.map(({ known }) => describeRooms(stored, known));
  try {
    for (const [index, log] of logs.entries()) log.append(notes[index]!);
  } catch (error) {
    for (const log of logs) log.takeBack();
    throw error;
  }
  for (const log of logs) log.keep(stored);
  return notes.some((lines) => lines.length > 0);
}

/** The changes after one text of the state file. */
class LogFile {
  /** Kept open: to open and close it takes longer than a note, and as long as a sync. */
  #notes: number | undefined;
  /** The same file once more, as syncs don't keep this thread waiting. Opened by the first one. */
  #syncs: Promise<FileHandle> | undefined;
  /** A power cut may still take its name, and all of it with that. */
  #hasNewName = false;
  /** In bytes, up to the end of the last whole note. */
  length = 0;
  /** What is half written and stays can't be built upon. */
  #isTorn = false;
  #syncFailure: unknown;

  constructor(
    readonly path: string,
    /** The rooms as the state file and this log tell them together. */
    public known: Rooms,
  ) {}

  append(lines: readonly Buffer[]): void {
    if (lines.length === 0) return;
    if (this.#isTorn) throw new Error("The change log is damaged.");
    const file = this.#open();
    const text = Buffer.concat(lines);
    // A disk that is nearly full takes a part and says nothing. With the rest it tells the reason.
    for (let written = 0; written < text.length; ) written += writeSync(file, text, written);
  }

  #open(): number {
    if (this.#notes === undefined) {
      this.#hasNewName = !existsSync(this.path);
      this.#notes = openSync(this.path, "a", PRIVATE_FILE_MODE);
      this.length = fstatSync(this.#notes).size;
    }
    return this.#notes;
  }

  keep(known: Rooms): void {
    this.known = known;
    if (this.#notes !== undefined) this.length = fstatSync(this.#notes).size;
  }

  /** Of a note that doesn't fit, a full disk takes a part, and has no space for the next one then. */
  takeBack(): void {
    try {
      if (this.#notes !== undefined) ftruncateSync(this.#notes, this.length);
    } catch {
      this.#isTorn = true;
    }
  }

  async sync(files: FileSystem): Promise<void> {
    // The system may have dropped what it couldn't write, and take the next sync for a good one.
    if (this.#syncFailure) throw this.#syncFailure;
    if (this.#notes === undefined) return;
    try {
      this.#syncs ??= files.open(this.path, "a", PRIVATE_FILE_MODE);
      await (await this.#syncs).sync();
      if (this.#hasNewName) await syncFolderOf(this.path, files);
      this.#hasNewName = false;
    } catch (error) {
      this.#syncFailure = error;
      throw error;
    }
  }

  close(): void {
    // It waits for a sync that is under way.
    this.#syncs?.then((syncs) => syncs.close()).catch(() => {});
    this.#syncs = undefined;
    try {
      if (this.#notes !== undefined) closeSync(this.#notes);
    } catch {
      // A network disk tells here once more what a sync has told or will tell.
    }
    this.#notes = undefined;
  }

  /** One that can't be removed now means nothing any more, and goes at the next start. */
  remove(): void {
    this.close();
    try {
      rmSync(this.path, { force: true });
    } catch {}
  }
}
