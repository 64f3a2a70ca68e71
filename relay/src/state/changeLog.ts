import { createHash } from "node:crypto";
import { appendFileSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { isRecord } from "@vantorel/protocol";
import type { RelayRoom } from "../rooms/room.js";
import { PRIVATE_FILE_MODE } from "./atomicFile.js";
import { encodeRoom, joinTexts, type RoomTexts } from "./storedRoom.js";

const ENDING = ".changes";

/** A log belongs to exactly one content of the state file: beside any other it means nothing. */
const findLogFile = (stateFile: string, stateText: string | Buffer): string =>
  `${stateFile}.${createHash("sha256").update(stateText).digest("hex").slice(0, 32)}${ENDING}`;

export const isChangeLog = (name: string): boolean => name.endsWith(ENDING);

/**
 * What has changed since the state file was written. That file follows a burst of changes only when the burst has
 * ended, but clients are told of each change at once, and none of it may be gone when the process is killed. So
 * every change is noted here first. Nothing waits for the disk: the notes outlive the process, not a power cut.
 */
export class ChangeLog {
  /** Two while the state file is being written: only the outcome shows which of them counts. */
  #files: string[];
  #known = new Map<string, RoomTexts>();
  /** Bytes noted since the state file was written. */
  size = 0;

  constructor(
    readonly stateFile: string,
    stateText: string,
  ) {
    this.#files = [findLogFile(stateFile, stateText)];
  }

  /** Notes what differs in the rooms since the last call. Never throws: the next write stores everything again. */
  note(rooms: ReadonlyMap<string, RelayRoom>): void {
    try {
      const lines = Buffer.concat(Array.from(rooms.values(), (room) => this.#describeChange(room)));
      if (lines.length === 0) return;
      for (const file of this.#files) appendFileSync(file, lines, { mode: PRIVATE_FILE_MODE });
      this.size += lines.length;
    } catch {
      // What may be half written now can't be built upon.
      this.#known.clear();
    }
  }

  #describeChange(room: RelayRoom): Buffer {
    const texts = encodeRoom(room);
    const known = this.#known.get(room.code);
    const changed = Object.entries(texts).filter(([name, text]) => text !== known?.[name]);
    if (changed.length === 0) return Buffer.alloc(0);
    this.#known.set(room.code, texts);
    // The line break comes first, so that a line torn by a full disk spoils no other.
    const members = [["code", texts.code!] as const, ...changed.filter(([name]) => name !== "code")];
    return Buffer.concat([Buffer.from("\n"), joinTexts(members)]);
  }

  /** The state file is about to get this text. Call the returned function when it has it, or when that failed. */
  follow(stateText: Buffer): (isWritten: boolean) => void {
    const earlier = this.#files;
    const next = findLogFile(this.stateFile, stateText);
    if (earlier.includes(next)) return () => {};
    this.#files = [...earlier, next];
    this.size = 0;
    return (isWritten) => {
      this.#files = isWritten ? [next] : earlier;
      for (const file of isWritten ? earlier : [next]) rmSync(file, { force: true });
    };
  }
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
