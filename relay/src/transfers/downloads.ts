import { randomBytes } from "node:crypto";
import { open } from "node:fs/promises";
import {
  type AssetDescriptor,
  type AssetDownloadAckMessage,
  type AssetDownloadStartMessage,
  type AssetRelayMessage,
  type AssetSendWindow,
  type AssetTransferError,
  countAssetChunks,
  createAssetSendWindow,
  getAssetChunkLength,
  PASSING_ASSET_REFUSALS,
  SECURE_ASSET_CHUNK_BYTES,
  SerialQueue,
} from "@vantorel/protocol";
import type { StoredAssetMetadata } from "../assets/storedAsset.js";
import type { AssetFolder } from "../assets/verification.js";
import { findStoredAsset } from "../assets/verification.js";
import { AssetHttpError } from "../model/assets.js";
import type { Pace } from "./pace.js";

/** Who gets attachments: a client of the relay, or another computer of the group. */
export interface AssetReceiver {
  readonly isOpen: boolean;
  send(message: AssetRelayMessage): void;
}

/** One that is served here. */
export interface ServedReceiver extends AssetReceiver {
  /** Resolves when it has read most of what it was sent, or is gone. */
  drained(): Promise<void>;
  /** Tells it that what it has asked for has failed. */
  refuse(request: Pick<AssetTransferError, "requestId" | "transferId">, error: unknown): void;
}

/** Of one receiver; more than a board has, and no more than the memory takes. */
const MAX_DOWNLOADS = 4096;

interface AssetDownload {
  readonly requestId: string;
  readonly transferId: string;
  readonly metadata: StoredAssetMetadata;
  readonly path: string;
  readonly window: AssetSendWindow;
  /** When the chunks were sent that aren't acknowledged yet; null where every chunk counts as acknowledged at once. */
  readonly underWay: number[] | null;
}

/** Fails with what a client is told when there is none. */
export async function requireStoredAsset(
  folder: AssetFolder,
  roomCode: string,
  assetId: string,
): Promise<{ metadata: StoredAssetMetadata; path: string }> {
  const asset = await findStoredAsset(folder, roomCode, assetId);
  if (asset === "missing") throw new AssetHttpError(404, "Attachment not found.");
  if (asset === "damaged") throw new AssetHttpError(409, "Stored attachment failed its integrity check.");
  return asset;
}

export const describeAsset = ({
  assetId,
  kind,
  name,
  mimeType,
  size,
  sha256,
}: StoredAssetMetadata): AssetDescriptor => ({
  assetId,
  kind,
  name,
  mimeType,
  byteLength: size,
  chunkBytes: SECURE_ASSET_CHUNK_BYTES,
  chunkCount: countAssetChunks(size),
  sha256,
});

/** So many chunks from that index on, or what is left of them. */
export async function readPiece(
  path: string,
  byteLength: number,
  index: number,
  count: number,
): Promise<Buffer<ArrayBuffer>> {
  const bytes = Buffer.allocUnsafe(Math.max(0, getAssetChunkLength(byteLength, index, count)));
  const file = await open(path);
  try {
    const { bytesRead } = await file.read(bytes, 0, bytes.length, index * SECURE_ASSET_CHUNK_BYTES);
    if (bytesRead < bytes.length) throw new AssetHttpError(409, "Stored attachment changed during transfer.");
    return bytes;
  } finally {
    await file.close();
  }
}

/**
 * The downloads of one receiver. A small picture doesn't wait for the end of a film: each gets a chunk in turn. One that
 * nobody goes on with holds no file open: a receiver may ask for all pictures of a board at once.
 */
export class AssetSender {
  /** Under their transfer ids, the next one first. */
  readonly #downloads = new Map<string, AssetDownload>();
  readonly #sending = new SerialQueue();

  constructor(
    readonly receiver: ServedReceiver,
    private readonly pace: Pace,
  ) {}

  get size(): number {
    return this.#downloads.size;
  }

  /** Tells the receiver what comes, and sends as much as it has asked for. */
  async begin(folder: AssetFolder, roomCode: string, message: AssetDownloadStartMessage): Promise<void> {
    const { requestId, assetId, acknowledgedChunks, startIndex = 0, windowChunks, chunksAhead } = message;
    const { metadata, path } = await requireStoredAsset(folder, roomCode, assetId);
    const descriptor = describeAsset(metadata);
    const { chunkCount } = descriptor;
    if (startIndex > chunkCount) throw new AssetHttpError(400, "Attachment resume position is invalid.");
    if (this.size >= MAX_DOWNLOADS) throw new AssetHttpError(429, PASSING_ASSET_REFUSALS.tooMany);
    const transferId = `download_${randomBytes(18).toString("base64url")}`;
    const window = createAssetSendWindow(startIndex, chunkCount, chunksAhead ?? windowChunks);
    const underWay = acknowledgedChunks ? [] : null;
    this.#downloads.set(transferId, { requestId, transferId, metadata, path, window, underWay });
    this.receiver.send({ type: "asset:download:meta", requestId, transferId, ...descriptor });
    this.#goOn(transferId);
  }

  /** Takes the receiver's word for one more chunk, and sends the next. */
  acknowledge({ requestId, transferId, nextIndex }: AssetDownloadAckMessage): void {
    const download = this.#downloads.get(transferId);
    if (download?.requestId !== requestId)
      throw new AssetHttpError(400, "Attachment transfer was not started.");
    if (!download.window.acknowledge(nextIndex))
      throw new AssetHttpError(400, "Attachment acknowledgement is out of sequence.");
    const sentAt = download.underWay?.shift();
    if (sentAt !== undefined) this.pace.answered(sentAt, performance.now());
    this.#goOn(transferId);
  }

  /** Ends the download of that transfer or request, if there is one; nobody hears of it. */
  end(id: string): void {
    for (const { transferId, requestId } of this.#downloads.values())
      if (transferId === id || requestId === id) this.#downloads.delete(transferId);
    void this.#sending.run(() => this.#sendChunks());
  }

  /** Ends all; resolves when nothing is read any more. */
  async close(): Promise<void> {
    this.#downloads.clear();
    await this.#sending.settled();
  }

  #goOn(transferId: string): void {
    const { requestId, window } = this.#downloads.get(transferId)!;
    if (window.complete) {
      this.#downloads.delete(transferId);
      this.receiver.send({ type: "asset:download:complete", requestId, transferId });
    }
    void this.#sending.run(() => this.#sendChunks());
  }

  /** What the receiver takes now. */
  async #sendChunks(): Promise<void> {
    for (let next = this.#takeNext(); next; next = this.#takeNext()) {
      const { download, index } = next;
      try {
        await this.#sendChunk(download, index);
      } catch (error) {
        if (this.#downloads.delete(download.transferId)) this.receiver.refuse(download, error);
      }
    }
  }

  #takeNext(): { download: AssetDownload; index: number } | null {
    const downloads = [...this.#downloads.values()];
    const underWay = downloads.reduce((total, download) => total + (download.underWay?.length ?? 0), 0);
    for (const download of downloads) {
      // One chunk each: a receiver may have lost interest in the others without a word.
      if (download.underWay?.length && underWay >= this.pace.chunks) continue;
      const index = download.window.take();
      if (index === null) continue;
      this.#downloads.delete(download.transferId);
      this.#downloads.set(download.transferId, download);
      return { download, index };
    }
    return null;
  }

  async #sendChunk(download: AssetDownload, index: number): Promise<void> {
    const { requestId, transferId, metadata, path, window, underWay } = download;
    const { receiver } = this;
    await receiver.drained();
    if (!receiver.isOpen) throw new Error("secure_socket_closed");
    const chunk = await readPiece(path, metadata.size, index, 1);
    if (!this.#downloads.has(transferId)) return;
    const dataBase64 = chunk.toString("base64");
    underWay?.push(performance.now());
    receiver.send({ type: "asset:download:chunk", requestId, transferId, index, dataBase64 });
    if (underWay) return;
    window.acknowledge(index + 1);
    this.#goOn(transferId);
  }
}
