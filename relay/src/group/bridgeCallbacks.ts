/*
 * Connects one room with the bridge of its group: what happens in the group is mirrored into the
 * room, remembered there and told to its people. Some news goes to everybody in the room, while
 * pairing and invitations concern only this desktop's own windows. The callbacks exist before the
 * bridge does, and the room can lose its bridge later, so they look up `room.sharing` whenever
 * they need it. Offering the room's own content waits for its turn in the application queue, where
 * bridges are opened and closed too.
 */
import { getAutoClearSeconds, type RelayMessage } from "@vantorel/protocol";
import { describeFailure, messageOf } from "../model/describeFailure.js";
import type { GroupSyncBridgeCallbacks } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast, getPeers, send } from "../rooms/broadcast.js";
import { scheduleAutoDelete } from "../rooms/changeRoom.js";
import { describeDocument } from "../rooms/describeRoom.js";
import { schedulePersistence } from "../state/persistence.js";
import { createGroupLog } from "./groupLog.js";
import { mirrorGroupView } from "./mirrorGroupView.js";
import { primaryConnectionsOf, retractGroupInvite, windowsOf } from "./ownWindows.js";

const CANT_SAVE = "One of your computers can’t save changes at the moment. Check its storage.";

/** Of another computer, only the system's text arrives, as "ENOSPC: no space left on device, write". */
const isDiskFailure = (error: unknown): boolean => /^E[A-Z]{2,}\b/.test(messageOf(error));

/** What the relay does with the room when something happens in the group. */
export function createBridgeCallbacks(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
): GroupSyncBridgeCallbacks {
  const { applicationQueue, runningJoins } = relay.group;
  // The connections are looked up for each message, so a window that came after the bridge was
  // opened is told as well.
  const tellWindows = (message: RelayMessage) => {
    for (const { socket } of primaryConnectionsOf(room, localDeviceId)) send(socket, message);
  };
  // True from the moment a run is queued until it begins: three bases reported in between lead to
  // one run, not three.
  let isSharing = false;
  const tellPeople = (message: string) =>
    broadcast(room, { type: "error", code: "invalid_message", message });
  // Without a reason, sharing works again: the windows hear of it, but nobody gets an error. The
  // same reason twice and then none makes one error and two "group:unshared" messages.
  const onUnshared = (reason?: string) => {
    if (room.unsharedReason === reason) return; // once, not at every letter
    room.unsharedReason = reason;
    if (reason !== undefined) tellPeople(reason);
    for (const { socket } of windowsOf(room, localDeviceId)) send(socket, { type: "group:unshared", reason });
  };
  const retractInvite = () => retractGroupInvite(room, localDeviceId);

  return {
    log: createGroupLog(relay, room, onUnshared),
    onView: (view, findNoteId) => mirrorGroupView(relay, room, localDeviceId, view, findNoteId),
    onBase(base) {
      room.groupBase = base;
      schedulePersistence(relay);
      if (base === undefined) onUnshared();
      if (base === undefined || isSharing) return;
      isSharing = true;
      // Others have changed something: there may be space for it now.
      void applicationQueue.run(async () => {
        // Reset before the work, not after it: a base that arrives while content is being shared
        // queues another run instead of being lost.
        isSharing = false;
        if (!relay.closing) await room.sharing?.bridge.shareOwnContent();
      });
    },
    onUnshared,
    onPresentationChange() {
      const { document } = room;
      const shared = room.sharing?.bridge.node.view.document;
      const isShared =
        shared?.autoClearDeadline === document.autoClearDeadline &&
        getAutoClearSeconds(shared) === getAutoClearSeconds(document);
      // As long as the room's deadline or seconds differ from the group's, no timer is set. With
      // equal values there is still nothing to run when the deadline is null or the seconds are 0.
      if (!isShared || document.autoClearDeadline === null || getAutoClearSeconds(document) === 0) return;
      // The timer runs towards the same moment that the windows show.
      scheduleAutoDelete(relay, room);
      broadcast(room, describeDocument(relay, room, "group:mesh"));
    },
    onPeers: () => broadcast(room, { type: "peers:updated", peers: getPeers(room) }),
    onError(error) {
      console.warn("Vantorel group synchronization:", messageOf(error));
      const sentence = describeFailure(error, isDiskFailure(error) ? CANT_SAVE : "");
      // An empty sentence is told to nobody; the log has the failure in any case.
      if (sentence) tellPeople(sentence);
    },
    onPairingStarted: (attemptId) => tellWindows({ type: "group:join:started", attemptId }),
    onPairingEnded(attemptId) {
      tellWindows({ type: "group:join:ended", attemptId });
      // Nobody comes in by it again, even if this one has failed.
      retractInvite();
    },
    onManualPairingWaiting(pending) {
      for (const { socket } of primaryConnectionsOf(room, localDeviceId))
        send(socket, {
          type: "group:manual:waiting",
          pending,
          requestId: runningJoins.get(socket)?.requestId,
        });
    },
    // The code is kept only while the room has a bridge, but the windows are told either way.
    onManualPairingCodeChanged(pairingCode) {
      if (room.sharing) room.sharing.inviteCode = pairingCode;
      tellWindows({ type: "group:manual:code", pairingCode });
    },
    onPaired() {
      // A window that asked for the join hears of it with its own request.
      for (const { socket } of primaryConnectionsOf(room, localDeviceId))
        if (!runningJoins.has(socket)) send(socket, { type: "group:join:result", accepted: true });
      retractInvite();
    },
    onConnection: (connection, online) => relay.assets.meshConnectionChanged(connection, online),
  };
}
