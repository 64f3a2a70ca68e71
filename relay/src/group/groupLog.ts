import type { GroupLog } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { noteChanges, persistNow, schedulePersistence } from "../state/persistence.js";

const DISK_FULL =
  "Storage is full. Free some space and keep Vantorel open, or your latest changes will be lost.";
const NOT_STORED = "Your changes can't be saved for your other computers at the moment. Your data was kept.";

const isFull = (failure: unknown): boolean => ["ENOSPC", "EDQUOT", "EFBIG"].includes(Object(failure).code);

/** The room's log as its group uses it; undefined where the relay stores nothing. `onUnshared` hears why others get nothing. */
export function createGroupLog(
  relay: RelayState,
  room: RelayRoom,
  onUnshared: (reason?: string) => void,
): GroupLog | undefined {
  const log = relay.persistence?.changes;
  if (!log) return undefined;
  return {
    get changes() {
      return room.groupChanges;
    },
    add(change, isFromRoom) {
      room.groupChanges = [...room.groupChanges, change];
      // With this line both have the same again.
      if (isFromRoom) {
        if (room.groupBase !== undefined) onUnshared();
        room.groupBase = undefined;
        if (room.sharing) room.sharing.before = undefined;
      }
      const failure = log.note(relay.rooms);
      // The state file follows, also where the room shows nothing new: it makes safe what the log couldn't.
      schedulePersistence(relay);
      if (failure === undefined || room.unsharedReason !== undefined) return;
      onUnshared(isFull(failure) ? DISK_FULL : NOT_STORED);
      void log.whenSafe().then(() => room.groupBase === undefined && onUnshared());
    },
    forget(count) {
      room.groupChanges = room.groupChanges.slice(count);
    },
    whenSafe() {
      noteChanges();
      return log.whenSafe();
    },
    async settle() {
      noteChanges();
      if (!(await log.settle())) await persistNow(relay);
    },
  };
}
