import {
  type AutoDeletedNote,
  healGeneratedEmptyConflictPins,
  isRecord,
  isSixDigits,
  isValidLiveDocument,
  type LiveDocument,
  MAX_HISTORY_TOMBSTONES,
  MAX_SYNC_PINS,
  mergePinTombstonesStrict,
} from "@vantorel/protocol";
import { encodeDocument } from "../rooms/encodedDocument.js";
import type { RelayRoom } from "../rooms/room.js";
import {
  normalizeAutoDeletedNotes,
  normalizePersistedDeviceCredentials,
  normalizePersistedPairingGroup,
  readIdentifiers,
  readProtectedPins,
  readTexts,
} from "./normalize.js";

/** A room whose code and document can be read; everything else in it is checked value by value. */
export interface StoredRoom {
  code: string;
  document: LiveDocument;
  [member: string]: unknown;
}

export const isStoredRoom = (value: unknown): value is StoredRoom =>
  isRecord(value) && isSixDigits(value.code) && isValidLiveDocument(value.document);

/** Builds the room that the relay works with. `requiresRewrite`: the file should get the mended form at once. */
export function readStoredRoom(
  stored: StoredRoom,
  now: number,
): { room: RelayRoom; requiresRewrite: boolean } {
  const { document, removedPinIds } = healGeneratedEmptyConflictPins(stored.document);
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
    submissions: new Map(),
    revokedDeviceIds: readTexts(stored.revokedDeviceIds),
    lastActiveAt: Number.isFinite(lastActiveAt) ? (lastActiveAt as number) : now,
  };
  return { room, requiresRewrite: credentials.requiresRewrite || removedPinIds.length > 0 };
}

/** JSON, as a string or in UTF-8. */
type JsonText = string | Buffer;

/** Member to JSON, in the order of the file. A document that is the same has the very same bytes. */
export type RoomTexts = Readonly<Record<string, JsonText>>;

/** History lists are replaced, never changed: like documents, they are written as JSON once. */
const historyTexts = new WeakMap<readonly AutoDeletedNote[], string>();

function encodeHistory(history: readonly AutoDeletedNote[]): string {
  const known = historyTexts.get(history);
  if (known !== undefined) return known;
  const text = JSON.stringify(history);
  historyTexts.set(history, text);
  return text;
}

/** What is stored of a room. */
export const encodeRoom = (room: RelayRoom, document: LiveDocument = room.document): RoomTexts => ({
  code: JSON.stringify(room.code),
  group: JSON.stringify(room.group),
  deviceCredentials: JSON.stringify(
    Array.from(room.deviceCredentials, ([deviceId, credentialHash]) => ({ deviceId, credentialHash })),
  ),
  document: encodeDocument(room, document),
  autoDeletedNotes: encodeHistory(room.autoDeletedNotes),
  consumedHistoryIds: JSON.stringify([...room.consumedHistoryIds]),
  deletedPinIds: JSON.stringify([...room.deletedPinIds]),
  protectedRestoredPins: JSON.stringify(
    Array.from(room.protectedRestoredPins, ([pinId, restoredAtVersion]) => ({ pinId, restoredAtVersion })),
  ),
  revokedDeviceIds: JSON.stringify([...room.revokedDeviceIds]),
  lastActiveAt: JSON.stringify(room.lastActiveAt),
});

/** A JSON object of members that are JSON already, in UTF-8. */
export function joinTexts(members: readonly (readonly [string, JsonText])[]): Buffer {
  const parts = members.flatMap(([name, text], index) => [`${index === 0 ? "{" : ","}"${name}":`, text]);
  return Buffer.concat([...parts, "}"].map((part) => (typeof part === "string" ? Buffer.from(part) : part)));
}

/**
 * The newest document of the room that can be read back. One that can't be would take all rooms with it at the
 * next start; so the room falls back to a version before it. Throws when there is none.
 */
export function findStorableDocument({ code, document, documentHistory }: RelayRoom): LiveDocument {
  if (isValidLiveDocument(document)) return document;
  const earlier = [...documentHistory.values()].reverse().find(isValidLiveDocument);
  if (!earlier) throw new Error(`Room ${code} holds no document that could be stored.`);
  console.warn(`Vantorel stored an earlier document of room ${code}: the newest one is damaged.`);
  return earlier;
}
