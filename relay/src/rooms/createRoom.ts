/*
 * Builds a room's starting state from its arguments and fresh collections; it neither registers
 * nor stores the room, and copies the revoked ids into a set of its own.
 */
import { createPairingGroupState, EMPTY_DOCUMENT } from "@vantorel/protocol";
import { createTextHistory } from "../merging/textHistory.js";
import { createRelayGroupId } from "../model/credentials.js";
import type { RelayRoom } from "../model/room.js";

/** An empty room with a group of its own. */
export function createRoom(code: string, revokedDeviceIds: readonly string[], now: number): RelayRoom {
  // One object serves as current document, as first history entry under its own version, and as
  // start of the text history, so all three agree.
  const document = EMPTY_DOCUMENT(now);
  return {
    code,
    group: createPairingGroupState(createRelayGroupId()),
    deviceCredentials: new Map(),
    document,
    documentHistory: new Map([[document.version, document]]),
    autoDeletedNotes: [],
    consumedHistoryIds: new Set(),
    deletedPinIds: new Set(),
    protectedRestoredPins: new Map(),
    clients: new Map(),
    submissions: new Map(),
    textHistory: createTextHistory(document),
    groupChanges: [],
    revokedDeviceIds: new Set(revokedDeviceIds),
    lastActiveAt: now,
  };
}
