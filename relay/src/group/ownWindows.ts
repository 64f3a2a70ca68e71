import type { PendingManualPairing } from "@vantorel/protocol";
import { deviceCredentialMatches } from "../model/credentials.js";
import type { RelayRoom, RoomConnection } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { send } from "../rooms/broadcast.js";

/** The device that this installation's own windows have in the room; undefined when that isn't known. */
export function findLocalDeviceId({ options }: RelayState, room: RelayRoom): string | undefined {
  const { groupSync, secureTransport } = options;
  const installation = groupSync?.localDeviceCredential ?? secureTransport?.localBootstrap?.initiatorDeviceId;
  // The windows give themselves an id. What they have in common with the installation is its credential.
  const enrolled = room.group.members.find(({ deviceId }) =>
    deviceCredentialMatches(installation, room.deviceCredentials.get(deviceId)),
  );
  return room.sharing?.bridge.localDeviceId ?? enrolled?.deviceId ?? installation;
}

/** The windows of a device in a room, with its pin board. */
export const windowsOf = (room: RelayRoom, deviceId: string): RoomConnection[] =>
  [...room.clients.values()].filter((client) => client.deviceId === deviceId);

/** The main windows of a device in a room; pairing concerns nobody else. */
export const primaryConnectionsOf = (room: RelayRoom, deviceId: string): RoomConnection[] =>
  windowsOf(room, deviceId).filter(({ clientRole }) => clientRole === "primary");

/** Nobody comes in any more by the invitation to the group that the desktop shows; its window draws another. */
export function retractGroupInvite(room: RelayRoom, localDeviceId: string): void {
  const inviteCode = room.sharing?.inviteCode;
  if (!room.sharing || inviteCode === undefined) return;
  room.sharing.inviteCode = undefined;
  for (const { socket } of primaryConnectionsOf(room, localDeviceId))
    send(socket, { type: "pairing:invite:ready", inviteCode, accepted: false });
}

/** Asks the user about a six-digit pairing, in whichever room the desktop's main window is; null ends it. */
export function announceManualPairing(relay: RelayState, pending: PendingManualPairing | null): void {
  for (const room of relay.rooms.values()) {
    const deviceId = findLocalDeviceId(relay, room);
    if (deviceId === undefined) continue;
    for (const { socket } of primaryConnectionsOf(room, deviceId))
      send(socket, { type: "group:manual:request", pending });
  }
}
