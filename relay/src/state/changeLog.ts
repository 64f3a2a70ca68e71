import { closeSync, existsSync, openSync, renameSync, rmSync, writeFileSync, writevSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename } from "node:path";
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
import type { RelayRoom } from "../rooms/room.js";
import { encodeTexts, findToldTexts, hasNewTexts, type ToldTexts } from "./notedSubmissions.js";
import { encodeRoom, type RoomTexts, writeMembers } from "./storedRoom.js";

/** Notes of an endless burst are summed up before they fill the disk. */
const MAX_NOTED_BYTES = 64 * 1024 * 1024;

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has
 * ended, but clients are told of each change at once, and none of it may be gone when the process is killed. So
 * every change is noted here first. Nothing waits for the disk: the notes outlive the process at once, and a power cut a
 * moment later.
 */
export class ChangeLog {
  /** Two while the state file is being written: only the outcome shows which of them counts. */
  #files: string[] = [];
  /** The rooms as the state file and the log tell them together; empty when a new log has to tell everything. */
  #known: ReadonlyMap<string, KnownRoom> = new Map();
  #appendedBytes = 0;
  /** Kept open: opening and closing a file takes longer than a note. */
  readonly #open = new Map<string, number>();
  #hasNews = false;
  /** A log came into the folder: a power cut may still take its name, and all of it with that. */
  #hasNewName = false;
  #settling: Promise<void> | undefined;

  /** `stateText` is what the state file holds now. */
  constructor(
    readonly stateFile: string,
    stateText: string,
    readonly files: FileSystem = realFileSystem,
  ) {
    this.attach(stateText);
  }

  /** Notes what differs in the rooms since the last call. Never throws: the next write stores everything again. */
  note(rooms: ReadonlyMap<string, RelayRoom>): void {
    if (this.#appendedBytes > MAX_NOTED_BYTES) this.#known = new Map();
    try {
      const known = new Map<string, KnownRoom>();
      const lines: Buffer[] = [];
      for (const room of rooms.values()) {
        const members = encodeRoom(room);
        lines.push(...describeChange(room, members, this.#known.get(room.code)));
        known.set(room.code, { members, told: findToldTexts(room) });
      }
      if (lines.length > 0) {
        this.#write(lines);
        this.#hasNews = true;
        this.#settling ??= this.#settle();
      }
      this.#known = known;
    } catch {
      // What may be half written now can't be built upon.
      this.#known = new Map();
    }
  }

  #write(lines: readonly Buffer[]): void {
    // Only then: what is in the log may outlive a power cut already, and what takes its place doesn't yet.
    const isFull = this.#appendedBytes > MAX_NOTED_BYTES;
    for (const file of this.#files)
      if (isFull) this.#replace(file, lines);
      else append(this.#openLog(file), lines);
    this.#appendedBytes = isFull ? 0 : this.#appendedBytes + lengthOf(lines);
  }

  /** One sync after the other, each for all that was noted during the last one. */
  async #settle(): Promise<void> {
    while (this.#hasNews) {
      // Others get the change first: to begin a sync keeps this thread busy.
      await setImmediate();
      this.#hasNews = false;
      const files = this.#files;
      const syncs: Promise<unknown>[] = files.map((file) => syncLog(file, this.files));
      if (this.#hasNewName) syncs.push(syncFolderOf(this.stateFile, this.files));
      this.#hasNewName = false;
      // On a disk that fails, the state file is tried again.
      await Promise.allSettled(syncs);
      // One that was removed just before it was opened is there again, and empty.
      this.#remove(files.filter((file) => !this.#files.includes(file)));
    }
    this.#settling = undefined;
  }

  #openLog(file: string): number {
    const known = this.#open.get(file);
    if (known !== undefined) return known;
    this.#hasNewName ||= !existsSync(file);
    const open = openSync(file, "a", PRIVATE_FILE_MODE);
    this.#open.set(file, open);
    return open;
  }

  #replace(file: string, lines: readonly Buffer[]): void {
    this.#close(file);
    this.#hasNewName = true;
    replaceLog(file, lines);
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
    const open = this.#open.get(file);
    this.#open.delete(file);
    if (open !== undefined) closeSync(open);
  }

  /** Closes the log; a later note opens it again. */
  async close(): Promise<void> {
    for (const file of [...this.#open.keys()]) this.#close(file);
    await this.#settling;
  }

  /**
   * The state file is about to get this text, with all that was noted. Call the returned function when it has it;
   * where that isn't sure, find out and call `attach`.
   */
  follow(stateText: Buffer, rooms: ReadonlyMap<string, RelayRoom>): () => void {
    const next = changeLogPath(this.stateFile, stateText);
    const earlier = this.#files.filter((file) => file !== next);
    this.#close(next);
    this.#files = [...earlier, next];
    beginLog(this.stateFile, stateText, rooms);
    return () => {
      this.#files = [next];
      this.#appendedBytes = 0;
      this.#remove(earlier);
    };
  }

  /** Whether a file beside the state file is a log, or a part of one, that means nothing any more. */
  isOutdated(name: string): boolean {
    return isChangeLog(name) && !this.#files.some((file) => basename(file) === name);
  }

  /** Begins anew beside this text, which the state file was found to hold. */
  attach(stateText: string): void {
    const current = changeLogPath(this.stateFile, stateText);
    this.#remove(this.#files.filter((file) => file !== current));
    this.#files = [current];
    this.#known = new Map();
  }
}

const lengthOf = (pieces: readonly Buffer[]): number =>
  pieces.reduce((length, piece) => length + piece.length, 0);

/** Throws when the disk takes only a part. */
function append(file: number, pieces: readonly Buffer[]): void {
  if (writevSync(file, pieces) < lengthOf(pieces)) throw new Error("The change was noted only in part.");
}

const LINE_BREAK = Buffer.from("\n");

interface KnownRoom {
  members: RoomTexts;
  told: ToldTexts;
}

/** A line with what is not as known of the room; nothing when all is. */
function describeChange(room: RelayRoom, members: RoomTexts, known: KnownRoom | undefined): Buffer[] {
  const changed = Object.entries(members).filter(
    ([name, text]) => name !== "code" && text !== known?.members[name],
  );
  return changed.length === 0 && !hasNewTexts(room, known?.told) ? [] : writeLine(room, changed, known?.told);
}

function writeLine(
  room: RelayRoom,
  members: readonly [string, string | Buffer][],
  told?: ToldTexts,
): Buffer[] {
  // The line break comes first, so that a line torn by a full disk spoils no other.
  return [
    LINE_BREAK,
    ...writeMembers([
      ["code", JSON.stringify(room.code)],
      ...members,
      ["notedTexts", encodeTexts(room, told)],
    ]),
  ];
}

function replaceLog(file: string, lines: readonly Buffer[]): void {
  const temporary = `${file}.tmp`;
  try {
    writeFileSync(temporary, Buffer.concat(lines), { mode: PRIVATE_FILE_MODE });
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/**
 * Begins the log of a text that the state file is about to get: with what clients submitted last and how the texts have
 * changed, for which that file has no place. Never throws: it's the rooms that have to be stored.
 */
export function beginLog(stateFile: string, stateText: Buffer, rooms: ReadonlyMap<string, RelayRoom>): void {
  const file = changeLogPath(stateFile, stateText);
  const hasTexts = (room: RelayRoom) => {
    const { submissions, history, base, changes } = findToldTexts(room);
    // Without a line, the history begins with the document.
    const isNewHistory = history.since === room.document.version;
    return !isNewHistory || submissions.size + changes.length > 0 || base !== undefined;
  };
  const lines = [...rooms.values()].flatMap((room) => (hasTexts(room) ? writeLine(room, []) : []));
  try {
    rmSync(file, { force: true });
    if (lines.length > 0) replaceLog(file, lines);
  } catch {}
}

/**
 * Resolves when the beginning of that log outlives a power cut; the state file may get the text then. Fails without a log
 * that has to tell what a room and its group had in common: the group's notes would take the place of the room's own.
 */
export async function settleLog(
  stateFile: string,
  stateText: Buffer,
  rooms: ReadonlyMap<string, RelayRoom>,
  files: FileSystem,
): Promise<void> {
  const path = changeLogPath(stateFile, stateText);
  const isThere = await syncLog(path, files);
  if (!isThere && [...rooms.values()].some((room) => findToldTexts(room).base !== undefined))
    throw new Error("The rooms can't be stored without their log.");
}

/** Resolves when all that the log tells by now outlives a power cut; to false when there is none. */
async function syncLog(path: string, files: FileSystem): Promise<boolean> {
  if (!existsSync(path)) return false;
  const file = await files.open(path, "a", PRIVATE_FILE_MODE);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
  return true;
}

/** The changes noted since the state file got this text, oldest first; each holds some members of a room. */
export async function readChanges(stateFile: string, stateText: string): Promise<Record<string, unknown>[]> {
  const text = await readFile(changeLogPath(stateFile, stateText), "utf8").catch(() => "");
  const changes = [];
  for (const line of text.split("\n")) {
    try {
      const change: unknown = JSON.parse(line);
      if (isRecord(change)) changes.push(change);
    } catch {
      // Torn when the process ended, or empty.
    }
  }
  return changes;
}
