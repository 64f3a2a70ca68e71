import {
  healGeneratedEmptyConflictPins,
  isRecord,
  isSixDigits,
  isValidLiveDocument,
  type LiveDocument,
  MAX_HISTORY_TOMBSTONES,
  MAX_SYNC_PINS,
  mergePinTombstonesStrict,
  type NuvrelNote,
  rememberEach,
} from "@vantorel/protocol";
import { createTextHistory } from "../merging/textHistory.js";
import { encodeDocument } from "../model/encodedDocument.js";
import type { RelayRoom } from "../model/room.js";
import {
  normalizeAutoDeletedNotes,
  normalizePersistedDeviceCredentials,
  normalizePersistedPairingGroup,
  readGroupChanges,
  readIdentifiers,
  readProtectedPins,
  readTexts,
} from "./normalize.js";
import { readNotedTexts } from "./notedSubmissions.js";

/** A room whose code and document can be read; everything else in it is checked value by value. */
export interface StoredRoom {
  code: string;
  document: LiveDocument;
  [member: string]: unknown;
}

export const isStoredRoom = (value: unknown): value is StoredRoom =>
  isRecord(value) && isSixDigits(value.code) && isValidLiveDocument(value.document);

/** The file has the open note twice, as it is nearly always the live one. As one object it is tested, written and sent once. */
const joinOpenNote = (document: LiveDocument): LiveDocument =>
  isSameNote(document.active, document.live) ? { ...document, active: document.live } : document;

/** At the start no code is warm: thousands of strokes are compared as JSON in a fifth of the time, a long text without. */
function isSameNote({ text, ...others }: NuvrelNote, live: NuvrelNote): boolean {
  const { text: liveText, ...liveOthers } = live;
  return text === liveText && JSON.stringify(others) === JSON.stringify(liveOthers);
}

/** Builds the room that the relay works with. `requiresRewrite`: the file should get the mended form at once. */
export function readStoredRoom(
  stored: StoredRoom,
  now: number,
): { room: RelayRoom; requiresRewrite: boolean } {
  const { document, removedPinIds } = healGeneratedEmptyConflictPins(joinOpenNote(stored.document));
  const tombstones = readIdentifiers(stored.deletedPinIds, MAX_SYNC_PINS);
  const credentials = normalizePersistedDeviceCredentials(stored.deviceCredentials);
  const { lastActiveAt } = stored;
  const room: RelayRoom = {
    code: stored.code,
    group: normalizePersistedPairingGroup(stored.group),
    deviceCredentials: credentials.values,
    document,
    documentHistory: new Map([[document.version, document]]),
    autoDeletedNotes: normalizeAutoDeletedNotes(stored.autoDeletedNotes),
    consumedHistoryIds: readTexts(stored.consumedHistoryIds, MAX_HISTORY_TOMBSTONES),
    deletedPinIds: mergePinTombstonesStrict(tombstones, removedPinIds),
    protectedRestoredPins: readProtectedPins(stored.protectedRestoredPins, document),
    clients: new Map(),
    ...readNotedTexts(stored.notedTexts, document),
    groupChanges: readGroupChanges(stored.groupChanges),
    revokedDeviceIds: readTexts(stored.revokedDeviceIds),
    lastActiveAt: Number.isFinite(lastActiveAt) ? (lastActiveAt as number) : now,
  };
  return { room, requiresRewrite: credentials.requiresRewrite || removedPinIds.length > 0 };
}

/** JSON, as a string or in UTF-8. */
type JsonText = string | Buffer;

/** Member to JSON. */
type RoomTexts = Readonly<Record<string, JsonText>>;

// What a room stores is replaced, never changed in place: so it is written as JSON once, and what is the same has the very
// same text.
const writeValue = rememberEach((value: object) => JSON.stringify(value));
const writeList = rememberEach((items: ReadonlySet<string>) => JSON.stringify([...items]));
const writeTable = (keyName: string, valueName: string) =>
  rememberEach((table: ReadonlyMap<string, unknown>) =>
    JSON.stringify(Array.from(table, ([key, value]) => ({ [keyName]: key, [valueName]: value }))),
  );
const writeCredentials = writeTable("deviceId", "credentialHash");
const writeProtectedPins = writeTable("pinId", "restoredAtVersion");

/** What is stored of a room beside its notes. */
export const encodeMembers = (room: RelayRoom) => ({
  code: JSON.stringify(room.code),
  group: writeValue(room.group),
  deviceCredentials: writeCredentials(room.deviceCredentials),
  consumedHistoryIds: writeList(room.consumedHistoryIds),
  deletedPinIds: writeList(room.deletedPinIds),
  protectedRestoredPins: writeProtectedPins(room.protectedRestoredPins),
  revokedDeviceIds: writeList(room.revokedDeviceIds),
  lastActiveAt: JSON.stringify(room.lastActiveAt),
});

/** What is stored of a room, in the order of the file. */
export function encodeRoom(room: RelayRoom): RoomTexts {
  const { code, group, deviceCredentials, ...others } = encodeMembers(room);
  const notes = {
    document: encodeDocument(room, room.document),
    autoDeletedNotes: writeValue(room.autoDeletedNotes),
  };
  return { code, group, deviceCredentials, ...notes, ...others };
}

/** A JSON object of members that are JSON already, in UTF-8 and in pieces: long texts are not copied. */
export function writeMembers(members: readonly (readonly [string, JsonText])[]): Buffer[] {
  const pieces: Buffer[] = [];
  let text = "{";
  for (const [index, [name, value]] of members.entries()) {
    text += `${index === 0 ? "" : ","}"${name}":`;
    if (typeof value === "string") text += value;
    else {
      pieces.push(Buffer.from(text), value);
      text = "";
    }
  }
  pieces.push(Buffer.from(`${text}}`));
  return pieces;
}

/**
 * The room as the disk gets it. While a change is on its way into the group, that is the room before: so the disk has either both
 * parts of the change or none.
 */
export const findStored = (room: RelayRoom): RelayRoom => {
  const before = room.sharing?.before;
  return before ? { ...before, groupChanges: room.groupChanges } : room;
};

/** Whether a document can be read back. */
const isStorable = rememberEach((document: LiveDocument) => isValidLiveDocument(document));

/** The room without all for which the state file has no place. */
export const withoutMemory = (room: RelayRoom): RelayRoom => ({
  ...room,
  submissions: new Map(),
  textHistory: createTextHistory(room.document),
  groupBase: undefined,
  groupChanges: [],
});

/**
 * The room as the state file gets it, with the newest document that can be read back. One that can't be would take all rooms with it
 * at the next start; so the room falls back to a version before it. Throws when there is none.
 */
export function findStorable(room: RelayRoom): RelayRoom {
  const stored = findStored(room);
  if (isStorable(stored.document)) return stored;
  const document = [...stored.documentHistory.values()].reverse().find(isStorable);
  if (!document) throw new Error(`Room ${room.code} holds no document that could be stored.`);
  console.warn(`Vantorel stored an earlier document of room ${room.code}: the newest one is damaged.`);
  return { ...stored, document };
}
