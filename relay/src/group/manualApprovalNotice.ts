import type { PendingManualPairing } from "@vantorel/protocol";
import type { RelayState } from "../relayState.js";
import { send } from "../rooms/broadcast.js";
import type { RelayRoom } from "../rooms/room.js";
import { primaryConnectionsOf } from "./bridgeCallbacks.js";

/** The device that this installation's own windows have in the room; undefined when that isn't known. */
export const findLocalDeviceId = ({ options }: RelayState, room: RelayRoom): string | undefined =>
  room.meshBridge?.localDeviceId ?? options.secureTransport?.localBootstrap?.initiatorDeviceId;

/** Asks the user about a six-digit pairing, in whichever room the desktop's main window is; null ends it. */
export function announceManualPairing(relay: RelayState, pending: PendingManualPairing | null): void {
  for (const room of relay.rooms.values()) {
    const deviceId = findLocalDeviceId(relay, room);
    if (deviceId === undefined) continue;
    for (const { socket } of primaryConnectionsOf(room, deviceId))
      send(socket, { type: "group:manual:request", pending });
  }
}
