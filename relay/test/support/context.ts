/*
 * Sets up relay state, rooms and clients in memory, so that relay functions can be called
 * directly. The state holds a map of rooms, and a room holds a map of connections, each with a
 * fake socket in place of a network. What the relay sends is parsed at once and kept on that
 * socket, where tests read it.
 */
import type { RelayMessage } from "@vantorel/protocol";
import { createRelayState } from "../../src/lifecycle/createRelayState.js";
import { type ApplicationSocket, SOCKET_OPEN } from "../../src/model/applicationSocket.js";
import { type RelayServerOptions, resolveRelayOptions } from "../../src/model/options.js";
import type { RelayRoom, RoomConnection } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import { createAssetTransfers } from "../../src/transfers/transfers.js";
import { readRelayMessage } from "./relay.js";

/** What a relay knows, without its server. */
export const createTestState = (options: RelayServerOptions): Promise<RelayState> =>
  createRelayState(resolveRelayOptions(options), { createAssetTransfers }, 0);

export function addRoom({ rooms, options }: RelayState, more: Partial<RelayRoom> = {}): RelayRoom {
  const room = { ...createRoom("123456", [], options.now()), ...more };
  // Built after `more` is applied, so that the history matches the final document: with one of
  // version 7 it holds 7 alone. A `documentHistory` within `more` is therefore replaced.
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

  /**
   * Throws inside the relay's own call when windows would not accept the message. Each message is
   * read with fresh shared documents, so nothing carries over from an earlier one.
   */
  send(text: Buffer) {
    this.received.push(readRelayMessage(text.toString()));
  }
  close(...end: [number?, string?]) {
    // Differs from open, and that is all it has to tell. No close event follows, as `on` drops its
    // listeners.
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
    // Changes the connection alone; the client maps of both rooms stay as they are.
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
  // A second client with the same id takes the place of the first, whose socket stays open.
  room.clients.set(clientId, connection);
  return { socket, connection };
}
