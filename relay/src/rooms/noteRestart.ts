import type { RelayRoom } from "./room.js";

/** A window comes back long before that many. */
const MAX_RESTARTS = 8;

/**
 * Remembers the version with which each room came back, for clients that were told of later ones before a power cut. It is
 * stored with the room's next change: until then, another start finds the same version.
 */
export function noteRestart(rooms: ReadonlyMap<string, RelayRoom>, now: number): void {
  for (const room of rooms.values()) {
    // After a power cut the computer's clock may have been set back.
    const at = Math.max(now, (room.restarts.at(-1)?.at ?? 0) + 1);
    room.restarts = [...room.restarts, { at, version: room.document.version }].slice(-MAX_RESTARTS);
  }
}
