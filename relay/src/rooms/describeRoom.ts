import { type RelayMessage, type RoomSnapshot, rememberEach } from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { autoClearRemainingMs } from "./autoClearDeadline.js";
import { getPeers } from "./broadcast.js";
import { findShownHistory } from "./messageSpace.js";

/** Up to thousands, which every letter has with it: where nobody has deleted anything, the very same list. */
export const listDeletions = rememberEach((ids: ReadonlySet<string>) => [...ids]);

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
  deletedPinIds: listDeletions(room.deletedPinIds),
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
  autoDeletedNotes: findShownHistory(room, "document"),
  consumedHistoryIds: [...room.consumedHistoryIds],
  deletedPinIds: listDeletions(room.deletedPinIds),
  peers: getPeers(room),
  group: room.group,
});
