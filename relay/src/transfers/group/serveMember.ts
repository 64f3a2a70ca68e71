import { type AssetClientMessage, isAssetRelayMessage, isClientMessage } from "@vantorel/protocol";
import { collectDurableAssetIds } from "../../assets/durableAssetIds.js";
import { getAssetLockKey } from "../../assets/store.js";
import { findStoredAsset } from "../../assets/verification.js";
import {
  findGroupRoom,
  type GroupAssetLink,
  type GroupAssets,
  isLinked,
  isToComputer,
  MAX_LINK_DOWNLOADS,
  refersToAsset,
} from "./links.js";
import { loadAsset } from "./loadAsset.js";

/** Of one link that wait or run. */
const MAX_REQUESTS = 64;

/**
 * Answers what another computer of the group asks of the attachments here, and loads those that it has got. Whatever else
 * it sends is ignored.
 */
export function serveMember(
  assets: GroupAssets,
  link: GroupAssetLink,
  request: Record<string, unknown>,
): void {
  if (isAssetRelayMessage(request) && request.type === "asset:available")
    return void hearOfAsset(assets, link, request.assetId).catch(() => {}); // a window tries it again
  if (!isClientMessage(request) || link.requests >= MAX_REQUESTS) return;
  const message = request as AssetClientMessage;
  link.requests++;
  void link.queue.run(async () => {
    try {
      if (isLinked(assets, link)) await answer(assets, link, message);
    } catch (error) {
      link.sender.receiver.refuse(message, error);
    } finally {
      link.requests--;
    }
  });
}

/** Its note may have been here for a while, and whoever asked for the asset was told that nobody had it. */
async function hearOfAsset(assets: GroupAssets, link: GroupAssetLink, assetId: string): Promise<void> {
  const room = findGroupRoom(assets);
  if (!room || !isToComputer(assets, link)) return;
  if (!collectDurableAssetIds(room).has(assetId)) return;
  // What is under way may have asked too early, and still wait for what others say.
  await assets.loading.get(getAssetLockKey(room.code, assetId));
  const stored = await findStoredAsset(assets.relay.assetStore, room.code, assetId);
  if (stored === "missing") await loadAsset(assets, room, assetId);
}

async function answer(assets: GroupAssets, link: GroupAssetLink, message: AssetClientMessage): Promise<void> {
  const { sender } = link;
  const { assetStore } = assets.relay;
  const room = findGroupRoom(assets);
  if (!room) throw new Error("room_closed");
  switch (message.type) {
    case "asset:head": {
      const { requestId, assetId } = message;
      const exists =
        refersToAsset(room, assetId) &&
        typeof (await findStoredAsset(assetStore, room.code, assetId)) === "object";
      return sender.receiver.send({ type: "asset:head:result", requestId, assetId, exists });
    }
    case "asset:download:start":
      if (
        !message.acknowledgedChunks ||
        sender.size >= MAX_LINK_DOWNLOADS ||
        !refersToAsset(room, message.assetId)
      )
        throw new Error("refused");
      return sender.begin(assetStore, room.code, message);
    case "asset:download:ack":
      return sender.acknowledge(message);
    case "asset:transfer:cancel":
      return sender.end(message.transferId);
  }
}
