import type { RelayMessage } from "@vantorel/protocol";
import { createAssetTransfers } from "../../src/assets/transfers.js";
import { createAutoDelete } from "../../src/autoDelete/createAutoDelete.js";
import { createDesktopRestore } from "../../src/consolidation/restoreDesktop.js";
import type { RelayContext } from "../../src/context.js";
import { openStoredState } from "../../src/lifecycle/openStoredState.js";
import { type RelayServerOptions, resolveRelayOptions } from "../../src/options.js";
import { createDeviceRemoval } from "../../src/removal/createDeviceRemoval.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import type { RelayRoom, RoomConnection } from "../../src/rooms/room.js";
import { type ApplicationSocket, SOCKET_OPEN } from "../../src/services/applicationSocket.js";
import { createPersistence } from "../../src/state/persistenceQueue.js";
import { readRelayMessage } from "./relay.js";

/** A relay without its server: its state and all that changes it. */
export async function createTestContext(options: RelayServerOptions): Promise<RelayContext> {
  const resolved = resolveRelayOptions(options);
  const context = {
    options: resolved,
    ...(await openStoredState(resolved)),
    pairingInvites: new Map(),
    roomMutationBarriers: new Map(),
    closing: false,
  } as unknown as RelayContext;
  Object.assign(
    context,
    await createPersistence(context),
    createAutoDelete(context),
    createDeviceRemoval(context),
    createDesktopRestore(context),
    { assets: createAssetTransfers(context) },
  );
  return context;
}

export function addRoom({ rooms, options }: RelayContext, more: Partial<RelayRoom> = {}): RelayRoom {
  const room = { ...createRoom("123456", [], options.now()), ...more };
  room.documentHistory = new Map([[room.document.version, room.document]]);
  rooms.set(room.code, room);
  return room;
}

/** A socket that keeps what it is sent. */
export class FakeSocket {
  readyState = SOCKET_OPEN;
  bufferedAmount = 0;
  readonly received: RelayMessage[] = [];
  /** Code and reason, once it was closed. */
  closed: [number?, string?] | undefined;

  send(text: Buffer) {
    this.received.push(readRelayMessage(text.toString()));
  }
  close(...end: [number?, string?]) {
    this.readyState = SOCKET_OPEN + 1;
    this.closed = end;
  }
  ping() {}
  terminate() {}
  on() {}

  get types() {
    return this.received.map(({ type }) => type);
  }
}

/** Puts a client into the room as its admission does. */
export function addClient(
  room: RelayRoom,
  clientId: string,
  deviceId: string,
  more: { deviceKind?: "desktop" | "mobile"; clientRole?: "primary" | "auxiliary" } = {},
) {
  const { deviceKind = "desktop", clientRole = "primary" } = more;
  const socket = new FakeSocket();
  const connection: RoomConnection & { room: RelayRoom } = {
    room,
    socket: socket as unknown as ApplicationSocket,
    assetToken: `token-${clientId}`,
    deviceId,
    clientRole,
    lastSeenAt: 0,
    relocateToRoom(target) {
      connection.room = target;
    },
    peer: {
      clientId,
      deviceId,
      clientRole,
      deviceKind,
      deviceName: clientId,
      appActive: true,
      isEditing: false,
    },
  };
  room.clients.set(clientId, connection);
  return { socket, connection };
}
