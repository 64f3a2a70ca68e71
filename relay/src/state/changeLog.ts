import {
  closeSync,
  fstatSync,
  ftruncateSync,
  openSync,
  readSync,
  renameSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import {
  type FileSystem,
  PRIVATE_FILE_MODE,
  realFileSystem,
  syncFolderOf,
  temporaryPath,
} from "@vantorel/files";
import type { RelayRoom, Rooms } from "../model/room.js";
import { describeChanges } from "./roomChanges.js";
import {
  changeLogOf,
  createChangeName,
  encodeRelayState,
  type StoredRooms,
  writeStateFile,
} from "./stateFile.js";
import { findStorable, findStored } from "./storedRoom.js";

/** An endless burst is summed up in the state file before it fills the disk. */
const MAX_LENGTH = 64 * 1024 * 1024;

/** Rooms change in place; what is stored of them doesn't. */
const copyRooms = (rooms: Rooms, read = (room: RelayRoom) => room): Rooms =>
  new Map(Array.from(rooms, ([code, room]) => [code, { ...read(room) }]));

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has ended, but
 * the windows and phones of this computer are told of each change at once. So every change is noted here first, in one line
 * with what the room's group has of it. The line outlives the process at once, and a power cut as soon as it is synced: other
 * computers wait for that.
 *
 * Each line has a name and tells which one it goes on from, and the state file tells the last one that it holds. So wherever a
 * kill or a power cut ends a write, no line is taken in twice, or without the one before it.
 */
export class ChangeLog {
  readonly #path: string;
  /** The rooms as the state file and this log tell them together, and the last line of that. */
  #known: Rooms;
  #last: string | undefined;
  /** How many lines there are, and up to which of them a power cut can't take any more. */
  #noted = 0;
  #safe = 0;
  /** The disk didn't take the last one. The next one tells it as well. */
  #isBehind = false;
  /** Who waits until that many are safe, in the order of the lines. */
  #waiting: { readonly noted: number; readonly tell: () => void }[] = [];
  #syncing: Promise<void> | undefined;
  /** The system may have dropped what it couldn't write, and take the next sync for a good one. */
  #hasFailed = false;

  /** Kept open: to open and close it takes longer than a note, and as long as a sync. */
  #notes: number | undefined;
  /** In bytes, up to the end of the last line. */
  #length = 0;
  /** The same file once more, as syncs don't keep this thread waiting. Opened by the first one. */
  #syncs: Promise<FileHandle> | undefined;
  /** A power cut may still take its name, and all of it with that. */
  #hasNewName = true;

  constructor(
    readonly stateFile: string,
    { rooms, lastChange }: StoredRooms,
    readonly files: FileSystem = realFileSystem,
  ) {
    this.#path = changeLogOf(stateFile);
    this.#known = copyRooms(rooms);
    this.#last = lastChange;
  }

  /** Whether the state file should follow, though the changes go on. */
  get isLong(): boolean {
    return this.#length > MAX_LENGTH;
  }

  /** Notes what differs in the rooms since the last call. Returns what has kept the disk from taking it. */
  note(rooms: Rooms): unknown {
    try {
      const stored = copyRooms(rooms, findStored);
      const changes = describeChanges(stored, this.#known);
      if (changes.length > 0) {
        const name = createChangeName();
        // The line break comes first: so a line that was cut off doesn't spoil this one.
        this.#append(`\n${JSON.stringify({ after: this.#last ?? null, name, rooms: changes })}`);
        this.#known = stored;
        this.#last = name;
      }
      if (changes.length > 0 || this.#isBehind) this.#noted++;
      this.#isBehind = false;
    } catch (error) {
      this.#isBehind = true;
      return error;
    }
    if (this.#noted > this.#safe && !this.#hasFailed) this.#syncing ??= this.#sync();
    return undefined;
  }

  #append(line: string): void {
    const file = this.#open();
    const text = Buffer.from(line);
    const { size } = fstatSync(file);
    try {
      // A disk that is nearly full takes a part and says nothing. With the rest it tells the reason.
      for (let written = 0; written < text.length; ) written += writeSync(file, text, written);
    } catch (error) {
      // That part would take the place of the next line.
      ftruncateSync(file, size);
      throw error;
    }
    this.#length = size + text.length;
  }

  #open = (): number => (this.#notes ??= openSync(this.#path, "a+", PRIVATE_FILE_MODE));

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
      const noted = this.#noted;
      try {
        this.#syncs ??= this.files.open(this.#path, "a", PRIVATE_FILE_MODE);
        await (await this.#syncs).sync();
        if (this.#hasNewName) await syncFolderOf(this.#path, this.files);
        this.#hasNewName = false;
        this.#tellSafe(noted);
      } catch {
        this.#hasFailed = true;
        break;
      }
    }
    this.#syncing = undefined;
  }

  /** Writes the state file, which makes all safe that was noted before. A failure leaves the earlier one, with this log beside it. */
  async store(rooms: Rooms): Promise<void> {
    const isNoted = this.note(rooms) === undefined;
    const stored = new Map(Array.from(rooms, ([code, room]) => [code, findStorable(room)]));
    const isKnown =
      isNoted && [...stored].every(([code, room]) => room.document === this.#known.get(code)?.document);
    // What the log couldn't take, no line of it may build upon.
    const last = isKnown ? this.#last : createChangeName();
    const [noted, length, known] = [this.#noted, this.#length, copyRooms(stored)];
    await writeStateFile(this.stateFile, encodeRelayState(stored, last), this.files);
    if (!isKnown) [this.#known, this.#last] = [known, last];
    if (!isKnown || noted === this.#noted) this.#clear();
    else if (this.isLong) this.#dropUntil(length);
    this.#tellSafe(noted);
    this.note(rooms);
  }

  #clear(): void {
    try {
      ftruncateSync(this.#open(), 0);
      this.#length = 0;
      this.#hasFailed = false;
      this.#closeFiles();
    } catch {
      // What is in it means nothing any more.
    }
  }

  /** Begins the file anew with what came after that. */
  #dropUntil(length: number): void {
    const left = Buffer.alloc(this.#length - length);
    readSync(this.#open(), left, 0, left.length, length);
    const temporary = temporaryPath(this.#path);
    writeFileSync(temporary, left, { mode: PRIVATE_FILE_MODE, flush: true });
    renameSync(temporary, this.#path);
    this.#closeFiles();
    this.#length = left.length;
    this.#hasNewName = true;
  }

  /** Closes the log when all of it is safe; a later note opens it again. */
  async close(): Promise<void> {
    await this.#syncing;
    this.#closeFiles();
  }

  #closeFiles(): void {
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
}
