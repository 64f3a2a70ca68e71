import type { AssetClientMessage, ClientMessage, HelloMessage, PingMessage } from "@vantorel/protocol";
import type { ApplicationConnection } from "../connection/connectionState.js";
import type { RelayState } from "../relayState.js";
import { sendError } from "../rooms/broadcast.js";
import type { GroupSyncBridge } from "../services/group.js";
import type { ClientRequest } from "./clientRequest.js";
import {
  checkRemoval,
  nameConnection,
  removeDevice,
  removeGroupDevice,
  renameDevice,
  renameGroupMember,
} from "./devices.js";
import { updateDocument } from "./documentUpdate.js";
import { cancelGroupJoin, decideManualPairing, joinGroup } from "./groupJoin.js";
import {
  archiveHistoryEntry,
  deleteHistoryEntry,
  requestAutoDelete,
  restoreHistoryEntry,
} from "./history.js";
import { runInMutationScope } from "./mutationScope.js";
import { sendGroupBootstrap, sendMobilePeers } from "./pairedPhones.js";
import { invite } from "./pairingInvite.js";
import { updatePresence } from "./presence.js";

type AdmittedMessage = Exclude<ClientMessage, HelloMessage | PingMessage>;

/** Applies one message of an admitted client; resolves when it has been applied. A failure changes nothing. */
export async function dispatchClientMessage(
  relay: RelayState,
  connection: ApplicationConnection,
  message: AdmittedMessage,
): Promise<void> {
  const { room, clientId, socket } = connection;
  const isOwnCode =
    message.code === connection.acceptedCode ||
    (message.type === "pairing:invite" && message.code === connection.acceptedPairingInviteCodeAlias);
  if (!room || clientId === undefined || !isOwnCode || message.clientId !== clientId)
    return sendError(socket, "invalid_message", "Send hello before synchronizing.");
  // What a replaced connection still had on its way, its client sends again on the new one. There it would be
  // taken for an answer to what came later.
  if ((room.clients.get(clientId)?.socket ?? socket) !== socket) return;
  room.lastActiveAt = relay.options.now();

  const bridge = room.meshBridge;
  if (bridge) {
    await bridge.settleStandalone();
    if (!isStillInGroup({ relay, connection, room, clientId }, bridge)) {
      sendError(socket, "invalid_message", "This device was removed from the group.");
      return socket.close(4002, "Device removed");
    }
  }
  const request: ClientRequest = { relay, connection, room, clientId };
  if (isAssetMessage(message)) return relay.assets.handleMessage(connection, message);
  if (await handleOutsideScope(request, message, bridge)) return;

  await runInMutationScope(relay, room, () => handleInScope(request, message));
}

function isStillInGroup({ room, clientId }: ClientRequest, { node }: GroupSyncBridge): boolean {
  const deviceId = room.clients.get(clientId)?.deviceId;
  return deviceId === undefined || node.view.group.members.some((member) => member.deviceId === deviceId);
}

const isAssetMessage = (message: AdmittedMessage): message is AssetClientMessage =>
  message.type.startsWith("asset:");

/** Messages that change no room, and those that change the group itself. Returns whether it was one of them. */
async function handleOutsideScope(
  request: ClientRequest,
  message: AdmittedMessage,
  bridge: GroupSyncBridge | undefined,
): Promise<boolean> {
  switch (message.type) {
    case "group:bootstrap:request":
      sendGroupBootstrap(request);
      return true;
    case "group:join":
      joinGroup(request, message);
      return true;
    case "group:manual:decision":
      decideManualPairing(request, message);
      return true;
    case "group:manual:cancel":
      cancelGroupJoin(request, message);
      return true;
    case "mobile:peers:request":
      sendMobilePeers(request);
      return true;
    case "pairing:invite":
      invite(request, message);
      return true;
    case "device:removal-check":
      // Another device may take its time to answer, and nobody's letters wait for that.
      void checkRemoval(request, message);
      return true;
    case "device:rename":
      if (bridge) await renameGroupMember(request, bridge, message);
      return bridge !== undefined;
    case "device:remove":
      if (bridge) await removeGroupDevice(request, bridge, message);
      return bridge !== undefined;
    default:
      return false;
  }
}

function handleInScope(request: ClientRequest, message: AdmittedMessage) {
  switch (message.type) {
    case "document:update":
      return updateDocument(request, message);
    case "presence:update":
      return updatePresence(request, message);
    case "note:auto-delete":
      return requestAutoDelete(request, message);
    case "history:restore":
      return restoreHistoryEntry(request, message);
    case "history:archive":
      return archiveHistoryEntry(request, message);
    case "history:delete":
      return deleteHistoryEntry(request, message);
    case "device:name":
      return nameConnection(request, message);
    case "device:rename":
      return renameDevice(request, message);
    case "device:remove":
      return removeDevice(request, message);
  }
}
