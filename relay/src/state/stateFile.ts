import { randomBytes } from "node:crypto";
import { rename, truncate } from "node:fs/promises";
import {
  changeLogPath,
  createFileOnce,
  type FileSystem,
  readIfPresent,
  realFileSystem,
  replaceFile,
  temporaryPath,
} from "@vantorel/files";
import { isRecord, PIN_SCHEMA_VERSION } from "@vantorel/protocol";
import type { RelayRoom, Rooms } from "../model/room.js";
import { ChangeLog } from "./changeLog.js";
import { followLog } from "./roomChanges.js";
import {
  encodeRoom,
  findStorable,
  isStoredRoom,
  readStoredRoom,
  type StoredRoom,
  writeMembers,
} from "./storedRoom.js";

export const RELAY_STATE_SCHEMA_VERSION = 2;

/** The text of the state file for rooms as `findStorable` gives them. */
export function encodeRelayState(rooms: Rooms): Buffer {
  const texts = Array.from(rooms.values(), (room, index) => [
    Buffer.from(index === 0 ? "" : ","),
    ...writeMembers(Object.entries(encodeRoom(room))),
  ]);
  const head = `{"version":${RELAY_STATE_SCHEMA_VERSION},"pinSchemaVersion":${PIN_SCHEMA_VERSION},"rooms":[`;
  return Buffer.concat([Buffer.from(head), ...texts.flat(), Buffer.from("]}")]);
}

/** Puts the text in place of the state file's own, in one step. */
export async function writeStateFile(
  stateFile: string,
  text: string | Uint8Array,
  files: FileSystem = realFileSystem,
): Promise<void> {
  const temporary = temporaryPath(stateFile, randomBytes(6).toString("hex"));
  await replaceFile(stateFile, text, { fileSystem: files, temporary });
}

/** Stores the rooms, and what has no place in that file in a log of its own. A failure leaves the earlier file as it was. */
export async function storeRooms(log: ChangeLog, rooms: Rooms): Promise<void> {
  const stored = new Map(Array.from(rooms, ([code, room]) => [code, findStorable(room)]));
  const text = encodeRelayState(stored);
  const settle = await log.begin(text, stored, rooms);
  await writeStateFile(log.stateFile, text, log.files);
  settle();
}

/** The same where no log is open; resolves when the rooms outlive a power cut. */
export async function persistRooms(stateFile: string, rooms: Rooms, files?: FileSystem): Promise<void> {
  const log = new ChangeLog(stateFile, files);
  await storeRooms(log, rooms).finally(() => log.close());
}

/**
 * The stored rooms under their codes, none when there is no file. With `recoverInvalidStateFile` a file that can't
 * be understood is set aside and the relay begins anew; without it the start fails and the file stays.
 */
export async function loadRooms(
  stateFile: string | undefined,
  recoverInvalidStateFile = false,
  now: number = Date.now(),
  files?: FileSystem,
): Promise<Map<string, RelayRoom>> {
  if (!stateFile) return new Map();
  const text = (await readIfPresent(stateFile).catch(refuseToStart))?.toString() ?? null;
  const logPath = changeLogPath(stateFile, text ?? "");
  const log = (await readIfPresent(logPath).catch(() => null))?.toString() ?? "";
  if (text === null && log === "") return new Map();

  let state: RelayState;
  try {
    state = text === null ? { version: RELAY_STATE_SCHEMA_VERSION, rooms: [] } : parseRelayState(text);
  } catch (error) {
    if (!recoverInvalidStateFile) return refuseToStart(error);
    await archiveInvalidRelayState(stateFile, now);
    return new Map();
  }
  const rooms = new Map<string, RelayRoom>();
  let requiresRewrite = state.version !== RELAY_STATE_SCHEMA_VERSION;
  const followed = followLog(state.rooms, log);
  // What comes next must follow a line that can be read.
  if (followed.readableLog !== log)
    await truncate(logPath, Buffer.byteLength(followed.readableLog)).catch(() => {});
  for (const stored of followed.rooms) {
    const loaded = readStoredRoom(stored, now);
    rooms.set(stored.code, loaded.room);
    requiresRewrite ||= loaded.requiresRewrite;
  }
  if (text !== null && state.version !== RELAY_STATE_SCHEMA_VERSION)
    await writeMigrationBackup(stateFile, text, state.version);
  if (requiresRewrite) await persistRooms(stateFile, rooms, files);
  return rooms;
}

function refuseToStart(cause: unknown): never {
  throw new Error("Vantorel refused to start with unreadable or unsupported persisted relay state.", {
    cause,
  });
}

interface RelayState {
  version: number;
  rooms: StoredRoom[];
}

function parseRelayState(text: string): RelayState {
  const state: unknown = JSON.parse(text);
  const { version, pinSchemaVersion, rooms } = isRecord(state) ? state : {};
  if (version !== 1 && version !== RELAY_STATE_SCHEMA_VERSION)
    throw new Error(`Unsupported relay-state schema version: ${version}.`);
  if (!Array.isArray(rooms)) throw new Error("Relay-state rooms are missing or malformed.");
  if (version !== 1 && pinSchemaVersion !== PIN_SCHEMA_VERSION)
    throw new Error(`Unsupported Pin schema version: ${pinSchemaVersion}.`);
  if (!rooms.every(isStoredRoom)) throw new Error("Relay-state contains an invalid room or Pin document.");
  return { version, rooms };
}

/** Keeps the text of a file in an older form. The first backup ever made stays. */
export async function writeMigrationBackup(
  stateFile: string,
  text: string,
  sourceVersion: number,
): Promise<void> {
  await createFileOnce(`${stateFile}.schema-v${sourceVersion}.backup`, text);
}

/** Moves the file aside under a name of its own. */
export async function archiveInvalidRelayState(stateFile: string, now: number = Date.now()): Promise<void> {
  await rename(stateFile, `${stateFile}.unsupported-${now}-${randomBytes(4).toString("hex")}.backup`);
}
