import type { RelayMessage, RoomSnapshot } from "@vantorel/protocol";
import type { RelayState } from "../relayState.js";
import { autoClearRemainingMs } from "./autoClearDeadline.js";
import { getPeers } from "./broadcast.js";
import { findShownHistory } from "./messageSpace.js";
import type { RelayRoom } from "./room.js";

/** The room's document as everybody is told of its last change. */
export const describeDocument = (
  { options }: RelayState,
  room: RelayRoom,
  updatedBy: string,
  transient?: true,
): RelayMessage => ({
  type: "document:updated",
  autoClearRemainingMs: autoClearRemainingMs(room, options.now()),
  document: room.document,
  deletedPinIds: [...room.deletedPinIds],
  updatedBy,
  transient,
});

/** The room as every snapshot tells it, whatever the reason for the snapshot. */
export const describeRoom = ({ options }: RelayState, room: RelayRoom, assetToken: string): RoomSnapshot => ({
  type: "snapshot",
  code: room.code,
  autoClearRemainingMs: autoClearRemainingMs(room, options.now()),
  assetToken,
  document: room.document,
  autoDeletedNotes: findShownHistory(room),
  consumedHistoryIds: [...room.consumedHistoryIds],
  deletedPinIds: [...room.deletedPinIds],
  peers: getPeers(room),
  group: room.group,
  restarts: room.restarts,
});
