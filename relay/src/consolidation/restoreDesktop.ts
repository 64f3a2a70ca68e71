import { type HelloMessage, MAX_GROUP_DEVICES, type PairingGroupMember } from "@vantorel/protocol";
import { countAsset } from "../assets/usage.js";
import type { ApplicationConnection } from "../connection/connectionState.js";
import { type Refusal, refuse } from "../connection/helloRules.js";
import { describeRoom } from "../connection/snapshot.js";
import type { DesktopRestoreOperations, RelayContext } from "../context.js";
import { broadcast, getPeers, send, sendError, sendFromRoom } from "../rooms/broadcast.js";
import { deviceCredentialMatches } from "../rooms/credentials.js";
import { findMember } from "../rooms/members.js";
import { acquireRoomMutationBarrier } from "../rooms/mutationBarrier.js";
import { removePairingInvitesForRoom } from "../rooms/pairingInvites.js";
import type { RelayPairingInvite, RelayRoom, RoomConnection } from "../rooms/room.js";
import { SOCKET_OPEN } from "../services/applicationSocket.js";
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

/** A phone may only be in one group. It brings a desktop back into it that was removed from there before. */
export const createDesktopRestore = (context: RelayContext): DesktopRestoreOperations => ({
  async restorePreviouslyPairedDesktopGroup(connection, hello, invite) {
    const { room, socket } = connection;
    const { deviceId, deviceCredential } = hello;
    const isNewlyInvited = room !== undefined && invite !== undefined && invite.roomCode === room.code;
    if (!isNewlyInvited || deviceId === undefined || deviceId !== socket.secureDeviceId)
      return "notApplicable";
    const existing = [...context.rooms.values()].filter(
      (other) =>
        other !== room &&
        findMember(other, deviceId) &&
        deviceCredentialMatches(deviceCredential, other.deviceCredentials.get(deviceId)),
    );
    if (existing.length === 0) return "notApplicable";

    const plan = planRestore(connection, hello, room, invite, existing);
    const refusal = "refusal" in plan ? plan : await restore(context, connection, hello, invite, plan);
    if (!refusal) return "restored";
    rejectCrossRoomPairing(context, connection, hello, invite, refusal);
    return "refused";
  },
});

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
  const followsGroup = room.meshBridge !== undefined || phoneRoom.meshBridge !== undefined;
  if (!credentialHash || collides || followsGroup) return NOT_SAFE;
  return { phoneRoom, desktop: { room, member, credentialHash } };
}

const isOpenDesktop = ({ clientRole, peer, socket }: RoomConnection) =>
  clientRole === "primary" && peer.deviceKind === "desktop" && socket.readyState === SOCKET_OPEN;

/** Merges the desktop's room into the phone's and moves its windows over; null when that has worked. */
async function restore(
  context: RelayContext,
  connection: ApplicationConnection,
  hello: HelloMessage,
  invite: RelayPairingInvite,
  { phoneRoom, desktop }: { phoneRoom: RelayRoom; desktop: InvitedDesktop },
): Promise<Refusal | null> {
  const rooms = [phoneRoom, desktop.room];
  const codes = rooms.map((room) => room.code);
  let release: () => void;
  try {
    release = acquireRoomMutationBarrier(context.roomMutationBarriers, codes);
  } catch {
    return NOT_NOW;
  }
  const endDeferral = context.beginDesktopShadowPersistence();
  const owner = desktop.room.clients.get(invite.ownerClientId)!;
  const moved = [...desktop.room.clients.values()];
  try {
    for (const room of rooms) clearTimeout(room.autoClearTimer);
    if (codes.some((code) => context.assets.isWritingTo(code))) return abandon();
    const restoredAt = context.options.now();
    await commitDesktopShadowConsolidations(
      context.rooms,
      [{ canonical: phoneRoom, shadows: [desktop.room] }],
      context.options.stateFile,
      context.assetStore,
      {
        prepare: (merged) => prepareRestoredDesktopRoom(merged, desktop, restoredAt),
        serialize: context.enqueuePersistenceOperation,
        onDurable: (commit) => moveDesktop(context, connection, phoneRoom, desktop.room, commit),
        preserveIndependentVisiblePins: true,
      },
    );
  } catch {
    return abandon();
  } finally {
    endDeferral();
    release();
  }

  for (const { socket, assetToken } of moved)
    sendFromRoom(socket, phoneRoom, {
      type: "snapshot",
      ...describeRoom(context, phoneRoom, assetToken),
    });
  send(owner.socket, { type: "pairing:invite:ready", inviteCode: hello.code, accepted: false });
  const updatedBy = hello.deviceId!;
  broadcast(phoneRoom, { type: "group:updated", group: phoneRoom.group, updatedBy });
  broadcast(phoneRoom, { type: "peers:updated", peers: getPeers(phoneRoom) });
  return null;

  function abandon(): Refusal {
    for (const room of rooms) context.scheduleAutoDelete(room);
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

/** Runs once the merged room is stored, without a wait: from here on the desktop's own room is no more. */
function moveDesktop(
  context: RelayContext,
  connection: ApplicationConnection,
  phoneRoom: RelayRoom,
  desktopRoom: RelayRoom,
  { rooms, copiedAssets }: ConsolidationCommit,
): void {
  applyCommittedRoomState(phoneRoom, rooms.get(phoneRoom.code)!);
  for (const { destinationRoomCode, source } of copiedAssets)
    countAsset(context.assetStore.usage, destinationRoomCode, source.metadata.assetId, source.metadata.size);
  for (const [clientId, client] of desktopRoom.clients) {
    phoneRoom.clients.set(clientId, client);
    client.relocateToRoom(phoneRoom);
  }
  removePairingInvitesForRoom(context.pairingInvites, desktopRoom.code);
  context.rooms.delete(desktopRoom.code);
  connection.room = phoneRoom;
  context.scheduleAutoDelete(phoneRoom);
}

/** Takes over what was stored. Connections, timers and the bridge are the live room's: they went on meanwhile. */
export function applyCommittedRoomState(live: RelayRoom, committed: RelayRoom): void {
  live.group = committed.group;
  live.deviceCredentials = committed.deviceCredentials;
  live.document = committed.document;
  live.documentHistory = committed.documentHistory;
  live.autoDeletedNotes = committed.autoDeletedNotes;
  live.consumedHistoryIds = committed.consumedHistoryIds;
  live.deletedPinIds = committed.deletedPinIds;
  live.protectedRestoredPins = committed.protectedRestoredPins;
  live.revokedDeviceIds = committed.revokedDeviceIds;
  live.lastActiveAt = committed.lastActiveAt;
}

/** A refused phone has used its invite up, and the desktop stops showing it. */
function rejectCrossRoomPairing(
  context: RelayContext,
  { socket }: ApplicationConnection,
  { code: inviteCode }: HelloMessage,
  invite: RelayPairingInvite,
  refusal: Refusal,
): void {
  if (context.pairingInvites.get(inviteCode) === invite) {
    context.pairingInvites.delete(inviteCode);
    const owner = context.rooms.get(invite.roomCode)?.clients.get(invite.ownerClientId);
    if (owner) send(owner.socket, { type: "pairing:invite:ready", inviteCode, accepted: false });
  }
  sendError(socket, refusal.refusal, refusal.message);
}
