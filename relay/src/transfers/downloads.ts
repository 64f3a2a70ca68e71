import { randomBytes } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import {
  type AssetDescriptor,
  type AssetDownloadAckMessage,
  type AssetDownloadStartMessage,
  type AssetRelayMessage,
  type AssetSendWindow,
  countAssetChunks,
  createAssetSendWindow,
  getAssetChunkLength,
  PASSING_ASSET_REFUSALS,
  SECURE_ASSET_CHUNK_BYTES,
} from "@vantorel/protocol";
import type { StoredAssetMetadata } from "../assets/storedAsset.js";
import type { AssetFolder } from "../assets/verification.js";
import { findStoredAsset } from "../assets/verification.js";
import { AssetHttpError } from "../model/assets.js";

/** Who gets a download: a client of the relay, or another computer of the group. */
export interface AssetReceiver {
  readonly isOpen: boolean;
  send(message: AssetRelayMessage): void;
  /** Resolves when the receiver has read most of what it was sent, or is gone. */
  drained(): Promise<void>;
}

/**
 * The downloads of one receiver, under their transfer ids. Whoever takes one out ends it. One that nobody goes on with
 * holds no file open: a receiver may ask for all pictures of a board at once.
 */
export type AssetDownloads = Map<string, AssetDownload>;

/** Of one receiver; more than a board has, and no more than the memory takes. */
const MAX_DOWNLOADS = 4096;

export interface AssetDownload {
  readonly requestId: string;
  readonly transferId: string;
  readonly metadata: StoredAssetMetadata;
  readonly path: string;
  readonly window: AssetSendWindow;
  /** False: every chunk counts as acknowledged once it was sent. */
  readonly isAcknowledged: boolean;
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

/** Tells the receiver what comes, and sends as much as it has asked for at once. */
export async function beginAssetDownload(
  folder: AssetFolder,
  roomCode: string,
  receiver: AssetReceiver,
  downloads: AssetDownloads,
  message: AssetDownloadStartMessage,
): Promise<void> {
  const { requestId, assetId, acknowledgedChunks = false, startIndex = 0, windowChunks } = message;
  const { metadata, path } = await requireStoredAsset(folder, roomCode, assetId);
  const descriptor = describeAsset(metadata);
  const { chunkCount } = descriptor;
  if (startIndex > chunkCount) throw new AssetHttpError(400, "Attachment resume position is invalid.");
  if (downloads.size >= MAX_DOWNLOADS) throw new AssetHttpError(429, PASSING_ASSET_REFUSALS.tooMany);
  const transferId = `download_${randomBytes(18).toString("base64url")}`;
  const download: AssetDownload = {
    requestId,
    transferId,
    metadata,
    path,
    window: createAssetSendWindow(startIndex, chunkCount, windowChunks),
    isAcknowledged: acknowledgedChunks,
  };
  downloads.set(transferId, download);
  receiver.send({ type: "asset:download:meta", requestId, transferId, ...descriptor });
  try {
    await sendAssetChunks(receiver, downloads, download);
  } catch (error) {
    downloads.delete(transferId);
    throw error;
  }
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

/** Takes the receiver's word for one more chunk, and sends the next. */
export async function acknowledgeAssetChunk(
  receiver: AssetReceiver,
  downloads: AssetDownloads,
  { requestId, transferId, nextIndex }: AssetDownloadAckMessage,
): Promise<void> {
  const download = downloads.get(transferId);
  if (download?.requestId !== requestId)
    throw new AssetHttpError(400, "Attachment transfer was not started.");
  if (!download.window.acknowledge(nextIndex))
    throw new AssetHttpError(400, "Attachment acknowledgement is out of sequence.");
  await sendAssetChunks(receiver, downloads, download);
}

async function sendAssetChunks(
  receiver: AssetReceiver,
  downloads: AssetDownloads,
  download: AssetDownload,
): Promise<void> {
  const { requestId, transferId, window, path } = download;
  const file = await open(path);
  try {
    for (let index = window.take(); index !== null; index = window.take()) {
      await receiver.drained();
      if (!receiver.isOpen) throw new Error("secure_socket_closed");
      if (!downloads.has(transferId)) return;
      const chunk = await readAssetChunks(file, download.metadata.size, index);
      receiver.send({
        type: "asset:download:chunk",
        requestId,
        transferId,
        index,
        dataBase64: chunk.toString("base64"),
      });
      if (!download.isAcknowledged) window.acknowledge(index + 1);
    }
  } finally {
    await file.close();
  }
  if (!window.complete) return;
  downloads.delete(transferId);
  receiver.send({ type: "asset:download:complete", requestId, transferId });
}

/** So many chunks from that index on, or what is left of them. */
export async function readAssetChunks(
  file: FileHandle,
  byteLength: number,
  index: number,
  count?: number,
): Promise<Buffer<ArrayBuffer>> {
  const bytes = Buffer.allocUnsafe(Math.max(0, getAssetChunkLength(byteLength, index, count)));
  const { bytesRead } = await file.read(bytes, 0, bytes.length, index * SECURE_ASSET_CHUNK_BYTES);
  if (bytesRead < bytes.length) throw new AssetHttpError(409, "Stored attachment changed during transfer.");
  return bytes;
}

/** Ends the download of that transfer or request, if there is one; nobody hears of it. */
export function endAssetDownload(downloads: AssetDownloads, id: string): void {
  for (const { transferId, requestId } of downloads.values())
    if (transferId === id || requestId === id) downloads.delete(transferId);
}

/** Stops a download that fills its receiver's queue, where a cancel would only be read after its last chunk. */
export function stopUnacknowledgedDownload(downloads: AssetDownloads, id: string): void {
  for (const { transferId, requestId, isAcknowledged } of downloads.values())
    if (!isAcknowledged && (transferId === id || requestId === id)) downloads.delete(transferId);
}
