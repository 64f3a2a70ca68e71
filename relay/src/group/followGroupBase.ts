import type { GroupSyncBridgeCallbacks } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { PERSISTENCE_RETRY_MS, schedulePersistence } from "../state/persistence.js";

/** Remembers what a room and its group have in common. While the room has more, the group is offered it again and again. */
export function followGroupBase(relay: RelayState, room: RelayRoom): GroupSyncBridgeCallbacks["onBase"] {
  let timer: NodeJS.Timeout | undefined;
  const share = async () => {
    stop();
    if (relay.closing || !room.sharing) return;
    await room.sharing.bridge.shareOwnContent();
    if (room.groupBase !== undefined) retryLater();
  };
  const stop = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const retryLater = () => {
    timer ??= setTimeout(() => void relay.group.applicationQueue.run(share), PERSISTENCE_RETRY_MS).unref();
  };
  return (base) => {
    room.groupBase = base;
    schedulePersistence(relay);
    if (base === undefined) stop();
    else retryLater();
  };
}
