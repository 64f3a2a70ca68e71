import { type RelayMessage, rememberEach } from "@vantorel/protocol";
import {
  type ApplicationSocket,
  MESSAGE_OVERHEAD_BYTES,
  SOCKET_OPEN,
  type Transport,
} from "../model/applicationSocket.js";
import type { Notice, Outgoing } from "../model/backlog.js";
import { noteChanges } from "../state/persistence.js";

/** What a client may leave unread until the next message waits here, where something newer can take its place. */
const FAR_BEHIND_BYTES = 1024 * 1024;

/**
 * What may wait for one client: four of the largest messages. A client that falls further behind is cut off; it comes
 * back to a fresh snapshot instead of filling the memory.
 */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

const TEXT = { binary: false } as const;

/** Messages that tell all there is of something: a newer one says what an older one does. */
const TOPICS = {
  "document:updated": "document",
  "history:updated": "history",
  "history:archived": "history",
  "history:deleted": "history",
} as const;

const isNews = (message: RelayMessage): message is Extract<RelayMessage, { type: keyof typeof TOPICS }> =>
  Object.hasOwn(TOPICS, message.type);

/** Once for all receivers. Windows that share documents are told less. */
const writeWhole = rememberEach(({ message, write }: Outgoing) => write(message));

/** The whole message of a client. Throws where it builds on a document that it wasn't sent. */
export function readShared(socket: ApplicationSocket, value: unknown): unknown {
  const message = socket.sharedDocuments?.read(value) ?? value;
  catchUp(socket);
  return message;
}

/**
 * Sends a message in its turn; a socket that isn't open gets nothing. Who is far behind gets of all that others changed
 * in the document and the history only the newest, but every confirmation of its own changes, since it counts them.
 */
export function deliver(socket: ApplicationSocket, outgoing: Outgoing, clientId?: string): void {
  if (socket.readyState !== SOCKET_OPEN) return;
  const { message } = outgoing;
  const isOwn = clientId !== undefined && "updatedBy" in message && message.updatedBy === clientId;
  const { backlog } = socket;
  if (!backlog) {
    transmit(socket, outgoing, isOwn);
    return;
  }
  if (isNews(message)) {
    const topic = TOPICS[message.type];
    const { type, updatedBy, transient, historyId }: Partial<Notice["cause"]> = message;
    if (!isOwn)
      backlog.waiting = backlog.waiting.filter(
        (item) => "message" in item || item.isOwn || item.topic !== topic,
      );
    backlog.newest[topic] = outgoing;
    backlog.waiting.push({ topic, isOwn, cause: { type, updatedBy, transient, historyId } });
  } else {
    backlog.waiting.push(outgoing);
    backlog.waitingBytes += writeWhole(outgoing).length;
  }
  if (backlog.waitingBytes + backlog.waiting.length * MESSAGE_OVERHEAD_BYTES <= MAX_WAITING_BYTES) return;
  socket.backlog = undefined;
  socket.terminate();
}

/** Drops the news that wait: with the snapshot that follows, the client begins anew. */
export function forgetWaitingNews(socket: ApplicationSocket): void {
  socket.lastAnswer = undefined;
  const { backlog } = socket;
  if (backlog) backlog.waiting = backlog.waiting.filter((item) => "message" in item);
}

function transmit(socket: ApplicationSocket, outgoing: Outgoing, isOwn = false): void {
  holdBack(socket);
  const { message, addKeptTexts = () => message } = outgoing;
  if (isOwn && message.type === "document:updated") socket.lastAnswer = message.document;
  const shared = "document" in message ? socket.sharedDocuments : undefined;
  const told = shared?.write(addKeptTexts(message, isOwn ? undefined : shared.newest)) ?? message;
  const text = told === message ? writeWhole(outgoing) : Buffer.from(JSON.stringify(told));
  shared?.add(message);
  const isBehind = isFarBehind(socket, text.length);
  if (isBehind) socket.backlog ??= { waiting: [], waitingBytes: 0, newest: {} };
  socket.send(text, TEXT, isBehind ? () => catchUp(socket) : undefined);
}

const corked = new Set<Transport>();

/**
 * What a client gets until the relay has handled all that it has read leaves in one write, after the disk has what it tells. Of
 * letters that come together that is all their answers; a single one waits for nothing.
 */
function holdBack({ transport }: ApplicationSocket): void {
  if (!transport?.cork) noteChanges();
  else if (!corked.has(transport)) {
    if (corked.size === 0) process.nextTick(letGo);
    corked.add(transport);
    transport.cork();
  }
}

function letGo(): void {
  noteChanges();
  const transports = [...corked];
  corked.clear();
  for (const transport of transports) transport.uncork?.();
}

const isFarBehind = (socket: ApplicationSocket, nextBytes = 0): boolean =>
  socket.bufferedAmount + nextBytes >= FAR_BEHIND_BYTES || socket.sharedDocuments?.isFull === true;

/** Sends what waits, as far as the client has read. */
function catchUp(socket: ApplicationSocket): void {
  const { backlog } = socket;
  while (backlog && socket.readyState === SOCKET_OPEN && !isFarBehind(socket)) {
    const item = backlog.waiting.shift();
    if (!item) {
      socket.backlog = undefined;
      return;
    }
    if ("message" in item) {
      backlog.waitingBytes -= writeWhole(item).length;
      transmit(socket, item);
    } else {
      const newest = backlog.newest[item.topic]!;
      const message = { ...newest.message, ...item.cause } as RelayMessage;
      transmit(socket, { ...newest, message }, item.isOwn);
    }
  }
}
