import { setImmediate } from "node:timers/promises";
import { type FileSystem, LineLog } from "@vantorel/files";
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

/** Rooms as the disk tells them, under the name of the last change that they hold. */
interface ToldRooms {
  readonly rooms: Rooms;
  readonly name: string | undefined;
}

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has ended, but
 * the windows and phones of this computer are told of each change at once. So every change is noted here first, in one line
 * with what the room's group has of it. The line outlives the process at once, and a power cut as soon as it is synced: other
 * computers wait for that.
 *
 * Each line has a name and tells which one it goes on from, and the state file tells the last one that it holds. So wherever a
 * kill or a power cut ends a write, no line is taken in twice, or without the one before it.
 *
 * While the next state file is written, either may be there after a kill, and that one may hold what this log couldn't take. So the
 * first change meanwhile is noted in two lines of one name: one goes on from the earlier file with its log, one from the next. The
 * same holds after a write that failed when its file was in place: a power cut may still bring the earlier one back.
 */
export class ChangeLog {
  readonly #log: LineLog;
  /** What the state file and this log tell together: one for each file that may be there. */
  #told: readonly ToldRooms[];
  /** How many lines there are, and up to which of them a power cut can't take any more. */
  #noted = 0;
  #safe = 0;
  /** The disk didn't take the last one. The next one tells it as well. */
  #isBehind = false;
  /** Who waits until that many are safe, in the order of the lines. */
  #waiting: { readonly noted: number; readonly tell: () => void }[] = [];
  #syncing: Promise<void> | undefined;

  constructor(
    readonly stateFile: string,
    { rooms, lastChange }: StoredRooms,
    readonly files?: FileSystem,
  ) {
    this.#log = new LineLog(changeLogOf(stateFile), files);
    this.#told = [{ rooms: copyRooms(rooms), name: lastChange }];
  }

  /** Whether the state file should follow, though the changes go on. */
  get isLong(): boolean {
    return this.#log.length > MAX_LENGTH;
  }

  /** Notes what differs in the rooms since the last call. Returns what has kept the disk from taking it. */
  note(rooms: Rooms): unknown {
    try {
      const stored = copyRooms(rooms, findStored);
      const name = createChangeName();
      const lines = this.#told.map((told) => ({
        after: told.name ?? null,
        name,
        rooms: describeChanges(stored, told.rooms),
      }));
      const isNew = lines.length > 1 || lines.some((line) => line.rooms.length > 0);
      if (isNew) {
        this.#log.append(...lines);
        this.#told = [{ rooms: stored, name }];
      }
      if (isNew || this.#isBehind) this.#noted++;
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

  /** Whether a power cut can't take what was noted, once the sync that is under way has ended. */
  async settle(): Promise<boolean> {
    await this.#syncing;
    return !this.#isBehind && this.#noted <= this.#safe;
  }

  #tellSafe(noted: number): void {
    this.#safe = Math.max(this.#safe, noted);
    while (this.#waiting[0] && this.#waiting[0].noted <= this.#safe) this.#waiting.shift()!.tell();
  }

  /** One sync after the other, each for all that was noted during the last one. After a failure, the state file makes it safe. */
  async #sync(): Promise<void> {
    try {
      while (this.#noted > this.#safe) {
        // Others get the change first: to begin a sync keeps this thread busy.
        await setImmediate();
        const noted = this.#noted;
        await this.#log.sync();
        this.#tellSafe(noted);
      }
    } catch {}
    this.#syncing = undefined;
  }

  /** Writes the state file, which makes all safe that was noted before. A failure leaves the earlier one, with this log beside it. */
  async store(rooms: Rooms): Promise<void> {
    this.note(rooms);
    const stored = new Map(Array.from(rooms, ([code, room]) => [code, findStorable(room)]));
    const coming = { rooms: copyRooms(stored), name: createChangeName() };
    this.#told = [...this.#told, coming];
    const [noted, { length }] = [this.#noted, this.#log];
    let isThere = false;
    try {
      await writeStateFile(this.stateFile, encodeRelayState(stored, coming.name), this.files, () => {
        isThere = true;
      });
    } catch (error) {
      if (!isThere) this.#told = this.#told.filter((told) => told !== coming);
      throw error;
    }
    // Else a change has been noted for both.
    if (this.#told.includes(coming)) this.#told = [coming];
    this.#tellSafe(noted);
    if (noted === this.#noted || this.isLong) await this.#log.dropUntil(length);
    this.note(rooms);
  }

  /** Closes the log when all of it is safe; a later note opens it again. */
  async close(): Promise<void> {
    await this.#syncing;
    await this.#log.close();
  }
}
