import { MAX_ASSET_CHUNKS_AHEAD, MAX_ASSET_WINDOW_CHUNKS, runOnce } from "@vantorel/protocol";
import { getAssetLockKey } from "../../assets/store.js";
import { findStoredAsset } from "../../assets/verification.js";
import type { RelayRoom } from "../../model/room.js";
import { type AssetReceiver, requireStoredAsset } from "../downloads.js";
import { describeRefusal } from "../refusal.js";
import { createRequestId, type GroupAssets, type Loaded } from "./links.js";
import { findMissingChunk } from "./passingCopy.js";
import { type RelayedDownload, startRelayedDownload } from "./relayedDownload.js";

/** Loads an asset from another computer of the group to this one; once, however many want it. */
export const loadAsset = (assets: GroupAssets, room: RelayRoom, assetId: string): Promise<Loaded> =>
  runOnce(assets.loading, getAssetLockKey(room.code, assetId), async () => {
    const startIndex = findMissingChunk(assets, room, assetId);
    const outcome = await loadFromGroup(assets, room, assetId, startIndex);
    // What a cut has left may be damaged, or longer than what the others have: then nothing follows on it.
    const isMisled = outcome === "passed by" || (outcome !== "stored" && outcome.code === "not_found");
    return startIndex > 0 && isMisled ? loadFromGroup(assets, room, assetId, 0) : outcome;
  });

/** The relay as a client of its own: what passes to a client is stored. */
async function loadFromGroup(
  assets: GroupAssets,
  room: RelayRoom,
  assetId: string,
  startIndex: number,
): Promise<Loaded> {
  const { relay, uploads, relayed } = assets;
  const downloads = new Set<RelayedDownload>();
  relayed.add(downloads);
  const requestId = createRequestId("download");
  const outcome = await new Promise<Loaded>((end) => {
    const receiver: AssetReceiver = {
      get isOpen() {
        return !relay.closing;
      },
      send(message) {
        if (message.type === "asset:download:complete") end("stored");
        else if (message.type === "asset:transfer:error") end(message);
        else if (!uploads.secureAssetLocks.get(getAssetLockKey(room.code, assetId))?.holder) end("passed by");
        else if (message.type === "asset:download:chunk")
          for (const download of downloads) download.acknowledge(message.index + 1);
      },
    };
    const request = {
      type: "asset:download:start",
      requestId,
      assetId,
      startIndex,
      acknowledgedChunks: true,
      windowChunks: MAX_ASSET_WINDOW_CHUNKS,
      chunksAhead: MAX_ASSET_CHUNKS_AHEAD,
    } as const;
    startRelayedDownload(assets, room, receiver, downloads, request)
      .then(async (isStarted) => {
        if (isStarted) return;
        await requireStoredAsset(relay.assetStore, room.code, assetId); // a client may have brought it meanwhile
        end("stored");
      })
      .catch((error: unknown) => end(describeRefusal({ requestId }, error)));
  });
  for (const download of downloads) download.end();
  relayed.delete(downloads);
  const isStored = typeof (await findStoredAsset(relay.assetStore, room.code, assetId)) === "object";
  return outcome === "stored" && !isStored ? "passed by" : outcome;
}
