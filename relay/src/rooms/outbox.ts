import type { LiveDocument, RelayMessage } from "@vantorel/protocol";
import {
  type ApplicationSocket,
  MESSAGE_OVERHEAD_BYTES,
  SOCKET_OPEN,
} from "../services/applicationSocket.js";

/** What a client may leave unread until the next message waits here, where something newer can take its place. */
const FAR_BEHIND_BYTES = 1024 * 1024;

/**
 * What may wait for one client: four of the largest messages. A client that falls further behind is cut off; it comes
 * back to a fresh snapshot instead of filling the memory.
 */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

const TEXT = { binary: false } as const;

/** A message as it is sent, written once for all its receivers. */
export interface Encoded {
  readonly text: Buffer;
  /** Of a change of the room's document. */
  readonly news?: DocumentNews;
}

type Envelope = Omit<Extract<RelayMessage, { type: "document:updated" }>, "document">;

interface DocumentNews {
  readonly envelope: Envelope;
  /** JSON in UTF-8. */
  readonly document: Buffer;
  /** What that says. */
  readonly value: LiveDocument;
}

/** What waits for a client that is far behind. */
interface Outbox {
  clientId?: string | undefined;
  /** Of a document only its envelope: it is sent as it is by then. */
  waiting: (Buffer | Envelope)[];
  waitingBytes: number;
  newest?: DocumentNews;
}

const outboxes = new WeakMap<ApplicationSocket, Outbox>();

const answers = new WeakMap<ApplicationSocket, LiveDocument>();

/**
 * The document with which the client's newest change was confirmed. Its next one may begin from that however many others
 * have come since, so this outlives the versions that the room keeps.
 */
export const findLastAnswer = (socket: ApplicationSocket): LiveDocument | undefined => answers.get(socket);

/**
 * Sends a message in its turn; a socket that isn't open gets nothing. Who is far behind gets of all that others changed
 * in the document only the newest, but every confirmation of its own changes, since it counts them.
 */
export function deliver(socket: ApplicationSocket, { text, news }: Encoded, clientId?: string): void {
  if (socket.readyState !== SOCKET_OPEN) return;
  const outbox = outboxes.get(socket);
  const isOwn = ({ updatedBy }: Envelope) => updatedBy === clientId;
  if (!outbox) {
    if (news && isOwn(news.envelope)) answers.set(socket, news.value);
    transmit(socket, text);
    return;
  }
  if (news) {
    if (!isOwn(news.envelope))
      outbox.waiting = outbox.waiting.filter((item) => Buffer.isBuffer(item) || isOwn(item));
    outbox.newest = news;
    outbox.clientId = clientId;
    outbox.waiting.push(news.envelope);
  } else {
    outbox.waiting.push(text);
    outbox.waitingBytes += text.length;
  }
  if (outbox.waitingBytes + outbox.waiting.length * MESSAGE_OVERHEAD_BYTES <= MAX_WAITING_BYTES) return;
  outboxes.delete(socket);
  socket.terminate();
}

/** Drops the documents that wait: with the snapshot that follows, the client begins anew. */
export function forgetWaitingNews(socket: ApplicationSocket): void {
  answers.delete(socket);
  const outbox = outboxes.get(socket);
  if (outbox) outbox.waiting = outbox.waiting.filter((item) => Buffer.isBuffer(item));
}

export const encodeWithDocument = (envelope: object, document: Buffer): Buffer =>
  Buffer.concat([
    Buffer.from(`${JSON.stringify(envelope).slice(0, -1)},"document":`),
    document,
    Buffer.from("}"),
  ]);

function transmit(socket: ApplicationSocket, text: Buffer): void {
  const isFarBehind = socket.bufferedAmount + text.length >= FAR_BEHIND_BYTES;
  if (isFarBehind && !outboxes.has(socket)) outboxes.set(socket, { waiting: [], waitingBytes: 0 });
  socket.send(text, TEXT, isFarBehind ? () => catchUp(socket) : undefined);
}

/** Sends what waits, as far as the client has read. */
function catchUp(socket: ApplicationSocket): void {
  const outbox = outboxes.get(socket);
  while (outbox && socket.readyState === SOCKET_OPEN && socket.bufferedAmount < FAR_BEHIND_BYTES) {
    const item = outbox.waiting.shift();
    if (!item) {
      outboxes.delete(socket);
      return;
    }
    if (Buffer.isBuffer(item)) {
      outbox.waitingBytes -= item.length;
      transmit(socket, item);
    } else {
      const { envelope, document, value } = outbox.newest!;
      const { updatedBy, transient } = item;
      if (updatedBy === outbox.clientId) answers.set(socket, value);
      transmit(socket, encodeWithDocument({ ...envelope, updatedBy, transient }, document));
    }
  }
}
