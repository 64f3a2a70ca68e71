import {
  isRecord,
  isSixDigits,
  isValidLiveDocument,
  type LiveDocument,
  MAX_HISTORY_TOMBSTONES,
  MAX_SYNC_PINS,
  type NuvrelNote,
  rememberEach,
} from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";
import {
  normalizeAutoDeletedNotes,
  normalizePersistedDeviceCredentials,
  normalizePersistedPairingGroup,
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

/** Builds the room that the relay works with. */
export function readStoredRoom(stored: StoredRoom, now: number): RelayRoom {
  const document = joinOpenNote(stored.document);
  const { lastActiveAt } = stored;
  return {
    code: stored.code,
    group: normalizePersistedPairingGroup(stored.group),
    deviceCredentials: normalizePersistedDeviceCredentials(stored.deviceCredentials),
    document,
    documentHistory: new Map([[document.version, document]]),
    autoDeletedNotes: normalizeAutoDeletedNotes(stored.autoDeletedNotes),
    consumedHistoryIds: readTexts(stored.consumedHistoryIds, MAX_HISTORY_TOMBSTONES),
    deletedPinIds: readIdentifiers(stored.deletedPinIds, MAX_SYNC_PINS),
    protectedRestoredPins: readProtectedPins(stored.protectedRestoredPins, document),
    clients: new Map(),
    ...readNotedTexts(stored.notedTexts, document),
    groupChanges: [...readTexts(stored.groupChanges)],
    revokedDeviceIds: readTexts(stored.revokedDeviceIds),
    lastActiveAt: Number.isFinite(lastActiveAt) ? (lastActiveAt as number) : now,
  };
}

// What a room stores is replaced, never changed in place: so what is the same is the very same object here, too.
const listItems = rememberEach((items: ReadonlySet<string>) => [...items]);
const listCredentials = rememberEach((hashes: ReadonlyMap<string, string>) =>
  Array.from(hashes, ([deviceId, credentialHash]) => ({ deviceId, credentialHash })),
);
const listProtectedPins = rememberEach((versions: ReadonlyMap<string, number>) =>
  Array.from(versions, ([pinId, restoredAtVersion]) => ({ pinId, restoredAtVersion })),
);

/** What is stored of a room, in the order of the file, but for what it remembers of those who write in it. */
export const listMembers = (room: RelayRoom) => ({
  code: room.code,
  group: room.group,
  deviceCredentials: listCredentials(room.deviceCredentials),
  document: room.document,
  autoDeletedNotes: room.autoDeletedNotes,
  consumedHistoryIds: listItems(room.consumedHistoryIds),
  deletedPinIds: listItems(room.deletedPinIds),
  protectedRestoredPins: listProtectedPins(room.protectedRestoredPins),
  revokedDeviceIds: listItems(room.revokedDeviceIds),
  lastActiveAt: room.lastActiveAt,
});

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
