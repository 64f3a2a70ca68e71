import { randomBytes, randomUUID } from "node:crypto";
import { rename } from "node:fs/promises";
import { dirname } from "node:path";
import {
  createFileOnce,
  type FileSystem,
  formerLogPath,
  isMissing,
  readIfPresent,
  realFileSystem,
  replaceFile,
  temporaryPath,
} from "@vantorel/files";
import { isRecord, PIN_SCHEMA_VERSION } from "@vantorel/protocol";
import { encodeDocument } from "../model/encodedDocument.js";
import type { RelayRoom, Rooms } from "../model/room.js";
import { describeWholeRoom, followLog } from "./roomChanges.js";
import { findStorable, isStoredRoom, readStoredRoom, type StoredRoom } from "./storedRoom.js";

export const RELAY_STATE_SCHEMA_VERSION = 2;

/** The log of what has changed since the state file was written: see `ChangeLog`. */
export const changeLogOf = (stateFile: string): string => `${stateFile}.changes`;

/** The name of a change, which no other one ever has. */
export const createChangeName = (): string => randomUUID();

/** The rooms as the disk tells them, and the last change that they hold. */
export interface StoredRooms {
  readonly rooms: Map<string, RelayRoom>;
  readonly lastChange?: string | undefined;
  /** An earlier version has written the state file: so its own log still counts. */
  readonly needsFormerLog?: boolean;
}

/** The text of the state file for rooms as `findStorable` gives them. */
export function encodeRelayState(rooms: Rooms, lastChange?: string): Buffer {
  const head = { version: RELAY_STATE_SCHEMA_VERSION, pinSchemaVersion: PIN_SCHEMA_VERSION, lastChange };
  const texts = Array.from(rooms.values(), (room, index) => {
    const { code, group, deviceCredentials, document, ...others } = describeWholeRoom(room);
    const begin = JSON.stringify({ code, group, deviceCredentials }).slice(0, -1);
    // Clients have got that text already: to write thousands of strokes once more would take longer than all else here.
    const written = encodeDocument(room, document);
    return [index === 0 ? "" : ",", begin, ',"document":', written, ",", JSON.stringify(others).slice(1)];
  });
  const parts = [JSON.stringify({ ...head, rooms: [] }).slice(0, -2), ...texts.flat(), "]}"];
  return Buffer.concat(parts.map((part) => (typeof part === "string" ? Buffer.from(part) : part)));
}

/** Puts the text in place of the state file's own, in one step. `replaced` is called when only a power cut could undo that. */
export async function writeStateFile(
  stateFile: string,
  text: Uint8Array,
  files: FileSystem = realFileSystem,
  replaced?: () => void,
): Promise<void> {
  await files.mkdir(dirname(stateFile), { recursive: true });
  const temporary = temporaryPath(stateFile, randomBytes(6).toString("hex"));
  await replaceFile(stateFile, text, { fileSystem: files, temporary, replaced });
}

/** Stores the rooms where no log is open. What one has noted before means nothing any more. */
export async function persistRooms(stateFile: string, rooms: Rooms, files?: FileSystem): Promise<void> {
  const stored = new Map(Array.from(rooms, ([code, room]) => [code, findStorable(room)]));
  await writeStateFile(stateFile, encodeRelayState(stored, createChangeName()), files);
}

/**
 * The stored rooms under their codes, none when there is no file. With `recoverInvalidStateFile` a file that can't
 * be understood is set aside and the relay begins anew; without it the start fails and the file stays.
 */
export async function loadRooms(
  stateFile: string | undefined,
  recoverInvalidStateFile = false,
  now: number = Date.now(),
  files: FileSystem = realFileSystem,
): Promise<StoredRooms> {
  if (!stateFile) return { rooms: new Map() };
  const text = (await readIfPresent(stateFile, files).catch(refuseToStart))?.toString();
  let state: RelayState;
  try {
    state = text === undefined ? { version: RELAY_STATE_SCHEMA_VERSION, rooms: [] } : parseRelayState(text);
  } catch (error) {
    if (!recoverInvalidStateFile) return refuseToStart(error);
    await archiveInvalidRelayState(stateFile, now);
    await archiveInvalidRelayState(changeLogOf(stateFile), now).catch(() => {}); // there may be none
    return { rooms: new Map() };
  }
  if (text !== undefined && state.version !== RELAY_STATE_SCHEMA_VERSION)
    await writeMigrationBackup(stateFile, text, state.version);

  const path = changeLogOf(stateFile);
  const needsFormerLog = state.lastChange === undefined;
  const paths = needsFormerLog ? [formerLogPath(stateFile, text ?? ""), path] : [path];
  const logs = await Promise.all(paths.map((log) => readLog(log, files)));
  const followed = followLog(state, logs.map((log) => log.text).join("\n"));
  const rooms = new Map(followed.rooms.map((room) => [room.code, readStoredRoom(room, now)]));
  if (logs.every(({ isWhole }) => isWhole)) return { rooms, lastChange: followed.lastChange, needsFormerLog };
  // Nothing can follow there. What could be read is stored first, and the rest may still be of use to somebody.
  await persistRooms(stateFile, rooms, files);
  for (const [index, { isWhole }] of logs.entries())
    if (!isWhole) await archiveInvalidRelayState(paths[index]!, now);
  return loadRooms(stateFile, recoverInvalidStateFile, now, files);
}

const BLOCK_LENGTH = 64 * 1024;

/** As much of a log as the disk still gives. */
async function readLog(path: string, files: FileSystem): Promise<{ text: string; isWhole: boolean }> {
  const blocks: Buffer[] = [];
  let isWhole = true;
  try {
    const file = await files.open(path, "r");
    try {
      for (let isEnd = false; !isEnd; ) {
        const { buffer, bytesRead } = await file.read(Buffer.alloc(BLOCK_LENGTH));
        blocks.push(buffer.subarray(0, bytesRead));
        isEnd = bytesRead === 0;
      }
    } finally {
      await file.close();
    }
  } catch (error) {
    isWhole = isMissing(error);
  }
  return { text: Buffer.concat(blocks).toString(), isWhole };
}

function refuseToStart(cause: unknown): never {
  throw new Error("Vantorel refused to start with unreadable or unsupported persisted relay state.", {
    cause,
  });
}

interface RelayState {
  version: number;
  rooms: StoredRoom[];
  lastChange?: string | undefined;
}

function parseRelayState(text: string): RelayState {
  const state: unknown = JSON.parse(text);
  const { version, pinSchemaVersion, rooms, lastChange } = isRecord(state) ? state : {};
  if (version !== 1 && version !== RELAY_STATE_SCHEMA_VERSION)
    throw new Error(`Unsupported relay-state schema version: ${version}.`);
  if (!Array.isArray(rooms)) throw new Error("Relay-state rooms are missing or malformed.");
  if (version !== 1 && pinSchemaVersion !== PIN_SCHEMA_VERSION)
    throw new Error(`Unsupported Pin schema version: ${pinSchemaVersion}.`);
  if (!rooms.every(isStoredRoom)) throw new Error("Relay-state contains an invalid room or Pin document.");
  return { version, rooms, lastChange: typeof lastChange === "string" ? lastChange : undefined };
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
