/*
 * Handles what a client asks about devices: a new name, a removal, or whether a removal can go
 * ahead. Renaming and removal come in two forms, and the dispatcher picks by `room.sharing`:
 * without it the room is changed here directly, with it the group's node is asked and its view
 * decides. Both removal forms first settle which device is meant and which client id to report,
 * then act, then answer. Refusals leave as a returned sentence, an error message or a thrown
 * error, depending on the handler.
 */
import { normalizeDeviceName } from "@vantorel/protocol";
import { describeFailure } from "../model/describeFailure.js";
import type { GroupSyncBridge } from "../model/group.js";
import { performDeviceRemoval } from "../removal/removeDevice.js";
import { broadcast, getPeers, send } from "../rooms/broadcast.js";
import { findMember, updateGroupMemberName } from "../rooms/members.js";
import { schedulePersistence } from "../state/persistence.js";
import {
  answerError,
  type ClientRequest,
  findSender,
  isPrimarySender,
  type MessageOf,
} from "./clientRequest.js";

/** Names one connection, not the device in the group. */
export function nameConnection(
  request: ClientRequest,
  message: MessageOf<"device:name">,
): string | undefined {
  const sender = findSender(request);
  const deviceName = normalizeDeviceName(message.deviceName);
  // The sentence isn't sent here: the dispatcher's wrapper sends it as an error once the change
  // has run. Returning nothing means success.
  if (!sender || !deviceName) return "Device name update is not valid for this session.";
  sender.peer.deviceName = deviceName;
  broadcast(request.room, { type: "peers:updated", peers: getPeers(request.room) });
}

export function renameDevice(request: ClientRequest, message: MessageOf<"device:rename">) {
  const { relay, room, clientId } = request;
  const { targetDeviceId, deviceName } = message;
  if (!isPrimarySender(request) || !findMember(room, targetDeviceId))
    return answerError(request, "Device rename is not valid for this pairing group.");
  const hasNewGroup = updateGroupMemberName(room, targetDeviceId, deviceName);
  // One device can hold several connections, such as two windows, and the peer list is built per
  // connection, so the new name has to reach all of them.
  for (const client of room.clients.values())
    if (client.deviceId === targetDeviceId) client.peer.deviceName = deviceName;
  // Connection names have changed in any case, so peers go out regardless; saving and
  // `group:updated` depend on what the member update reported.
  if (hasNewGroup) schedulePersistence(relay);
  broadcast(room, { type: "peers:updated", peers: getPeers(room) });
  if (hasNewGroup) broadcast(room, { type: "group:updated", group: room.group, updatedBy: clientId });
}

/** The group renames its member; the room follows when that has been agreed on. */
export async function renameGroupMember(
  request: ClientRequest,
  { node }: GroupSyncBridge,
  { targetDeviceId, deviceName }: MessageOf<"device:rename">,
): Promise<void> {
  if (!isPrimarySender(request)) throw new Error("The primary device must rename group members.");
  await node.rename(targetDeviceId, deviceName);
}

export async function checkRemoval(
  request: ClientRequest,
  { requestId, targetDeviceId }: MessageOf<"device:removal-check">,
): Promise<void> {
  const mesh = request.room.sharing?.bridge.mesh;
  // The order matters: the other device is asked only for a primary sender in a room with a mesh.
  // Otherwise `ready` is false without any waiting.
  const ready = isPrimarySender(request) && mesh !== undefined && (await mesh.isDeviceReady(targetDeviceId));
  send(request.connection.socket, { type: "device:removal-check", requestId, ready });
}

/**
 * An explicit device id wins, then the device connected under the given client id. If nobody is
 * connected there, the client id itself is taken as the device id.
 */
const findTargetDeviceId = (
  { room }: ClientRequest,
  { targetDeviceId, targetClientId = "" }: MessageOf<"device:remove">,
): string => targetDeviceId ?? room.clients.get(targetClientId)?.deviceId ?? targetClientId;

/**
 * The client id that stands for the removed device: as asked, unless another device is connected under it, whose
 * window would believe itself removed.
 */
function findReportedClientId(
  { room }: ClientRequest,
  { targetClientId }: MessageOf<"device:remove">,
  deviceId: string,
): string {
  // An id nobody uses counts as free, because the fallback compares `deviceId` with itself. For
  // device d1, c7 is free when unused or held by d1, but not when held by d2; then a connected
  // client of d1 is reported, or d1 itself.
  const isFree = (clientId: string) => (room.clients.get(clientId)?.deviceId ?? deviceId) === deviceId;
  if (targetClientId !== undefined && isFree(targetClientId)) return targetClientId;
  const connected = [...room.clients.values()].find((client) => client.deviceId === deviceId);
  return connected?.peer.clientId ?? deviceId;
}

function tellSenderOfRemoval(request: ClientRequest, targetDeviceId: string, targetClientId: string): void {
  send(request.connection.socket, {
    type: "device:removed",
    targetClientId,
    targetDeviceId,
    removedBy: request.clientId,
    disposition: "revoked",
  });
}

export function removeDevice(request: ClientRequest, message: MessageOf<"device:remove">) {
  const { relay, room, clientId } = request;
  const target = findTargetDeviceId(request, message);
  const reported = findReportedClientId(request, message, target);
  const isConnected = [...room.clients.values()].some((client) => client.deviceId === target);
  // Either is enough: a member may be offline, and a connected device need not be a member.
  if (isConnected || findMember(room, target))
    return performDeviceRemoval(relay, room, target, reported, clientId);
  // Asking again for a device that is already revoked is answered like a success, to the sender
  // alone.
  if (!room.revokedDeviceIds.has(target))
    return answerError(request, "That device is not paired with this group.");
  tellSenderOfRemoval(request, target, reported);
}

/** The group removes its member; the room's other clients learn of it when that has been agreed on. */
export async function removeGroupDevice(
  request: ClientRequest,
  { node }: GroupSyncBridge,
  message: MessageOf<"device:remove">,
): Promise<void> {
  if (!isPrimarySender(request)) throw new Error("The primary device must remove group members.");
  const { room, connection } = request;
  const target = findTargetDeviceId(request, message);
  const reported = findReportedClientId(request, message, target);
  // A function, since membership is read again after the wait below.
  const isMember = () => node.view.group.members.some((member) => member.deviceId === target);
  if (isMember()) {
    try {
      await node.remove(target);
    } catch (error) {
      const text = describeFailure(error, "The device removal could not be verified.");
      return answerError(request, text, "removal_verification_required");
    }
    // The call has succeeded but the view still lists the device, so the client hears that the
    // removal is pending, not done.
    if (isMember())
      return send(connection.socket, { type: "device:removal-pending", targetDeviceId: target });
  } else if (!room.revokedDeviceIds.has(target))
    return answerError(request, "That device is not paired with this group.");
  // Reached when the device has just left the group or had been revoked earlier. Both ids were
  // settled before the wait, during which the room's clients may change.
  tellSenderOfRemoval(request, target, reported);
}
