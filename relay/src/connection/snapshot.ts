import type { RoomSnapshot } from "@vantorel/protocol";
import type { RelayContext } from "../context.js";
import { getPeers } from "../rooms/broadcast.js";
import type { RelayRoom } from "../rooms/room.js";

/** The room as every snapshot tells it, whatever the reason for the snapshot. */
export const describeRoom = (context: RelayContext, room: RelayRoom, assetToken: string) => ({
  code: room.code,
  autoClearRemainingMs: context.autoClearRemainingMs(room.document, room),
  assetToken,
  document: room.document,
  autoDeletedNotes: room.autoDeletedNotes,
  consumedHistoryIds: [...room.consumedHistoryIds],
  deletedPinIds: [...room.deletedPinIds],
  peers: getPeers(room),
  group: room.group,
});

/** What an admitted connection receives first. */
export const createRoomSnapshot = (
  context: RelayContext,
  room: RelayRoom,
  assetToken: string,
): RoomSnapshot => ({
  type: "snapshot",
  sandboxPairingRequired: room.meshBridge?.sandboxPairingRequired ?? false,
  sandboxDocumentImport: room.meshBridge?.sandboxDocumentImport,
  ...describeRoom(context, room, assetToken),
});
