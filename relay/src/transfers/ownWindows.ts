/*
 * Gives the relay's own windows their attachments in pieces, by direct calls instead of socket
 * messages. Uploaded pieces go through the same step queue as those of clients. A read returns
 * bytes from the store, or has the asset loaded from the group and reports how far it is.
 */
import { setTimeout } from "node:timers/promises";
import {
  CHUNKS_PER_PIECE,
  countAssetChunks,
  isBoundedIdentifier,
  isValidMediaAssetId,
  isWholeNumber,
  SECURE_ASSET_CHUNK_BYTES,
} from "@vantorel/protocol";
import { getAssetLockKey } from "../assets/store.js";
import { findStoredAsset } from "../assets/verification.js";
import { AssetHttpError, type WindowAttachments } from "../model/assets.js";
import { describeAsset, readPiece } from "./downloads.js";
import type { GroupAssets } from "./group/links.js";
import { loadAsset } from "./group/loadAsset.js";
import { describeRefusal } from "./refusal.js";
import { abandonSecureAssetUpload, appendSecureAssetChunks } from "./uploads.js";

/** How often a window hears how far an asset is that another computer sends. */
const PROGRESS_MS = 250;

export function createWindowAttachments(assets: GroupAssets): WindowAttachments {
  const { relay, uploads } = assets;
  return {
    async append(transferId, index, bytes) {
      if (!isBoundedIdentifier(transferId) || !isWholeNumber(index) || !(bytes instanceof Uint8Array))
        throw new Error("invalid_attachment_piece");
      // Locks are kept by asset, not by transfer, hence the search through their values.
      const upload = [...uploads.secureAssetLocks.values()].find(
        ({ descriptor }) => descriptor.transferId === transferId,
      );
      try {
        if (!upload) throw new AssetHttpError(400, "Attachment transfer was not started.");
        // Shares the memory of bytes instead of copying it, so the caller must leave them
        // unchanged until append has resolved.
        const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
        const count = countAssetChunks(bytes.length);
        const nextIndex = await appendSecureAssetChunks(uploads, upload, index, content, count);
        return { type: "asset:upload:ack", transferId, nextIndex };
      } catch (error) {
        if (upload) await abandonSecureAssetUpload(uploads, upload);
        return describeRefusal({ transferId }, error);
      }
    },
    async read(roomCode, assetId, index) {
      const room = relay.rooms.get(roomCode as string);
      if (!room || relay.closing || !isValidMediaAssetId(assetId) || !isWholeNumber(index)) return null;
      const stored = await findStoredAsset(relay.assetStore, room.code, assetId);
      if (typeof stored === "object") {
        const asset = describeAsset(stored.metadata);
        return { asset, bytes: await readPiece(stored.path, asset.byteLength, index, CHUNKS_PER_PIECE) };
      }
      // Losing the race doesn't stop the loading: it goes on, and the window has to call read
      // again for further progress or the bytes.
      const outcome = await Promise.race([
        loadAsset(assets, room, assetId),
        setTimeout(PROGRESS_MS, "arriving"),
      ]);
      if (outcome === "passed by") return null;
      if (typeof outcome === "object") return outcome;
      const arriving = uploads.secureAssetLocks.get(getAssetLockKey(room.code, assetId));
      // Counts whole chunks: nextIndex 3 means that chunks 0 to 2 have arrived. While no upload is
      // listed, both numbers are 0.
      const arrivedBytes = (arriving?.nextIndex ?? 0) * SECURE_ASSET_CHUNK_BYTES;
      return { arrivedBytes, byteLength: arriving?.descriptor.byteLength ?? 0 };
    },
  };
}
