import type { LiveDocument, RelayErrorCode, RelayMessage, RoomPeer, RoomSnapshot } from "@vantorel/protocol";
import { findKeptTexts } from "../merging/findKeptTexts.js";
import type { ApplicationSocket } from "../model/applicationSocket.js";
import type { Outgoing } from "../model/backlog.js";
import { encodeDocument } from "../model/encodedDocument.js";
import type { RelayRoom, RoomConnection } from "../model/room.js";
import { submitterOf } from "./members.js";
import { tellRestOfHistory } from "./messageSpace.js";
import { deliver, forgetWaitingNews } from "./outbox.js";

const write = (message: RelayMessage) => Buffer.from(JSON.stringify(message));

/** The message for clients of the room; its document is the room's text of it. */
const prepare = (room: RelayRoom, message: RelayMessage): Outgoing => ({
  message,
  write(whole) {
    if (!("document" in whole)) return write(whole);
    const { document, ...envelope } = whole;
    return Buffer.concat([
      Buffer.from(`${JSON.stringify(envelope).slice(0, -1)},"document":`),
      encodeDocument(room, document),
      Buffer.from("}"),
    ]);
  },
  addKeptTexts: (whole, shown) => addKeptTexts(room, whole, shown),
});

function addKeptTexts(room: RelayRoom, message: RelayMessage, shown: LiveDocument | undefined): RelayMessage {
  // Who catches up may get it while the room has a next one already, which waits for the group: nobody knows its letters then.
  if (message.type !== "document:updated" || message.document !== room.document) return message;
  const { document, updatedBy } = message;
  const author = shown ? undefined : room.clients.get(updatedBy);
  const known = shown
    ? { document: shown, letters: new Map(), originVersion: shown.version }
    : author && room.submissions.get(submitterOf(author));
  const keptTexts = known ? findKeptTexts(document, room.textHistory, known) : [];
  return keptTexts.length > 0 ? { ...message, keptTexts } : message;
}

/** Sends a message to one client; a socket that isn't open gets nothing. */
export const send = (socket: ApplicationSocket, message: RelayMessage): void =>
  deliver(socket, { message, write });

/** Tells a client everything about its room, whatever it knew before. */
export function sendSnapshot(socket: ApplicationSocket, room: RelayRoom, snapshot: RoomSnapshot): void {
  forgetWaitingNews(socket);
  deliver(socket, prepare(room, socket.sharedDocuments ? { ...snapshot, sharesDocuments: true } : snapshot));
  for (const message of tellRestOfHistory(room, snapshot.autoDeletedNotes)) send(socket, message);
}

export const sendError = (socket: ApplicationSocket, code: RelayErrorCode, message: string): void =>
  send(socket, { type: "error", code, message });

/**
 * Sends messages to every client of the room, or holds them back while a change waits for the group. What belongs
 * together should go together: a write to the network takes longer than all else that a keystroke needs here.
 */
export function broadcast(room: RelayRoom, ...messages: RelayMessage[]): void {
  const held = room.sharing?.heldMessages;
  if (held) {
    held.push(...messages);
    return;
  }
  if (room.clients.size === 0) return;
  const prepared = messages.map((message) => prepare(room, message));
  for (const [clientId, { socket }] of findReceivers(room, messages))
    for (const message of prepared) deliver(socket, message, clientId);
}

/**
 * All clients that have their snapshot. Who made the change comes last: it's on that screen already, and each write takes its
 * time.
 */
function findReceivers(
  { clients }: RelayRoom,
  messages: readonly RelayMessage[],
): [string, RoomConnection][] {
  const isAuthor = (clientId: string) =>
    messages.some((message) => message.type === "document:updated" && message.updatedBy === clientId);
  return [...clients]
    .filter(([, { isEntering }]) => !isEntering)
    .sort(([left], [right]) => Number(isAuthor(left)) - Number(isAuthor(right)));
}

/** Copies of everybody that the room's clients should see: its connections, then members that the mesh reports. */
export function getPeers(room: RelayRoom): RoomPeer[] {
  const peers = [...room.clients.values()].map(({ peer }) => ({ ...peer }));
  // A window beside the main one doesn't stand for its device.
  const visible = new Set(peers.filter((peer) => peer.clientRole !== "auxiliary").map(identityOf));
  const online = room.sharing?.bridge.onlinePeers ?? [];
  return [...peers, ...online.filter((peer) => !visible.has(identityOf(peer))).map((peer) => ({ ...peer }))];
}

const identityOf = ({ deviceId, clientId }: RoomPeer) => deviceId || clientId;
