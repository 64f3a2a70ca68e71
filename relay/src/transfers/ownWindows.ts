import { open } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";
import {
  type AssetTransferError,
  CHUNKS_PER_PIECE,
  countAssetChunks,
  isBoundedIdentifier,
  isValidMediaAssetId,
  isWholeNumber,
  MAX_ASSET_WINDOW_CHUNKS,
  SECURE_ASSET_CHUNK_BYTES,
} from "@vantorel/protocol";
import { getAssetLockKey } from "../assets/store.js";
import { findStoredAsset } from "../assets/verification.js";
import { AssetHttpError, type WindowAttachments } from "../model/assets.js";
import type { RelayRoom } from "../model/room.js";
import { type AssetReceiver, describeAsset, readAssetChunks, requireStoredAsset } from "./downloads.js";
import { createRequestId, type GroupAssets } from "./group/links.js";
import { type RelayedDownload, startRelayedDownload } from "./group/relayedDownload.js";
import { describeRefusal } from "./refusal.js";
import { abandonSecureAssetUpload, appendSecureAssetChunks } from "./uploads.js";

/** How often a window hears how far an asset is that another computer sends. */
const PROGRESS_MS = 250;

export function createWindowAttachments(
  assets: GroupAssets,
  relayed: Set<Set<RelayedDownload>>,
): WindowAttachments {
  const { relay, uploads } = assets;
  /** What is being loaded, under its lock key. */
  const loading = new Map<string, Promise<Loaded>>();

  function load(room: RelayRoom, assetId: string): Promise<Loaded> {
    const key = getAssetLockKey(room.code, assetId);
    const running = loading.get(key);
    if (running !== undefined) return running;
    const downloads = new Set<RelayedDownload>();
    relayed.add(downloads);
    const started = loadFromGroup(assets, room, assetId, downloads).finally(() => {
      for (const download of downloads) download.end();
      relayed.delete(downloads);
      loading.delete(key);
    });
    loading.set(key, started);
    return started;
  }

  return {
    async append(transferId, index, bytes) {
      if (!isBoundedIdentifier(transferId) || !isWholeNumber(index) || !(bytes instanceof Uint8Array))
        throw new Error("invalid_attachment_piece");
      const upload = [...uploads.secureAssetLocks.values()].find(
        ({ descriptor }) => descriptor.transferId === transferId,
      );
      try {
        if (!upload) throw new AssetHttpError(400, "Attachment transfer was not started.");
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
        return { asset, bytes: await readPiece(stored.path, index, asset.byteLength) };
      }
      const outcome = await Promise.race([load(room, assetId), setTimeout(PROGRESS_MS, "arriving")]);
      if (outcome === "passed by") return null;
      if (typeof outcome === "object") return outcome;
      const arriving = uploads.secureAssetLocks.get(getAssetLockKey(room.code, assetId));
      const arrivedBytes = (arriving?.nextIndex ?? 0) * SECURE_ASSET_CHUNK_BYTES;
      return { arrivedBytes, byteLength: arriving?.descriptor.byteLength ?? 0 };
    },
  };
}

async function readPiece(path: string, index: number, byteLength: number): Promise<Uint8Array<ArrayBuffer>> {
  const file = await open(path);
  try {
    return await readAssetChunks(file, byteLength, index, CHUNKS_PER_PIECE);
  } finally {
    await file.close();
  }
}

/** What has become of an asset that another computer was asked for; "passed by" could be had, but not kept. */
type Loaded = "stored" | "passed by" | AssetTransferError;

/** The relay as a client of its own: what passes to a client is stored. */
async function loadFromGroup(
  assets: GroupAssets,
  room: RelayRoom,
  assetId: string,
  downloads: Set<RelayedDownload>,
): Promise<Loaded> {
  const { relay, uploads } = assets;
  const requestId = createRequestId("download");
  const outcome = await new Promise<Loaded>((end) => {
    const receiver: AssetReceiver = {
      get isOpen() {
        return !relay.closing;
      },
      async drained() {},
      send(message) {
        if (message.type === "asset:download:complete") end("stored");
        else if (message.type === "asset:transfer:error") end(message);
        else if (!uploads.secureAssetLocks.has(getAssetLockKey(room.code, assetId))) end("passed by");
        else if (message.type === "asset:download:chunk")
          for (const download of downloads) download.acknowledge(message.index + 1);
      },
    };
    const request = {
      type: "asset:download:start",
      requestId,
      assetId,
      acknowledgedChunks: true,
      windowChunks: MAX_ASSET_WINDOW_CHUNKS,
    } as const;
    startRelayedDownload(assets, room, receiver, downloads, request)
      .then(async (isStarted) => {
        if (isStarted) return;
        await requireStoredAsset(relay.assetStore, room.code, assetId); // a client may have brought it meanwhile
        end("stored");
      })
      .catch((error: unknown) => end(describeRefusal({ requestId }, error)));
  });
  const isStored = typeof (await findStoredAsset(relay.assetStore, room.code, assetId)) === "object";
  return outcome === "stored" && !isStored ? "passed by" : outcome;
}
