import { rememberDocumentVersion } from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";

/** Far more than the disk can be behind. */
const MAX_LOST_VERSIONS = 1000;

/** Versions begin there: in seconds, they fit into 32 bits until 2092. */
const FIRST_SECOND = Date.UTC(2024) / 1000;

/**
 * Clients may know versions that the room has lost: in a power cut, or as its files are from a backup. It goes on beyond them: so no
 * number ever stands for two documents, and nobody takes the room for older than what he has himself. For that, versions follow the
 * clock, which no room outruns for long. Its last one is still known by its own number.
 */
export function skipLostVersions(rooms: ReadonlyMap<string, RelayRoom>, now: number): void {
  const seconds = Math.floor(now / 1000) - FIRST_SECOND;
  for (const room of rooms.values()) {
    const { document, textHistory } = room;
    const version = Math.max(document.version + MAX_LOST_VERSIONS, seconds);
    Object.assign(room, {
      document: { ...document, version },
      textHistory: { ...textHistory, start: version },
    });
    rememberDocumentVersion(room);
  }
}
