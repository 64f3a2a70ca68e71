/*
 * Takes a client from its first message into a room, or answers with a refusal. The hello passes
 * through the block check, the search for its room, a possible restoring of an earlier desktop
 * group and the refusal rules; only then is the room changed, in one step without a wait. Opening
 * the group may wait again, so the new entry is marked as entering until its snapshot goes out.
 * The other clients hear of the newcomer last. A refused device that came over a secure session
 * and is enrolled nowhere may lose its peer entry as well.
 */
import { type HelloMessage, SharedDocuments } from "@vantorel/protocol";
import { restorePreviouslyPairedDesktopGroup } from "../consolidation/restoreDesktop.js";
import { openGroupOfWindow } from "../group/ensureGroupBridge.js";
import { type ApplicationSocket, SOCKET_OPEN } from "../model/applicationSocket.js";
import type { ApplicationConnection } from "../model/connection.js";
import { constantTimeEqual, createAssetToken } from "../model/credentials.js";
import { type Refusal, refuse } from "../model/refusal.js";
import type { RelayRoom, RoomConnection } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast, getPeers, send, sendError, sendSnapshot } from "../rooms/broadcast.js";
import { describeRoom } from "../rooms/describeRoom.js";
import { enrollGroupMember, findMember, isEnrolledDevice, readmit, setCredential } from "../rooms/members.js";
import { endPairingInvite } from "../rooms/pairingInvites.js";
import { schedulePersistence } from "../state/persistence.js";
import { isHelloBlocked, resolveClientRole, resolveHelloRoom } from "./helloRoom.js";
import {
  findHelloRefusal,
  type HelloClaim,
  PAIRING_UNAVAILABLE,
  PIN_BOARD_DEVICE_NAME,
} from "./helloRules.js";

/** Admits the connection to the room that its hello leads to, or tells it why not and leaves it waiting. */
export async function admitHello(
  relay: RelayState,
  connection: ApplicationConnection,
  hello: HelloMessage,
): Promise<void> {
  const { socket } = connection;
  const isBlocked = isHelloBlocked(relay, connection);
  const refusal = isBlocked ? PAIRING_UNAVAILABLE : await admit(relay, connection, hello);
  if (!refusal) return;
  sendError(socket, refusal.refusal, refusal.message);
  // A blocked hello has not been examined, so it must not cost the device its peer entry. It
  // carries the same refusal as a room that can't be found, and with a securePairingHelloCode it
  // would otherwise count as useless.
  if (!isBlocked) endUselessPairing(relay, socket, refusal);
}

/** A phone that no room has let in would come in by itself later, when nobody thinks of it any more. */
function endUselessPairing(relay: RelayState, socket: ApplicationSocket, refusal: Refusal): void {
  const { secureDeviceId, securePairingHelloCode } = socket;
  // After a lost state file the room is there again as soon as its window is.
  const isRoomAway = refusal === PAIRING_UNAVAILABLE && securePairingHelloCode === undefined;
  // Three cases are left alone: a room that may come back, a socket without a secure identity,
  // which has no peer to remove, and a device that is still enrolled in a room.
  if (isRoomAway || secureDeviceId === undefined || isEnrolledDevice(relay.rooms, secureDeviceId)) return;
  relay.secureGateway?.removePeer(secureDeviceId).catch(() => {});
  socket.close(4002, "Device removed");
}

/**
 * Null means only that nothing is left to report: the client is in, its socket has closed, or the
 * restoring ended in "refused".
 */
async function admit(
  relay: RelayState,
  connection: ApplicationConnection,
  hello: HelloMessage,
): Promise<Refusal | null> {
  const { socket } = connection;
  const role = resolveClientRole(hello.clientRole, hello.deviceName);
  const isPinBoard = hello.deviceKind === "desktop" && hello.deviceName === PIN_BOARD_DEVICE_NAME;
  if (role === "auxiliary" && !isPinBoard)
    return refuse("invalid_message", "Only the desktop Pin Board can use an auxiliary session.");
  // A socket may have closed while its hello waited; nobody would ever take its entry out of the room again.
  if (socket.readyState !== SOCKET_OPEN) return null;
  const found = resolveHelloRoom(relay, connection, hello, role);
  if ("refusal" in found) return found;

  const invite = hello.deviceKind === "mobile" ? relay.pairingInvites.get(hello.code) : undefined;
  const restore =
    hello.deviceKind === "mobile"
      ? await restorePreviouslyPairedDesktopGroup(relay, connection, hello, invite)
      : "notApplicable";
  if (restore === "refused" || socket.readyState !== SOCKET_OPEN) return null;

  // Read after the wait above: a room that the connection has by now goes before the one found
  // earlier.
  const room = connection.room ?? found;
  // The invite has to lead to the very room that is entered. Its expiry is judged after the wait:
  // one that ends at 5,000 is fresh at 4,999 and no longer at 5,000.
  const isInvited = invite?.roomCode === room.code;
  const claim: HelloClaim = {
    hello,
    socket,
    role,
    deviceId: hello.deviceId ?? hello.clientId,
    isInvited,
    hasFreshInvite: isInvited && invite.expiresAt > relay.options.now(),
    isRestored: restore === "restored",
  };
  const refusal = findHelloRefusal(room, claim);
  if (refusal) return refusal;

  // Nothing waits between the last look at the socket and this call, so the socket registered here
  // is still open.
  const { client, hasNewGroup, isStored } = enterRoom(relay, connection, room, claim);
  const groupFailure = isLocalDesktop(relay, claim)
    ? await openGroupOfWindow(relay, room, claim.deviceId)
    : undefined;
  // Before anybody hears of it: what is reported must outlive the process.
  if (isStored) schedulePersistence(relay);
  welcome(relay, room, client);
  // A group that fails to open doesn't undo the admission; the client has its snapshot and learns
  // of the failure after it.
  if (groupFailure !== undefined) sendError(socket, "invalid_message", groupFailure);
  // Spent only now, so a refused hello leaves the invite in place for another try.
  if (role === "primary" && isInvited) endPairingInvite(relay, hello.code);
  broadcast(room, { type: "peers:updated", peers: getPeers(room) });
  if (hasNewGroup)
    broadcast(room, { type: "group:updated", group: room.group, updatedBy: client.peer.clientId });
  return null;
}

/** Enrols the device and registers its connection, without a wait: nothing here can be half done. */
function enterRoom(
  relay: RelayState,
  connection: ApplicationConnection,
  room: RelayRoom,
  claim: HelloClaim,
): { client: RoomConnection; hasNewGroup: boolean; isStored: boolean } {
  const { hello, socket, role, deviceId } = claim;
  const now = relay.options.now();
  const isPrimary = role === "primary";

  // The room keeps one connection per client id. Without this close, the former socket would stay
  // open with no entry in the room.
  const replaced = room.clients.get(hello.clientId)?.socket;
  if (replaced && replaced !== socket && replaced.readyState === SOCKET_OPEN)
    replaced.close(4001, "Connection replaced");

  const wasRevoked = readmit(room, [deviceId, hello.clientId]);

  const { deviceKind, deviceName } = hello;
  // Comes before the peer is built, because a primary session's device name is read back from its
  // group member, with the hello's name as the fallback.
  const hasNewGroup =
    isPrimary && enrollGroupMember(room, { deviceId, deviceKind, deviceName, pairedAt: now });
  // A credential already stored is not overwritten, and an auxiliary session stores none.
  const isNewCredential = isPrimary && !room.deviceCredentials.has(deviceId);
  if (isNewCredential) setCredential(room, deviceId, hello.deviceCredential!);

  const isMainDesktop = isPrimary && deviceKind === "desktop";
  const client: RoomConnection = {
    socket,
    assetToken: createAssetToken(),
    deviceId,
    clientRole: role,
    auxiliaryToken: isMainDesktop ? hello.auxiliaryToken : undefined,
    isEntering: true,
    lastSeenAt: now,
    // The room must change on the ApplicationConnection too: later messages and the clean-up at
    // close read it there.
    relocateToRoom(target) {
      connection.room = target;
      connection.acceptedCode = target.code;
    },
    peer: {
      clientId: hello.clientId,
      deviceId,
      clientRole: role,
      deviceKind,
      deviceName: (isPrimary && findMember(room, deviceId)?.deviceName) || deviceName,
      appActive: deviceKind === "desktop",
      isEditing: false,
    },
  };
  // From here on a second hello is turned away, and the hello timer would no longer close the
  // socket.
  connection.clientId = hello.clientId;
  connection.acceptedCode = room.code;
  connection.acceptedPairingInviteCodeAlias =
    isMainDesktop && hello.code !== room.code ? hello.code : undefined;
  room.clients.set(hello.clientId, client);
  room.lastActiveAt = now;
  clearTimeout(connection.helloTimer);
  // Both ends keep what they share: with a few letters, a paired phone could have the relay keep gigabytes.
  if (hello.sharesDocuments && socket.secureDeviceId === undefined)
    socket.sharedDocuments = new SharedDocuments();
  return { client, hasNewGroup, isStored: hasNewGroup || wasRevoked || isNewCredential };
}

/** The main window of this very installation, which alone joins its room to the group. */
const isLocalDesktop = ({ options }: RelayState, { hello, role, socket }: HelloClaim): boolean =>
  options.groupSync !== undefined &&
  role === "primary" &&
  hello.deviceKind === "desktop" &&
  socket.secureDeviceId === undefined &&
  constantTimeEqual(hello.deviceCredential ?? "", options.groupSync.localDeviceCredential);

function welcome(relay: RelayState, room: RelayRoom, client: RoomConnection): void {
  const { socket, deviceId, assetToken } = client;
  const bridge = room.sharing?.bridge;
  client.isEntering = false;
  sendSnapshot(socket, room, {
    sandboxPairingRequired: bridge?.sandboxPairingRequired ?? false,
    sandboxDocumentImport: bridge?.sandboxDocumentImport,
    unsharedReason: room.unsharedReason,
    ...describeRoom(relay, room, assetToken),
  });
  // The claimed device id alone is not enough; it must equal the identity of the secure session. A
  // local socket has none and gets no bootstrap.
  const bootstrap = socket.secureDeviceId === deviceId ? bridge?.bootstrapFor(deviceId) : undefined;
  if (bootstrap) send(socket, { type: "group:bootstrap", ...bootstrap });
}
