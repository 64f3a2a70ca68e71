import { rememberDocumentVersion } from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";

/** Far more than the disk can be behind. */
const MAX_LOST_VERSIONS = 1000;

/**
 * Clients may know versions that a power cut has taken from the room. It goes on beyond them: so no number ever stands for two
 * documents, and nobody takes the room for older than what he has himself. Its last one is still known by its own number.
 */
export function skipLostVersions(rooms: ReadonlyMap<string, RelayRoom>): void {
  for (const room of rooms.values()) {
    const { document } = room;
    Object.assign(room, { document: { ...document, version: document.version + MAX_LOST_VERSIONS } });
    rememberDocumentVersion(room);
  }
}
