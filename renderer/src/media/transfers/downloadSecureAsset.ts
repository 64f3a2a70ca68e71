import {
  type AssetDescriptor,
  createId,
  deepEqual,
  getAssetChunkLength,
  IncrementalSha256,
  MAX_ASSET_WINDOW_CHUNKS,
} from "@vantorel/protocol";
import { decodeNativeBase64 } from "@vantorel/protocol/v2";
import type { SecureAttachmentConnection } from "./channel.js";
import { attemptTransfer, type SecureTransfers } from "./secureTransfers.js";
import { AssetTransferRefusal } from "./transferErrors.js";

export interface AssetConsumer {
  /** Awaited before the first chunk, once. */
  begin?(descriptor: AssetDescriptor): void | Promise<void>;
  /** Gets every chunk once and in turn, also when the download is cut; awaited as well. */
  take(bytes: Uint8Array, index: number): void | Promise<void>;
}

/** Joined to a blob, which the browser may keep on the disk, whenever that many bytes have come. */
const PIECE_BYTES = 4 * 1024 * 1024;

/** Hands an asset of the relay to the consumer. Fails with what ended the download, the consumer's failures included. */
export async function receiveSecureAssetDownload(
  transfers: SecureTransfers,
  assetId: string,
  consumer: AssetConsumer,
): Promise<AssetDescriptor> {
  const { channel, progress } = transfers;
  const progressKey = createId("download-progress");
  let most = 0;
  const download: Download = {
    consumer,
    assetId,
    descriptor: null,
    nextIndex: 0,
    // Not before something comes: what the relay doesn't have is asked for again and again.
    report(done, total, isFinished) {
      // What the relay has loaded for this window comes from there once more.
      most = Math.max(most, done);
      progress.reportTransferProgress(assetId, progressKey, most, total, isFinished);
    },
  };
  try {
    return await attemptTransfer(channel, async (connection) => {
      const read = await readFromRelay(transfers, connection, download);
      if (read) return read;
      const requestId = createId("asset_download");
      const closeTransfer = channel.openTransfer(requestId);
      try {
        return await attemptDownload(transfers, connection, requestId, download);
      } catch (error) {
        // By its request, which the relay knows even if its answer never came.
        channel.cancelSecureAssetTransfer(requestId);
        throw error;
      } finally {
        closeTransfer();
      }
    });
  } catch (error) {
    progress.clearTransferProgress(assetId, progressKey);
    throw error;
  }
}

/** How far it has come, over all attempts. */
interface Download {
  readonly consumer: AssetConsumer;
  readonly assetId: string;
  descriptor: AssetDescriptor | null;
  nextIndex: number;
  report(done: number, total: number, isFinished?: boolean): void;
}

/** All of it over the short way; null where that doesn't lead to it. */
async function readFromRelay(
  { attachmentsBridge }: SecureTransfers,
  { code }: SecureAttachmentConnection,
  download: Download,
): Promise<AssetDescriptor | null> {
  const { assetId, consumer, report } = download;
  for (;;) {
    const piece = await attachmentsBridge()
      ?.read(code, assetId, download.nextIndex)
      .catch(() => null);
    if (!piece) return null;
    if ("type" in piece) throw new AssetTransferRefusal(piece);
    if (!("asset" in piece)) {
      if (piece.arrivedBytes > 0) report(piece.arrivedBytes, piece.byteLength);
      continue;
    }
    const { byteLength, chunkBytes, chunkCount } = await checkDescriptor(download, piece.asset);
    for (let at = 0; at < piece.bytes.length; at += chunkBytes)
      await consumer.take(piece.bytes.subarray(at, at + chunkBytes), download.nextIndex++);
    const isWhole = download.nextIndex === chunkCount;
    report(isWhole ? byteLength : download.nextIndex * chunkBytes, byteLength, isWhole);
    if (isWhole) return piece.asset;
  }
}

async function attemptDownload(
  { channel }: SecureTransfers,
  connection: SecureAttachmentConnection,
  requestId: string,
  download: Download,
): Promise<AssetDescriptor> {
  const { assetId, consumer, report } = download;
  const { generation } = connection;
  const {
    type: _,
    requestId: _requestId,
    transferId,
    ...asset
  } = await channel.ask(
    connection,
    {
      type: "asset:download:start",
      requestId,
      assetId,
      acknowledgedChunks: true,
      windowChunks: MAX_ASSET_WINDOW_CHUNKS,
      startIndex: download.nextIndex,
    },
    { type: "asset:download:meta", requestId },
  );
  const descriptor = await checkDescriptor(download, asset);
  const { byteLength, chunkCount } = descriptor;
  while (download.nextIndex < chunkCount) {
    const index = download.nextIndex;
    const expected = { type: "asset:download:chunk", requestId, transferId, index } as const;
    const { dataBase64 } = await channel.awaitAssetTransferMessage(expected, generation);
    const bytes = decodeNativeBase64(dataBase64);
    if (bytes.length !== getAssetChunkLength(byteLength, index)) throw incomplete();
    await consumer.take(bytes, index);
    const nextIndex = ++download.nextIndex;
    report(Math.min(byteLength, nextIndex * descriptor.chunkBytes), byteLength);
    channel.sendSecureAssetMessage(connection, {
      type: "asset:download:ack",
      requestId,
      transferId,
      nextIndex,
    });
  }
  await channel.awaitAssetTransferMessage(
    { type: "asset:download:complete", requestId, transferId },
    generation,
  );
  report(byteLength, byteLength, true);
  return descriptor;
}

async function checkDescriptor(download: Download, descriptor: AssetDescriptor): Promise<AssetDescriptor> {
  const { descriptor: held, consumer, report } = download;
  if (held) {
    if (!deepEqual(descriptor, held))
      throw new Error("The attachment changed while its transfer was resuming.");
    return held;
  }
  report(0, descriptor.byteLength);
  download.descriptor = descriptor;
  await consumer.begin?.(descriptor);
  return descriptor;
}

const incomplete = () => new Error("The attachment transfer was incomplete.");

/** The whole asset, checked. */
export async function downloadSecureAssetBlob(transfers: SecureTransfers, assetId: string): Promise<Blob> {
  const hash = new IncrementalSha256();
  const pieces: Blob[] = [];
  let chunks: Uint8Array<ArrayBuffer>[] = [];
  let held = 0;
  const join = () => {
    pieces.push(new Blob(chunks));
    chunks = [];
    held = 0;
  };
  const { mimeType, byteLength, sha256 } = await receiveSecureAssetDownload(transfers, assetId, {
    take(bytes) {
      hash.update(bytes);
      chunks.push(bytes as Uint8Array<ArrayBuffer>);
      held += bytes.length;
      if (held >= PIECE_BYTES) join();
    },
  });
  join();
  const blob = new Blob(pieces, { type: mimeType });
  if (blob.size !== byteLength) throw incomplete();
  if (hash.digestHex() !== sha256) throw new Error("The attachment failed its integrity check.");
  return blob;
}
