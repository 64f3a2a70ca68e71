import type { LiveDocument, RelayErrorCode, RelayMessage, RoomPeer } from "@vantorel/protocol";
import { type ApplicationSocket, SOCKET_OPEN } from "../services/applicationSocket.js";
import { encodeDocument } from "./encodedDocument.js";
import type { RelayRoom } from "./room.js";

/**
 * What one client may leave unread: four of the largest messages. A client that falls further behind is cut off;
 * it comes back to a fresh snapshot instead of filling the memory.
 */
const MAX_BUFFERED_BYTES = 64 * 1024 * 1024;

const TEXT = { binary: false } as const;

function deliver(socket: ApplicationSocket, text: Buffer): void {
  if (socket.readyState !== SOCKET_OPEN) return;
  if (socket.bufferedAmount > MAX_BUFFERED_BYTES) socket.terminate();
  else socket.send(text, TEXT);
}

/** The message as JSON, its document from the room's text of it. */
function encode(room: RelayRoom, message: RelayMessage): Buffer {
  if (!("document" in message)) return Buffer.from(JSON.stringify(message));
  const { document, ...rest } = message;
  const text = JSON.stringify(rest);
  return Buffer.concat([
    Buffer.from(`${text.slice(0, -1)},"document":`),
    encodeDocument(room, document as LiveDocument),
    Buffer.from("}"),
  ]);
}

/** Sends a message to one client; a socket that isn't open gets nothing. */
export const send = (socket: ApplicationSocket, message: RelayMessage): void =>
  deliver(socket, Buffer.from(JSON.stringify(message)));

/** The same for a message that carries a document of the room. */
export const sendFromRoom = (socket: ApplicationSocket, room: RelayRoom, message: RelayMessage): void =>
  deliver(socket, encode(room, message));

export const sendError = (socket: ApplicationSocket, code: RelayErrorCode, message: string): void =>
  send(socket, { type: "error", code, message });

/** One answer for a wrong code and for too many of them, so that neither tells anything. */
export const sendPairingUnavailable = (socket: ApplicationSocket): void =>
  sendError(socket, "room_not_found", "No device found or incorrect code.");

/**
 * Sends messages to every client of the room, or holds them back while a change waits for the group. What belongs
 * together should go together: a write to the network takes longer than all else that a keystroke needs here.
 */
export function broadcast(room: RelayRoom, ...messages: RelayMessage[]): void {
  if (room.meshBroadcasts) {
    room.meshBroadcasts.push(...messages);
    return;
  }
  if (room.clients.size === 0) return;
  const texts = messages.map((message) => encode(room, message));
  for (const { socket, transport } of room.clients.values()) {
    transport?.cork?.();
    for (const text of texts) deliver(socket, text);
    transport?.uncork?.();
  }
}

/** Copies of everybody that the room's clients should see: its connections, then members that the mesh reports. */
export function getPeers(room: RelayRoom): RoomPeer[] {
  const peers = [...room.clients.values()].map(({ peer }) => ({ ...peer }));
  // A window beside the main one doesn't stand for its device.
  const visible = new Set(peers.filter((peer) => peer.clientRole !== "auxiliary").map(identityOf));
  const online = room.meshBridge?.onlinePeers ?? [];
  return [...peers, ...online.filter((peer) => !visible.has(identityOf(peer))).map((peer) => ({ ...peer }))];
}

const identityOf = ({ deviceId, clientId }: RoomPeer) => deviceId || clientId;
