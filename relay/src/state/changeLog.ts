import { createHash } from "node:crypto";
import { appendFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { isRecord } from "@vantorel/protocol";
import type { RelayRoom } from "../rooms/room.js";
import { PRIVATE_FILE_MODE } from "./atomicFile.js";
import { encodeRoom, joinTexts, type RoomTexts } from "./storedRoom.js";

const ENDING = ".changes";
/** Notes of an endless burst are summed up before they fill the disk. */
const MAX_NOTED_BYTES = 64 * 1024 * 1024;

/** A log belongs to exactly one content of the state file: beside any other it means nothing. */
const findLogFile = (stateFile: string, stateText: string | Buffer): string =>
  `${stateFile}.${createHash("sha256").update(stateText).digest("hex").slice(0, 32)}${ENDING}`;

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has
 * ended, but clients are told of each change at once, and none of it may be gone when the process is killed. So
 * every change is noted here first. Nothing waits for the disk: the notes outlive the process, not a power cut.
 */
export class ChangeLog {
  /** Two while the state file is being written: only the outcome shows which of them counts. */
  #files: string[] = [];
  /** The rooms as the state file and the log tell them together; empty when a new log has to tell everything. */
  #known: ReadonlyMap<string, RoomTexts> = new Map();
  #appendedBytes = 0;

  /** `stateText` is what the state file holds now. */
  constructor(
    readonly stateFile: string,
    stateText: string,
  ) {
    this.attach(stateText);
  }

  /** Notes what differs in the rooms since the last call. Never throws: the next write stores everything again. */
  note(rooms: ReadonlyMap<string, RelayRoom>): void {
    if (this.#appendedBytes > MAX_NOTED_BYTES) this.#known = new Map();
    try {
      const texts = new Map(Array.from(rooms.values(), (room) => [room.code, encodeRoom(room)]));
      const lines = Buffer.concat(
        Array.from(texts, ([code, room]) => describeChange(room, this.#known.get(code))),
      );
      if (lines.length > 0) this.#write(lines);
      this.#known = texts;
    } catch {
      // What may be half written now can't be built upon.
      this.#known = new Map();
    }
  }

  #write(lines: Buffer): void {
    const isComplete = this.#known.size === 0;
    for (const file of this.#files)
      if (isComplete) replaceLog(file, lines);
      else appendFileSync(file, lines, { mode: PRIVATE_FILE_MODE });
    this.#appendedBytes = isComplete ? 0 : this.#appendedBytes + lines.length;
  }

  /**
   * The state file is about to get this text, with all that was noted. Call the returned function when it has it;
   * where that isn't sure, find out and call `attach`.
   */
  follow(stateText: Buffer): () => void {
    const next = findLogFile(this.stateFile, stateText);
    const earlier = this.#files.filter((file) => file !== next);
    removeLogs([next]);
    this.#files = [...earlier, next];
    return () => {
      this.#files = [next];
      this.#appendedBytes = 0;
      removeLogs(earlier);
    };
  }

  /** Whether a file beside the state file is a log, or a part of one, that means nothing any more. */
  isOutdated(name: string): boolean {
    return (
      (name.endsWith(ENDING) || name.endsWith(`${ENDING}.tmp`)) &&
      !this.#files.some((file) => basename(file) === name)
    );
  }

  /** Begins anew beside this text, which the state file was found to hold. */
  attach(stateText: string): void {
    const current = findLogFile(this.stateFile, stateText);
    removeLogs(this.#files.filter((file) => file !== current));
    this.#files = [current];
    this.#known = new Map();
  }
}

/** A line with the members of the room that are not as known; nothing when all are. */
function describeChange(room: RoomTexts, known: RoomTexts | undefined): Buffer {
  const changed = Object.entries(room).filter(([name, text]) => text !== known?.[name]);
  if (changed.length === 0) return Buffer.alloc(0);
  // The line break comes first, so that a line torn by a full disk spoils no other.
  const members = [["code", room.code!] as const, ...changed.filter(([name]) => name !== "code")];
  return Buffer.concat([Buffer.from("\n"), joinTexts(members)]);
}

function replaceLog(file: string, lines: Buffer): void {
  writeFileSync(`${file}.tmp`, lines, { mode: PRIVATE_FILE_MODE });
  renameSync(`${file}.tmp`, file);
}

/** One that can't be removed now means nothing any more, and goes at the next start. */
function removeLogs(files: readonly string[]): void {
  for (const file of files)
    try {
      rmSync(file, { force: true });
    } catch {}
}

/** The changes noted since the state file got this text, oldest first; each holds some members of a room. */
export async function readChanges(stateFile: string, stateText: string): Promise<Record<string, unknown>[]> {
  const text = await readFile(findLogFile(stateFile, stateText), "utf8").catch(() => "");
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
