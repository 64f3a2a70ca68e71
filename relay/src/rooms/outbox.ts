import { type LiveDocument, type RelayMessage, rememberEach, SharedDocuments } from "@vantorel/protocol";
import { type ApplicationSocket, MESSAGE_OVERHEAD_BYTES, SOCKET_OPEN } from "../model/applicationSocket.js";

/** What a client may leave unread until the next message waits here, where something newer can take its place. */
const FAR_BEHIND_BYTES = 1024 * 1024;

/**
 * What may wait for one client: four of the largest messages. A client that falls further behind is cut off; it comes
 * back to a fresh snapshot instead of filling the memory.
 */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

const TEXT = { binary: false } as const;

/** A message for one or several clients. */
export interface Outgoing<Message extends RelayMessage = RelayMessage> {
  readonly message: Message;
  /** The JSON text of such a message, in UTF-8. */
  write(message: RelayMessage): Buffer;
}

/** Messages that tell all there is of something: a newer one says what an older one does. */
const TOPICS = {
  "document:updated": "document",
  "history:updated": "history",
  "history:archived": "history",
  "history:deleted": "history",
} as const;

type News = Extract<RelayMessage, { type: keyof typeof TOPICS }>;
type Topic = (typeof TOPICS)[News["type"]];

const isNews = (outgoing: Outgoing): outgoing is Outgoing<News> =>
  Object.hasOwn(TOPICS, outgoing.message.type);

/** Of a change only what it was and who made it: what came of it is told as it is by then. */
interface Notice {
  readonly topic: Topic;
  readonly isOwn: boolean;
  readonly cause: Readonly<Record<"type" | "updatedBy" | "transient" | "historyId", unknown>>;
}

function noticeOf(message: News, isOwn: boolean): Notice {
  const { type, updatedBy, transient, historyId }: Partial<Notice["cause"]> = message;
  return { topic: TOPICS[message.type], isOwn, cause: { type, updatedBy, transient, historyId } };
}

/** Once for all receivers. Windows that share documents are told less. */
const writeWhole = rememberEach(({ message, write }: Outgoing) => write(message));

/** What waits for a client that is far behind. */
interface Outbox {
  waiting: (Outgoing | Notice)[];
  waitingBytes: number;
  readonly newest: Partial<Record<Topic, Outgoing<News>>>;
}

const outboxes = new WeakMap<ApplicationSocket, Outbox>();

const answers = new WeakMap<ApplicationSocket, LiveDocument>();

/**
 * The document with which the client's newest change was confirmed. Its next one may begin from that however many others
 * have come since, so this outlives the versions that the room keeps.
 */
export const findLastAnswer = (socket: ApplicationSocket): LiveDocument | undefined => answers.get(socket);

const sharing = new WeakMap<ApplicationSocket, SharedDocuments>();

/** The client has said that it reads differences. Its next message is to be a snapshot. */
export const shareDocuments = (socket: ApplicationSocket) => sharing.set(socket, new SharedDocuments());

export const isSharing = (socket: ApplicationSocket): boolean => sharing.has(socket);

/** The whole message of a client. Throws where it builds on a document that it wasn't sent. */
export function readShared(socket: ApplicationSocket, value: unknown): unknown {
  const message = sharing.get(socket)?.read(value) ?? value;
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
  const outbox = outboxes.get(socket);
  if (!outbox) {
    transmit(socket, outgoing, isOwn);
    return;
  }
  if (isNews(outgoing)) {
    const notice = noticeOf(outgoing.message, isOwn);
    const { topic } = notice;
    if (!isOwn)
      outbox.waiting = outbox.waiting.filter(
        (item) => "message" in item || item.isOwn || item.topic !== topic,
      );
    outbox.newest[topic] = outgoing;
    outbox.waiting.push(notice);
  } else {
    outbox.waiting.push(outgoing);
    outbox.waitingBytes += writeWhole(outgoing).length;
  }
  if (outbox.waitingBytes + outbox.waiting.length * MESSAGE_OVERHEAD_BYTES <= MAX_WAITING_BYTES) return;
  outboxes.delete(socket);
  socket.terminate();
}

/** Drops the news that wait: with the snapshot that follows, the client begins anew. */
export function forgetWaitingNews(socket: ApplicationSocket): void {
  answers.delete(socket);
  const outbox = outboxes.get(socket);
  if (outbox) outbox.waiting = outbox.waiting.filter((item) => "message" in item);
}

function transmit(socket: ApplicationSocket, outgoing: Outgoing, isOwn = false): void {
  const { message } = outgoing;
  if (isOwn && message.type === "document:updated") answers.set(socket, message.document);
  const shared = "document" in message ? sharing.get(socket) : undefined;
  const told = shared?.write(message) ?? message;
  const text = told === message ? writeWhole(outgoing) : Buffer.from(JSON.stringify(told));
  shared?.add(message);
  const isBehind = isFarBehind(socket, text.length);
  if (isBehind && !outboxes.has(socket)) outboxes.set(socket, { waiting: [], waitingBytes: 0, newest: {} });
  socket.send(text, TEXT, isBehind ? () => catchUp(socket) : undefined);
}

const isFarBehind = (socket: ApplicationSocket, nextBytes = 0): boolean =>
  socket.bufferedAmount + nextBytes >= FAR_BEHIND_BYTES || sharing.get(socket)?.isFull === true;

/** Sends what waits, as far as the client has read. */
function catchUp(socket: ApplicationSocket): void {
  const outbox = outboxes.get(socket);
  while (outbox && socket.readyState === SOCKET_OPEN && !isFarBehind(socket)) {
    const item = outbox.waiting.shift();
    if (!item) {
      outboxes.delete(socket);
      return;
    }
    if ("message" in item) {
      outbox.waitingBytes -= writeWhole(item).length;
      transmit(socket, item);
    } else {
      const { message, write } = outbox.newest[item.topic]!;
      transmit(socket, { message: { ...message, ...item.cause } as News, write }, item.isOwn);
    }
  }
}
