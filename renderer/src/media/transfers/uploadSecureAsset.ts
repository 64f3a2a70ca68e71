import {
  CHUNKS_PER_PIECE,
  countAssetChunks,
  createId,
  SECURE_ASSET_CHUNK_BYTES,
  sanitizeAttachmentFilename,
} from "@vantorel/protocol";
import { encodeNativeBase64 } from "@vantorel/protocol/v2";
import type { SecureAttachmentConnection } from "./channel.js";
import { attemptTransfer, type SecureTransfers, secureAssetExists } from "./secureTransfers.js";
import { AssetTransferRefusal } from "./transferErrors.js";

/** Chunks on their way to the relay; more would only fill the socket before what the user types. */
const MAX_UNACKNOWLEDGED_CHUNKS = 8;

/** Read from the blob at a time. Each reading takes the browser a millisecond, however little it is. */
const READ_BYTES = 16 * SECURE_ASSET_CHUNK_BYTES;
const PIECE_BYTES = CHUNKS_PER_PIECE * SECURE_ASSET_CHUNK_BYTES;

export interface AssetUpload {
  readonly assetId: string;
  readonly kind: "image" | "file";
  readonly name: string;
  readonly mimeType: string;
  readonly blob: Blob;
}

/** Resolves when the relay has stored the asset. Fails with what ended the upload. */
export async function uploadSecureAsset(transfers: SecureTransfers, upload: AssetUpload): Promise<void> {
  const { channel, progress } = transfers;
  const { assetId, blob } = upload;
  const transferId = createId("asset_upload");
  const report = (done: number, isFinished?: boolean) =>
    progress.reportTransferProgress(assetId, transferId, done, blob.size, isFinished);
  report(0);
  let isSent = false;
  try {
    await attemptTransfer(channel, async (connection) => {
      // Only the answer may have been lost, or be late: a slow disk takes its time for a large file.
      if (isSent && (await secureAssetExists(transfers, assetId))) return;
      const closeTransfer = channel.openTransfer(transferId);
      try {
        await sendChunks(transfers, connection, transferId, upload, report);
        isSent = true;
        await channel.ask(
          connection,
          { type: "asset:upload:finish", transferId },
          { type: "asset:upload:complete", transferId },
        );
      } finally {
        closeTransfer();
      }
    });
    report(blob.size, true);
  } catch (error) {
    // Without that connection the relay keeps what it has, and the next upload goes on with it.
    channel.cancelSecureAssetTransfer(transferId);
    progress.clearTransferProgress(assetId, transferId);
    throw error;
  }
}

/** All that the relay doesn't have yet. */
async function sendChunks(
  { channel, attachmentsBridge }: SecureTransfers,
  connection: SecureAttachmentConnection,
  transferId: string,
  { blob, assetId, kind, name, mimeType }: AssetUpload,
  report: (done: number) => void,
): Promise<void> {
  const chunkCount = countAssetChunks(blob.size);
  const { nextIndex } = await channel.ask(
    connection,
    {
      type: "asset:upload:start",
      transferId,
      assetId,
      kind,
      name: sanitizeAttachmentFilename(name, assetId),
      mimeType,
      byteLength: blob.size,
      chunkBytes: SECURE_ASSET_CHUNK_BYTES,
      chunkCount,
      resumable: true,
    },
    { type: "asset:upload:ready", transferId },
  );
  if (nextIndex > chunkCount) throw new Error("The attachment resume checkpoint is invalid.");

  const reportChunks = (done: number) => report(Math.min(blob.size, done * SECURE_ASSET_CHUNK_BYTES));
  const bridge = attachmentsBridge();
  if (bridge) {
    let index = nextIndex;
    // One at a time: the next letter takes the same way.
    for await (const piece of readParts(blob, nextIndex, PIECE_BYTES)) {
      const answer = await bridge.append(transferId, index, piece);
      if (answer.type === "asset:transfer:error") throw new AssetTransferRefusal(answer);
      index = answer.nextIndex;
      reportChunks(index);
    }
    return;
  }

  const chunks = readParts(blob, nextIndex, SECURE_ASSET_CHUNK_BYTES);
  const sendChunk = async (index: number) => {
    const { value: bytes } = await chunks.next();
    const dataBase64 = encodeNativeBase64(bytes!);
    const acknowledged = channel.ask(
      connection,
      { type: "asset:upload:chunk", transferId, index, dataBase64 },
      { type: "asset:upload:ack", transferId, nextIndex: index + 1 },
    );
    return { acknowledged };
  };
  await pumpSecureUploadChunks(nextIndex, chunkCount, sendChunk, reportChunks);
}

/** What follows from that chunk on, in parts of that length. While some are being sent, the next are read. */
async function* readParts(
  blob: Blob,
  firstIndex: number,
  length: number,
): AsyncGenerator<Uint8Array, undefined> {
  const read = (start: number) => {
    const reading = blob.slice(start, start + READ_BYTES).arrayBuffer();
    reading.catch(() => {}); // looked at when its turn comes
    return reading;
  };
  let start = firstIndex * SECURE_ASSET_CHUNK_BYTES;
  for (let reading = read(start); start < blob.size; start += READ_BYTES) {
    const piece = new Uint8Array(await reading);
    reading = read(start + READ_BYTES);
    for (let at = 0; at < piece.length; at += length) yield piece.subarray(at, at + length);
  }
}

/**
 * Sends the chunks from `startIndex` on in turn, and the next one whenever one was acknowledged. Resolves when all are.
 * Fails with the first that isn't, and sends nothing more from then on.
 */
export async function pumpSecureUploadChunks(
  startIndex: number,
  chunkCount: number,
  sendChunk: (index: number) => Promise<{ acknowledged: Promise<unknown> }>,
  reportProgress: (chunksDone: number) => void,
): Promise<void> {
  const underWay: Promise<unknown>[] = [];
  for (let done = startIndex; done < chunkCount; ) {
    const next = done + underWay.length;
    if (next < chunkCount && underWay.length < MAX_UNACKNOWLEDGED_CHUNKS) {
      const { acknowledged } = await sendChunk(next);
      acknowledged.catch(() => {}); // looked at when its turn comes
      underWay.push(acknowledged);
    } else {
      await underWay.shift();
      reportProgress(++done);
    }
  }
}
