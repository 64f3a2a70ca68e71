/*
 * Lets tests upload and download attachments by handing messages straight to the relay's asset
 * handler. AssetClient joins a room with a fake socket, and send adds the room and client to a
 * message before the relay gets it. Replies gather in the socket's received list, from which next
 * takes them by type, waiting if there is none yet. upload and download run a whole transfer on
 * top of these two, while start and sendChunk allow a test to stop halfway.
 */
import { createHash, randomBytes } from "node:crypto";
import { readdir, readlink } from "node:fs/promises";
import { join } from "node:path";
import {
  type AssetClientMessage,
  type AssetRelayMessage,
  countAssetChunks,
  isClientMessage,
  SECURE_ASSET_CHUNK_BYTES,
  type WithoutEnvelope,
} from "@vantorel/protocol";
import type { ApplicationConnection } from "../../src/model/connection.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { addClient, type FakeSocket } from "./context.js";

type Outgoing = WithoutEnvelope<AssetClientMessage>;
type ReplyOf<Type extends AssetRelayMessage["type"]> = Extract<AssetRelayMessage, { type: Type }>;

export const sha256 = (content: Buffer): string => createHash("sha256").update(content).digest("hex");

/** Bytes that begin no known format. */
export const createContent = (length: number): Buffer => {
  const content = randomBytes(length);
  if (length > 0) content[0] = 0x7e;
  return content;
};

/** What this process holds open in a folder. */
export async function listOpenFiles(folder: string): Promise<string[]> {
  // This list exists on Linux; where it can't be read, the result is empty. A descriptor may also
  // close before its link is read, and then counts as no path.
  const open = await readdir("/proc/self/fd").catch(() => []);
  const paths = await Promise.all(open.map((name) => readlink(join("/proc/self/fd", name)).catch(() => "")));
  return paths.filter((path) => path.startsWith(folder));
}

/** A client of a room that moves attachments, without a network between it and the relay. */
export class AssetClient {
  readonly socket: FakeSocket;
  readonly #connection: ApplicationConnection;
  #waiting: (() => void)[] = [];

  constructor(
    readonly relay: RelayState,
    readonly room: RelayRoom,
    readonly clientId = "client",
    deviceId = `device-${clientId}`,
  ) {
    const { socket } = addClient(room, clientId, deviceId);
    this.socket = socket;
    this.#connection = { socket, room, clientId } as unknown as ApplicationConnection;
    const receive = socket.send.bind(socket);
    socket.send = (text) => {
      receive(text);
      // Wakes all who wait, since any of them may want this message. The list is emptied first, so
      // those who find nothing can join it again for the next one.
      for (const look of this.#waiting.splice(0)) look();
    };
  }

  send(message: Outgoing): void {
    const whole = { ...message, code: this.room.code, clientId: this.clientId };
    // A message that the protocol doesn't allow fails here, in the test that sent it, and doesn't
    // reach the relay.
    if (!isClientMessage(whole))
      throw new Error(`No relay takes this: ${JSON.stringify(whole).slice(0, 300)}`);
    this.relay.assets.handleMessage(this.#connection, whole as AssetClientMessage);
  }

  /** The next reply of that type; throws when the relay refuses something first. */
  async next<Type extends AssetRelayMessage["type"]>(type: Type): Promise<ReplyOf<Type>> {
    const { received } = this.socket;
    for (;;) {
      // Messages of other types stay in the list for later calls. An error ends the wait whatever
      // type was asked for, and whichever transfer it belongs to, so a refused step doesn't leave
      // a test hanging.
      const index = received.findIndex(
        (message) => message.type === type || message.type === "asset:transfer:error",
      );
      const [message] = index < 0 ? [] : received.splice(index, 1);
      if (message?.type === type) return message as ReplyOf<Type>;
      if (message?.type === "asset:transfer:error") throw new Error(`${message.code}: ${message.message}`);
      // Nothing is awaited between the search and this line, so no message can arrive unnoticed in
      // between.
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  sendStart(transferId: string, content: Buffer, more: Partial<Outgoing> = {}): void {
    this.send({
      type: "asset:upload:start",
      transferId,
      assetId: "asset",
      kind: "file",
      name: "notes.txt",
      mimeType: "text/plain",
      byteLength: content.length,
      chunkBytes: SECURE_ASSET_CHUNK_BYTES,
      chunkCount: countAssetChunks(content.length),
      ...more,
    } as Outgoing);
  }

  /** Starts an upload and resolves with the index of the chunk that the relay wants. */
  async start(transferId: string, content: Buffer, more?: Partial<Outgoing>): Promise<number> {
    this.sendStart(transferId, content, more);
    return (await this.next("asset:upload:ready")).nextIndex;
  }

  sendChunk(transferId: string, content: Buffer, index: number): void {
    // Chunk 2 begins at twice the chunk size. subarray stops at the end of the content, so the
    // last chunk may be shorter.
    const start = index * SECURE_ASSET_CHUNK_BYTES;
    const dataBase64 = content.subarray(start, start + SECURE_ASSET_CHUNK_BYTES).toString("base64");
    this.send({ type: "asset:upload:chunk", transferId, index, dataBase64 });
  }

  async upload(transferId: string, content: Buffer, more?: Partial<Outgoing>) {
    // The relay may have some chunks already. If it wants index 2 of 5, chunks 2, 3 and 4 are sent
    // at once, three acknowledgements are awaited, and then the upload is finished.
    const first = await this.start(transferId, content, more);
    for (let index = first; index < countAssetChunks(content.length); index++)
      this.sendChunk(transferId, content, index);
    for (let index = first; index < countAssetChunks(content.length); index++)
      await this.next("asset:upload:ack");
    this.send({ type: "asset:upload:finish", transferId });
    return this.next("asset:upload:complete");
  }

  /** Loads an asset through a window of that size; without one, as fast as it comes. */
  async download(assetId: string, windowChunks?: number, startIndex?: number): Promise<Buffer> {
    const mode = windowChunks ? { acknowledgedChunks: true as const, windowChunks, startIndex } : {};
    const requestId = `load-${randomBytes(4).toString("hex")}`;
    this.send({ type: "asset:download:start", requestId, assetId, ...mode });
    const { transferId, chunkCount } = await this.next("asset:download:meta");
    const chunks: Buffer[] = [];
    for (let index = startIndex ?? 0; index < chunkCount; index++) {
      const chunk = await this.next("asset:download:chunk");
      // Chunks are joined in the order they come, so one out of place would give wrong content
      // without an error.
      if (chunk.index !== index) throw new Error(`Chunk ${chunk.index} came in place of ${index}.`);
      chunks.push(Buffer.from(chunk.dataBase64, "base64"));
      // Names the chunk wanted next, not the one received: after chunk 3 it says 4. In a window,
      // the relay waits for this before it sends more.
      if (windowChunks)
        this.send({ type: "asset:download:ack", requestId, transferId, nextIndex: index + 1 });
    }
    await this.next("asset:download:complete");
    return Buffer.concat(chunks);
  }

  /** Ends the connection as a broken network does; resolves when the relay has cleaned up after it. */
  disconnect(): Promise<void> {
    this.socket.close();
    // The same client id may have connected again in the meantime. Its entry then has another
    // socket and must stay.
    if (this.room.clients.get(this.clientId)?.socket === (this.socket as unknown))
      this.room.clients.delete(this.clientId);
    return this.relay.assets.connectionClosed(this.#connection);
  }
}
