import {
  type ClientRole,
  type HelloMessage,
  MAX_GROUP_DEVICES,
  MAX_REVOKED_DEVICE_IDS_PER_HELLO,
} from "@vantorel/protocol";
import { type ApplicationSocket, SOCKET_OPEN } from "../model/applicationSocket.js";
import { constantTimeEqual, deviceCredentialMatches } from "../model/credentials.js";
import { type Refusal, refuse } from "../model/refusal.js";
import type { RelayRoom } from "../model/room.js";
import { findMember, getLivePrimaryDevice } from "../rooms/members.js";

/** Connections of one room: five devices, each with a spare. */
export const MAX_LIVE_CONNECTIONS = 10;
export const MAX_CLIENT_IDENTIFIER_LENGTH = 128;

/** The name that the desktop's second window gives itself. */
export const PIN_BOARD_DEVICE_NAME = "Windows Pin Board";

/** A hello with all that its admission has found out about it. */
export interface HelloClaim {
  readonly hello: HelloMessage;
  readonly socket: ApplicationSocket;
  readonly role: ClientRole;
  readonly deviceId: string;
  /** The code's invite names this room, expired or not. */
  readonly isInvited: boolean;
  /** It does, and hasn't expired. */
  readonly hasFreshInvite: boolean;
  /** A desktop has just been brought back into this phone's group. */
  readonly isRestored: boolean;
}

/** One answer for a wrong code and for too many of them, so that neither tells anything. */
export const PAIRING_UNAVAILABLE = refuse("room_not_found", "No device found or incorrect code.");

const NO_MEMBER = refuse(
  "device_removed",
  "This device was removed from Vantorel. Scan a fresh pairing code to reconnect it.",
);

export const hasBoundedHelloIdentifiers = ({ clientId, deviceId, revokedDeviceIds }: HelloMessage): boolean =>
  [clientId, deviceId ?? "", ...(revokedDeviceIds ?? [])].every(
    (id) => id.length <= MAX_CLIENT_IDENTIFIER_LENGTH,
  ) && (revokedDeviceIds?.length ?? 0) <= MAX_REVOKED_DEVICE_IDS_PER_HELLO;

/**
 * Whether the client was removed from the room. Its device may have come back since by another way than a hello, as
 * through its group or with its phone; then the ids under which its windows were removed with it mean nothing.
 */
export const isRevoked = (room: RelayRoom, claim: HelloClaim): boolean =>
  room.revokedDeviceIds.has(claim.deviceId) ||
  (room.revokedDeviceIds.has(claim.hello.clientId) && !isEnrolled(room, claim));

/** Its main window has vouched for a second window, or it would have been refused before. */
const isEnrolled = (room: RelayRoom, { deviceId, hello, role }: HelloClaim): boolean =>
  role === "auxiliary" ||
  (findMember(room, deviceId) !== undefined &&
    deviceCredentialMatches(hello.deviceCredential, room.deviceCredentials.get(deviceId)));

/** Why the room doesn't take this client, in the order in which clients are told; null when it does. */
export function findHelloRefusal(room: RelayRoom, claim: HelloClaim): Refusal | null {
  return (
    (claim.role === "auxiliary" ? checkAuxiliaryToken(room, claim) : null) ??
    checkRevocation(room, claim) ??
    (claim.role === "primary" ? checkPrimaryDevice(room, claim) : null) ??
    checkConnection(room, claim)
  );
}

function checkAuxiliaryToken(room: RelayRoom, { hello, deviceId }: HelloClaim): Refusal | null {
  const expected = getLivePrimaryDevice(room, deviceId)?.auxiliaryToken;
  if (expected && hello.auxiliaryToken && constantTimeEqual(hello.auxiliaryToken, expected)) return null;
  return refuse("invalid_message", "An auxiliary window requires authorization from its primary device.");
}

function checkRevocation(room: RelayRoom, claim: HelloClaim): Refusal | null {
  return !isRevoked(room, claim) || (claim.hello.reauthorize && claim.hasFreshInvite) ? null : NO_MEMBER;
}

function checkPrimaryDevice(room: RelayRoom, claim: HelloClaim): Refusal | null {
  const { hello, deviceId, socket } = claim;
  const storedHash = room.deviceCredentials.get(deviceId);
  const isMember = findMember(room, deviceId) !== undefined;
  const isProven = deviceCredentialMatches(hello.deviceCredential, storedHash);

  if (hello.deviceKind === "mobile" && claim.isInvited && isMember && !isRevoked(room, claim)) {
    const isReconnect =
      claim.hasFreshInvite && hello.reauthorize && socket.secureDeviceId === deviceId && isProven;
    if (!claim.isRestored && !isReconnect)
      return refuse("device_already_connected", "This device is already paired with Vantorel.");
  }
  // Only the group takes members in. Here the phone would get all notes, and be thrown out at its first word.
  if (hello.deviceKind === "mobile" && !isMember && room.sharing) return NO_MEMBER;
  if (hello.deviceCredential === undefined)
    return refuse("invalid_message", "A primary device credential is required.");
  if (storedHash !== undefined && !isProven)
    return refuse(
      "device_already_connected",
      "That physical device identity belongs to another installation.",
    );
  if (storedHash === undefined && isMember)
    return refuse(
      "device_removed",
      "This legacy device must be removed and paired again before it can reconnect securely.",
    );
  const live = [...room.clients].find(
    ([clientId, client]) =>
      clientId !== hello.clientId &&
      client.deviceId === deviceId &&
      client.clientRole === "primary" &&
      client.socket.readyState === SOCKET_OPEN,
  );
  if (live)
    return refuse(
      "device_already_connected",
      "That physical device already has an active primary connection.",
    );
  if (!isMember && room.group.members.length >= MAX_GROUP_DEVICES)
    return refuse("device_limit_reached", "This Vantorel group already has its maximum of 5 devices.");
  return null;
}

function checkConnection(room: RelayRoom, { hello, deviceId, socket }: HelloClaim): Refusal | null {
  const known = room.clients.get(hello.clientId);
  if (!known)
    return room.clients.size < MAX_LIVE_CONNECTIONS
      ? null
      : refuse("room_full", "This room already has the maximum number of devices.");
  // Only a device itself may take over its connection: a client id is no secret. For the same reason a phone may have the
  // one of a window that was away.
  const isSameDevice = known.deviceId === deviceId && known.peer.deviceKind === hello.deviceKind;
  const isOfWindow = socket.secureDeviceId === undefined && known.socket.secureDeviceId !== undefined;
  if (isSameDevice || isOfWindow || known.socket === socket || known.socket.readyState !== SOCKET_OPEN)
    return null;
  return refuse("device_already_connected", "This device is already connected.");
}
