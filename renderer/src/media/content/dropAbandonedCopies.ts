import type { MediaAccess } from "../mediaAccess.js";
import { baseAssetId, mediaKey } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { createMediaRoomStore } from "../store/MediaRoomStore.js";
import { mediaAssetExistsOnRelay } from "./fetchMedia.js";
import type { MediaContext } from "./mediaContext.js";

/**
 * Deletes this window's copies of what neither a note nor the history holds any more: a film would take twice its space for good.
 * Only what the relay has, too: should its note come back, the window gets it from there.
 */
export async function dropAbandonedCopies(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachments: readonly MediaAttachment[],
): Promise<void> {
  const { database, memory, relay } = context;
  const store = createMediaRoomStore(database, memory);
  const held = new Set(attachments.map(({ assetId }) => assetId));
  for (const assetId of await database.listStored(code)) {
    if (held.has(baseAssetId(assetId))) continue;
    if (!(await mediaAssetExistsOnRelay(context, code, access, assetId))) continue;
    await store.delete(code, assetId);
    relay.unsettle(mediaKey(code, assetId));
  }
}
