import { deepEqualSameKeys, rememberDocumentVersion } from "@vantorel/protocol";
import type { RelayContext } from "../context.js";
import { broadcast, getPeers } from "../rooms/broadcast.js";
import { disconnectRemoved, findConnections, permanentlyRevokeDeviceState } from "../rooms/members.js";
import type { RelayRoom } from "../rooms/room.js";
import type { GroupSyncView } from "../services/group.js";

/** Makes the room show what the group agrees on, and tells its clients what that changed. */
export function mirrorGroupView(
  context: RelayContext,
  room: RelayRoom,
  localDeviceId: string,
  view: GroupSyncView,
): void {
  const updatedBy = "group:mesh";
  const { group, document, history } = view;
  const hasNewGroup = !deepEqualSameKeys(room.group, group);
  const hasNewDocument =
    !deepEqualSameKeys(room.document, document) || !hasSameIds(room.deletedPinIds, view.deletedPinIds);
  const hasNewHistory = !deepEqualSameKeys(room.autoDeletedNotes, history);
  const peersBefore = getPeers(room);
  const memberIds = new Set(group.members.map(({ deviceId }) => deviceId));
  const removedIds = room.group.members.map(({ deviceId }) => deviceId).filter((id) => !memberIds.has(id));

  room.group = group;
  if (hasNewDocument) room.document = document;
  room.autoDeletedNotes = history;
  room.deletedPinIds = new Set(view.deletedPinIds);
  showMemberNames(room);
  if (hasNewDocument) {
    rememberDocumentVersion(room);
    context.scheduleAutoDelete(room);
  }
  for (const deviceId of removedIds) dropMember(context, room, deviceId, deviceId === localDeviceId);
  let isAnyoneBack = false;
  for (const deviceId of memberIds) isAnyoneBack = room.revokedDeviceIds.delete(deviceId) || isAnyoneBack;

  if (hasNewGroup) broadcast(room, { type: "group:updated", group, updatedBy });
  if (hasNewDocument)
    broadcast(room, {
      type: "document:updated",
      document,
      autoClearRemainingMs: context.autoClearRemainingMs(document, room),
      deletedPinIds: view.deletedPinIds,
      updatedBy,
    });
  if (hasNewHistory) broadcast(room, { type: "history:updated", autoDeletedNotes: history });
  const peers = getPeers(room);
  if (!deepEqualSameKeys(peers, peersBefore)) broadcast(room, { type: "peers:updated", peers });
  if (hasNewGroup || hasNewDocument || hasNewHistory || isAnyoneBack) context.schedulePersistence();
}

const hasSameIds = (known: ReadonlySet<string>, ids: readonly string[]) =>
  known.size === new Set(ids).size && ids.every((id) => known.has(id));

function showMemberNames({ clients, group }: RelayRoom): void {
  for (const { clientRole, deviceId, peer } of clients.values()) {
    const member = group.members.find((candidate) => candidate.deviceId === deviceId);
    if (member && clientRole === "primary") peer.deviceName = member.deviceName;
  }
}

/** The local desktop's own windows stay connected: their next message tells them. */
function dropMember(context: RelayContext, room: RelayRoom, deviceId: string, isLocal: boolean): void {
  room.revokedDeviceIds.add(deviceId);
  const connections = isLocal ? [] : findConnections(room, deviceId);
  if (!isLocal) permanentlyRevokeDeviceState(room, deviceId);
  for (const [clientId] of connections) room.revokedDeviceIds.add(clientId);
  broadcast(room, {
    type: "device:removed",
    targetDeviceId: deviceId,
    targetClientId: deviceId,
    removedBy: "group:mesh",
    disposition: "revoked",
  });
  for (const [clientId, connection] of connections) disconnectRemoved(room, clientId, connection);
  if (!isLocal) context.secureGateway?.removePeer(deviceId).catch(() => {});
}
