import type { AssetClientMessage, ClientMessage, HelloMessage, PingMessage } from "@vantorel/protocol";
import { settleStandalone } from "../group/ensureGroupBridge.js";
import type { ApplicationConnection } from "../model/connection.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { RelayState } from "../relayState.js";
import { sendError } from "../rooms/broadcast.js";
import { answerError, type ClientRequest, type MessageOf } from "./clientRequest.js";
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
type RoomMessage = Exclude<AdmittedMessage, AssetClientMessage>;
type Handle<Message, Result> = (request: ClientRequest, message: Message) => Result;
type Handler<Message> = Handle<Message, void | Promise<void>>;

/**
 * Other computers may change the room as well: it takes the change together with its group, or not at all. Only then the
 * client reads the sentence that the change returns.
 */
const shared =
  <Message>(change: Handle<Message, string | undefined> | Handle<Message, void>): Handler<Message> =>
  async (request, message) => {
    const { relay, room } = request;
    const sentence = await runInMutationScope(relay, room, () => change(request, message));
    if (sentence) answerError(request, sentence);
  };

const handlers: { readonly [Type in RoomMessage["type"]]: Handler<MessageOf<Type>> } = {
  "document:update": shared(updateDocument),
  "presence:update": shared(updatePresence),
  "note:auto-delete": shared(requestAutoDelete),
  "history:restore": shared(restoreHistoryEntry),
  "history:archive": shared(archiveHistoryEntry),
  "history:delete": shared(deleteHistoryEntry),
  "device:name": shared(nameConnection),
  // The members of a group are the group's own.
  "device:rename": (request, message) =>
    request.room.sharing
      ? renameGroupMember(request, request.room.sharing.bridge, message)
      : renameDevice(request, message),
  "device:remove": (request, message) =>
    request.room.sharing
      ? removeGroupDevice(request, request.room.sharing.bridge, message)
      : removeDevice(request, message),
  // Another device may take its time to answer, and nobody's letters wait for that.
  "device:removal-check": (request, message) => void checkRemoval(request, message),
  "pairing:invite": invite,
  "mobile:peers:request": sendMobilePeers,
  "group:bootstrap:request": sendGroupBootstrap,
  "group:join": joinGroup,
  "group:manual:decision": decideManualPairing,
  "group:manual:cancel": cancelGroupJoin,
};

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

  await settleStandalone(relay, room);
  const bridge = room.sharing?.bridge;
  const request: ClientRequest = { relay, connection, room, clientId };
  if (bridge && !isStillInGroup(request, bridge)) {
    sendError(socket, "invalid_message", "This device was removed from the group.");
    return socket.close(4002, "Device removed");
  }
  if (isAssetMessage(message)) return relay.assets.handleMessage(connection, message);
  // Under each type lies the handler of that type, which the compiler can't follow here.
  const handle = handlers[message.type] as Handler<RoomMessage>;
  await handle(request, message);
}

function isStillInGroup({ room, clientId }: ClientRequest, { node }: GroupSyncBridge): boolean {
  const deviceId = room.clients.get(clientId)?.deviceId;
  return deviceId === undefined || node.view.group.members.some((member) => member.deviceId === deviceId);
}

const isAssetMessage = (message: AdmittedMessage): message is AssetClientMessage =>
  message.type.startsWith("asset:");
