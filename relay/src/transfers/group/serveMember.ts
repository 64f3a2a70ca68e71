import { type AssetClientMessage, isClientMessage } from "@vantorel/protocol";
import { findStoredAsset } from "../../assets/verification.js";
import { acknowledgeAssetChunk, beginAssetDownload, endAssetDownload } from "../downloads.js";
import {
  findGroupRoom,
  type GroupAssetLink,
  type GroupAssets,
  isLinked,
  isToComputer,
  MAX_LINK_DOWNLOADS,
  refersToAsset,
} from "./links.js";

/** Of one link that wait or run. */
const MAX_REQUESTS = 64;

/** Answers what another computer of the group asks of the attachments here. Whatever else it sends is ignored. */
export function serveMember(
  assets: GroupAssets,
  link: GroupAssetLink,
  request: Record<string, unknown>,
): void {
  if (!isClientMessage(request) || link.requests >= MAX_REQUESTS) return;
  const message = request as AssetClientMessage;
  link.requests++;
  void link.queue.run(async () => {
    try {
      if (isLinked(assets, link)) await answer(assets, link, message);
    } catch {
      link.receiver.send({
        type: "asset:transfer:error",
        requestId: "requestId" in message ? message.requestId : undefined,
        transferId: "transferId" in message ? message.transferId : undefined,
        code: "not_found",
        message: "This attachment is not available on the connected desktop.",
      });
    } finally {
      link.requests--;
    }
  });
}

async function answer(assets: GroupAssets, link: GroupAssetLink, message: AssetClientMessage): Promise<void> {
  const { downloads, receiver } = link;
  const { assetStore } = assets.relay;
  const room = findGroupRoom(assets);
  if (!room) throw new Error("room_closed");
  switch (message.type) {
    case "asset:head": {
      const { requestId, assetId } = message;
      const exists =
        refersToAsset(room, assetId) &&
        typeof (await findStoredAsset(assetStore, room.code, assetId)) === "object";
      return receiver.send({ type: "asset:head:result", requestId, assetId, exists });
    }
    case "asset:download:start":
      if (
        !message.acknowledgedChunks ||
        downloads.size >= MAX_LINK_DOWNLOADS ||
        !refersToAsset(room, message.assetId)
      )
        throw new Error("refused");
      return beginAssetDownload(assetStore, room.code, receiver, downloads, message);
    case "asset:download:ack": {
      const { transferId } = message;
      const assetId = downloads.get(transferId)?.metadata.assetId;
      await acknowledgeAssetChunk(receiver, downloads, message);
      if (assetId && !downloads.has(transferId) && isToComputer(assets, link))
        assets.onlyHere.delete(assetId);
      return;
    }
    case "asset:transfer:cancel":
      return endAssetDownload(downloads, message.transferId);
  }
}
