import { type HelloMessage, MAX_GROUP_DEVICES, type PairingGroupMember } from "@vantorel/protocol";
import { countAsset } from "../assets/usage.js";
import { SOCKET_OPEN } from "../model/applicationSocket.js";
import type { ApplicationConnection } from "../model/connection.js";
import { deviceCredentialMatches } from "../model/credentials.js";
import { type Refusal, refuse } from "../model/refusal.js";
import type { RelayPairingInvite, RelayRoom, RoomConnection } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast, getPeers, send, sendError, sendSnapshot } from "../rooms/broadcast.js";
import { changeRoom, scheduleAutoDelete } from "../rooms/changeRoom.js";
import { describeRoom } from "../rooms/describeRoom.js";
import { findMember } from "../rooms/members.js";
import { acquireRoomMutationBarrier } from "../rooms/mutationBarrier.js";
import { endPairingInvite, removePairingInvitesForRoom } from "../rooms/pairingInvites.js";
import { persistNow } from "../state/persistence.js";
import { type ConsolidationCommit, commitDesktopShadowConsolidations } from "./commit.js";

/** The desktop that a phone has just paired with, in the room where it stands alone. */
interface InvitedDesktop {
  room: RelayRoom;
  member: PairingGroupMember;
  credentialHash: string;
}

const PAIRED_ELSEWHERE = refuse(
  "device_already_connected",
  "This phone is already paired with another Vantorel group. Pairing was left unchanged.",
);
const GROUP_IS_FULL = refuse(
  "device_limit_reached",
  "This Vantorel group already has its maximum of 5 devices.",
);
const NOT_SAFE = refuse(
  "device_already_connected",
  "Vantorel could not safely restore this computer to the existing group. Pairing was left unchanged.",
);
const NOT_NOW = refuse(
  "device_already_connected",
  "Vantorel could not safely restore this computer right now. Pairing was left unchanged.",
);
const NOT_PRESERVED = refuse(
  "device_already_connected",
  "Vantorel could not safely preserve this computer before restoring it. Pairing was left unchanged.",
);

/**
 * Brings a desktop that was removed from the phone's group back into it, when that is what the phone's hello asks for:
 * a phone may only be in one group. "refused": the phone has its error. "restored": the connection points at the
 * phone's room.
 */
export async function restorePreviouslyPairedDesktopGroup(
  relay: RelayState,
  connection: ApplicationConnection,
  hello: HelloMessage,
  invite: RelayPairingInvite | undefined,
): Promise<"notApplicable" | "refused" | "restored"> {
  const { room, socket } = connection;
  const { deviceId, deviceCredential } = hello;
  const isNewlyInvited = room !== undefined && invite !== undefined && invite.roomCode === room.code;
  if (!isNewlyInvited || deviceId === undefined || deviceId !== socket.secureDeviceId) return "notApplicable";
  const existing = [...relay.rooms.values()].filter(
    (other) =>
      other !== room &&
      findMember(other, deviceId) &&
      deviceCredentialMatches(deviceCredential, other.deviceCredentials.get(deviceId)),
  );
  if (existing.length === 0) return "notApplicable";

  const plan = planRestore(connection, hello, room, invite, existing);
  const refusal = "refusal" in plan ? plan : await restore(relay, connection, hello, invite, plan);
  if (!refusal) return "restored";
  rejectCrossRoomPairing(relay, connection, hello, invite, refusal);
  return "refused";
}

/** Decides whether the desktop can come back into the phone's room, without changing anything. */
function planRestore(
  { socket }: ApplicationConnection,
  hello: HelloMessage,
  room: RelayRoom,
  { ownerClientId }: RelayPairingInvite,
  existing: readonly RelayRoom[],
): Refusal | { phoneRoom: RelayRoom; desktop: InvitedDesktop } {
  const owner = room.clients.get(ownerClientId);
  const hasJustPaired =
    socket.securePairingHelloCode === hello.code && socket.securePairingDurableRoomCode === room.code;
  const [phoneRoom, ...others] = existing;
  const [member, ...otherMembers] = room.group.members;
  if (!owner || !isOpenDesktop(owner) || !hasJustPaired || !phoneRoom || others.length > 0)
    return PAIRED_ELSEWHERE;

  const { deviceId } = owner;
  const wasRemovedThere =
    phoneRoom.revokedDeviceIds.has(deviceId) &&
    !findMember(phoneRoom, deviceId) &&
    !phoneRoom.deviceCredentials.has(deviceId);
  const standsAlone =
    member?.deviceId === deviceId &&
    otherMembers.length === 0 &&
    [...room.clients.values()].every((client) => client.deviceId === deviceId);
  if (!wasRemovedThere || !standsAlone) return PAIRED_ELSEWHERE;
  if (phoneRoom.group.members.length >= MAX_GROUP_DEVICES) return GROUP_IS_FULL;

  const credentialHash = room.deviceCredentials.get(deviceId);
  const collides = [...room.clients.keys()].some((clientId) => phoneRoom.clients.has(clientId));
  // A room that follows a group shows only what that agrees on, and the bridge can't come along to another room: the
  // desktop would be locked out with its next hello. It gets new members through its group's own invitations.
  const followsGroup = room.sharing !== undefined || phoneRoom.sharing !== undefined;
  if (!credentialHash || collides || followsGroup) return NOT_SAFE;
  return { phoneRoom, desktop: { room, member, credentialHash } };
}

const isOpenDesktop = ({ clientRole, peer, socket }: RoomConnection) =>
  clientRole === "primary" && peer.deviceKind === "desktop" && socket.readyState === SOCKET_OPEN;

/** Merges the desktop's room into the phone's and moves its windows over; null when that has worked. */
async function restore(
  relay: RelayState,
  connection: ApplicationConnection,
  hello: HelloMessage,
  invite: RelayPairingInvite,
  { phoneRoom, desktop }: { phoneRoom: RelayRoom; desktop: InvitedDesktop },
): Promise<Refusal | null> {
  const rooms = [phoneRoom, desktop.room];
  const codes = rooms.map((room) => room.code);
  let release: () => void;
  try {
    release = acquireRoomMutationBarrier(relay.roomMutationBarriers, codes);
  } catch {
    return NOT_NOW;
  }
  const owner = desktop.room.clients.get(invite.ownerClientId)!;
  const moved = [...desktop.room.clients.values()];
  try {
    for (const room of rooms) clearTimeout(room.autoClearTimer);
    if (codes.some((code) => relay.assets.isWritingTo(code))) return abandon();
    const restoredAt = relay.options.now();
    const commit = await commitDesktopShadowConsolidations(
      relay.rooms,
      [{ canonical: phoneRoom, shadows: [desktop.room] }],
      relay.assetStore,
      {
        prepare: (merged) => prepareRestoredDesktopRoom(merged, desktop, restoredAt),
        preserveIndependentVisiblePins: true,
      },
    );
    moveDesktop(relay, connection, phoneRoom, desktop.room, commit);
    // The phone forgets its invitation, so no power cut may part the two again.
    await persistNow(relay);
  } catch {
    return abandon();
  } finally {
    release();
  }

  for (const { socket, assetToken } of moved)
    sendSnapshot(socket, phoneRoom, describeRoom(relay, phoneRoom, assetToken));
  send(owner.socket, { type: "pairing:invite:ready", inviteCode: hello.code, accepted: false });
  const updatedBy = hello.deviceId!;
  broadcast(phoneRoom, { type: "group:updated", group: phoneRoom.group, updatedBy });
  broadcast(phoneRoom, { type: "peers:updated", peers: getPeers(phoneRoom) });
  return null;

  function abandon(): Refusal {
    for (const room of rooms) scheduleAutoDelete(relay, room);
    return NOT_PRESERVED;
  }
}

/** Makes the desktop a member of the merged room again; its windows were revoked with it and come back too. */
export function prepareRestoredDesktopRoom(
  merged: RelayRoom,
  { room, member, credentialHash }: InvitedDesktop,
  restoredAt: number,
): RelayRoom {
  const { deviceId } = member;
  if (findMember(merged, deviceId))
    throw new Error("The restored desktop is already an active canonical member.");
  const { group, deviceCredentials, revokedDeviceIds } = merged;
  return {
    ...merged,
    group: {
      ...group,
      revision: group.revision + 1,
      members: [...group.members, { ...member, pairedAt: restoredAt }],
    },
    deviceCredentials: new Map(deviceCredentials).set(deviceId, credentialHash),
    revokedDeviceIds: new Set([...revokedDeviceIds].filter((id) => id !== deviceId && !room.clients.has(id))),
    lastActiveAt: restoredAt,
  };
}

/** Without a wait, so the disk learns of all this at once: from here on the desktop's own room is no more. */
function moveDesktop(
  relay: RelayState,
  connection: ApplicationConnection,
  phoneRoom: RelayRoom,
  desktopRoom: RelayRoom,
  { rooms, copiedAssets }: ConsolidationCommit,
): void {
  applyCommittedRoomState(relay, phoneRoom, rooms.get(phoneRoom.code)!);
  for (const { destinationRoomCode, source } of copiedAssets)
    countAsset(relay.assetStore.usage, destinationRoomCode, source.metadata.assetId, source.metadata.size);
  for (const [clientId, client] of desktopRoom.clients) {
    phoneRoom.clients.set(clientId, client);
    client.relocateToRoom(phoneRoom);
  }
  removePairingInvitesForRoom(relay.pairingInvites, desktopRoom.code);
  relay.rooms.delete(desktopRoom.code);
  connection.room = phoneRoom;
}

/** Takes over the merged room. Connections, timers and the bridge are the live room's: they went on meanwhile. */
export function applyCommittedRoomState(relay: RelayState, live: RelayRoom, committed: RelayRoom): void {
  changeRoom(relay, live, {
    document: committed.document,
    documentHistory: committed.documentHistory,
    autoDeletedNotes: committed.autoDeletedNotes,
    consumedHistoryIds: committed.consumedHistoryIds,
    deletedPinIds: committed.deletedPinIds,
    protectedRestoredPins: committed.protectedRestoredPins,
  });
  live.group = committed.group;
  live.deviceCredentials = committed.deviceCredentials;
  live.revokedDeviceIds = committed.revokedDeviceIds;
  live.lastActiveAt = committed.lastActiveAt;
}

/** A refused phone has used its invite up, and the desktop stops showing it. */
function rejectCrossRoomPairing(
  relay: RelayState,
  { socket }: ApplicationConnection,
  { code: inviteCode }: HelloMessage,
  invite: RelayPairingInvite,
  refusal: Refusal,
): void {
  if (relay.pairingInvites.get(inviteCode) === invite) endPairingInvite(relay, inviteCode);
  sendError(socket, refusal.refusal, refusal.message);
}
