import type { PairingGroupMember } from "@vantorel/protocol";
import type { SecurePeerRecord } from "@vantorel/protocol/v2";
import { SOCKET_OPEN } from "../model/applicationSocket.js";
import { deviceCredentialMatches, hashDeviceCredential } from "../model/credentials.js";
import type { RelayRoom, RoomConnection } from "../model/room.js";

export const findMember = (room: RelayRoom, deviceId: string): PairingGroupMember | undefined =>
  room.group.members.find((member) => member.deviceId === deviceId);

/** Whether the device is a member of any room. */
export const isEnrolledDevice = (rooms: ReadonlyMap<string, RelayRoom>, deviceId: string): boolean =>
  [...rooms.values()].some((room) => findMember(room, deviceId) !== undefined);

/**
 * Whether no room has let in a device that has paired. Rooms that came after that tell nothing: the former ones may be
 * lost, and the device brings its group back.
 */
export const isStranger = (
  rooms: ReadonlyMap<string, RelayRoom>,
  { deviceId, createdAt }: Pick<SecurePeerRecord, "deviceId" | "createdAt">,
): boolean =>
  !isEnrolledDevice(rooms, deviceId) &&
  [...rooms.values()].some(({ group }) => group.members.some(({ pairedAt }) => pairedAt <= createdAt));

/** Whether any room knows a desktop by this id. */
export const isDesktopDevice = (rooms: ReadonlyMap<string, RelayRoom>, deviceId: string): boolean =>
  [...rooms.values()].some(
    (room) =>
      room.sharing?.bridge.localDeviceId === deviceId || findMember(room, deviceId)?.deviceKind === "desktop",
  );

function replaceMembers(room: RelayRoom, members: PairingGroupMember[]): true {
  room.group = { ...room.group, revision: room.group.revision + 1, members };
  return true;
}

/**
 * Adds a device to the group. A member keeps its name and time of pairing; only its kind follows. Returns
 * whether the group changed.
 */
export function enrollGroupMember(room: RelayRoom, member: PairingGroupMember): boolean {
  const { members } = room.group;
  const known = findMember(room, member.deviceId);
  if (!known) return replaceMembers(room, [...members, member]);
  if (known.deviceKind === member.deviceKind) return false;
  const updated = { ...known, deviceKind: member.deviceKind };
  return replaceMembers(
    room,
    members.map((other) => (other === known ? updated : other)),
  );
}

/** Returns whether the group changed. */
export function updateGroupMemberName(room: RelayRoom, deviceId: string, deviceName: string): boolean {
  const known = findMember(room, deviceId);
  if (!known || known.deviceName === deviceName) return false;
  return replaceMembers(
    room,
    room.group.members.map((other) => (other === known ? { ...known, deviceName } : other)),
  );
}

export function removeGroupMember(room: RelayRoom, deviceId: string): { changed: boolean } {
  if (!findMember(room, deviceId)) return { changed: false };
  const changed = replaceMembers(
    room,
    room.group.members.filter((member) => member.deviceId !== deviceId),
  );
  return { changed };
}

export function setCredential(room: RelayRoom, deviceId: string, credential: string): void {
  room.deviceCredentials = new Map(room.deviceCredentials).set(deviceId, hashDeviceCredential(credential));
}

/** Destroys the device's credential; only a fresh pairing lets it back in. */
export function permanentlyRevokeDeviceState(room: RelayRoom, deviceId: string): void {
  room.deviceCredentials = new Map([...room.deviceCredentials].filter(([id]) => id !== deviceId));
  room.submissions = new Map([...room.submissions].filter(([, last]) => last.deviceId !== deviceId));
  revoke(room, deviceId);
}

/** Keeps devices or clients out of the room. */
export function revoke(room: RelayRoom, ...ids: readonly string[]): void {
  room.revokedDeviceIds = new Set([...room.revokedDeviceIds, ...ids]);
}

/** Lets them in again. Returns whether any was kept out. */
export function readmit(room: RelayRoom, ids: Iterable<string>): boolean {
  const revoked = new Set(room.revokedDeviceIds);
  for (const id of ids) revoked.delete(id);
  if (revoked.size === room.revokedDeviceIds.size) return false;
  room.revokedDeviceIds = revoked;
  return true;
}

/** The device's connections under their client ids. */
export const findConnections = ({ clients }: RelayRoom, deviceId: string): [string, RoomConnection][] =>
  [...clients].filter(([, client]) => client.deviceId === deviceId);

/** Takes a connection of a removed device out of the room and closes it. */
export function disconnectRemoved(room: RelayRoom, clientId: string, { socket }: RoomConnection): void {
  room.clients.delete(clientId);
  socket.close(4002, "Device removed");
}

const isLivePrimary = ({ clientRole, socket }: RoomConnection) =>
  clientRole === "primary" && socket.readyState === SOCKET_OPEN;

export const hasActivePrimaryMember = (room: RelayRoom): boolean =>
  [...room.clients.values()].some(isLivePrimary);

/** The open main connection of a device; there is at most one. */
export const getLivePrimaryDevice = (room: RelayRoom, deviceId: string): RoomConnection | undefined =>
  [...room.clients.values()].find((client) => client.deviceId === deviceId && isLivePrimary(client));

/** The room's connection under this client id, as long as it is on this very socket. */
export function findOwnConnection(
  room: RelayRoom | undefined,
  clientId: string | undefined,
  socket: RoomConnection["socket"],
): RoomConnection | undefined {
  const client = clientId === undefined ? undefined : room?.clients.get(clientId);
  return client?.socket === socket ? client : undefined;
}

/**
 * The name under which a room remembers what a client has submitted. A client id is no secret: a phone could pass for a window
 * by it, and counts as the device that it has proven to be.
 */
export const submitterOf = ({ socket, peer }: RoomConnection): string =>
  socket.secureDeviceId === undefined ? peer.clientId : `phone ${socket.secureDeviceId}`;

/**
 * The room in which a desktop is enrolled with this credential, a shared one before its rooms of one; the
 * requested room when there is none. A conflict when the choice isn't clear.
 */
export function resolveAuthenticatedDesktopRoom(
  rooms: ReadonlyMap<string, RelayRoom>,
  requested: RelayRoom | undefined,
  deviceId: string,
  credential: string,
): { room?: RelayRoom; conflict: boolean } {
  const authenticated = [...rooms.values()].filter(
    (room) =>
      findMember(room, deviceId) && deviceCredentialMatches(credential, room.deviceCredentials.get(deviceId)),
  );
  if (authenticated.length === 0) return { room: requested, conflict: false };
  const shared = authenticated.filter((room) => room.group.members.length > 1);
  const [room, ...others] = shared.length === 1 ? shared : authenticated;
  return others.length > 0 ? { conflict: true } : { room, conflict: false };
}
