import type { GroupLog } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { noteChanges } from "../state/persistence.js";

/** The room's log as its group uses it; undefined where the relay stores nothing. */
export function createGroupLog(relay: RelayState, room: RelayRoom): GroupLog | undefined {
  const log = relay.persistence?.changes;
  if (!log) return undefined;
  return {
    get changes() {
      return room.groupChanges;
    },
    add(change, isFromRoom) {
      const { groupBase, groupChanges, sharing } = room;
      const before = sharing?.before;
      room.groupChanges = [...groupChanges, change];
      // With this line both have the same again.
      if (isFromRoom) {
        room.groupBase = undefined;
        if (sharing) sharing.before = undefined;
      }
      const failure = log.note(relay.rooms);
      if (failure === undefined) return;
      Object.assign(room, { groupBase, groupChanges });
      if (sharing) sharing.before = before;
      throw failure;
    },
    forget(count) {
      room.groupChanges = room.groupChanges.slice(count);
    },
    whenSafe() {
      noteChanges();
      return log.whenSafe();
    },
  };
}
