import { isValidMediaAssetId } from "@vantorel/protocol";
import type { MediaAttachment } from "./mediaState.js";

/** What everything of one asset lies under, in memory and in the window's store. */
export const mediaKey = (code: string, assetId: string): string => `${code}:${assetId}`;

/** The same for an attachment, which carries its content itself if it is an old one. */
export const attachmentMediaKey = (code: string, { id, assetId }: MediaAttachment): string =>
  mediaKey(code, assetId ?? `legacy:${id}`);

const PREVIEW_ENDING = "-preview";

/** The smaller picture that other devices make of an image; null for an id that leaves no room for the ending. */
export function previewAssetId(assetId: string): string | null {
  const previewId = assetId + PREVIEW_ENDING;
  return isValidMediaAssetId(previewId) ? previewId : null;
}

export const isPreviewAssetId = (assetId: string): boolean => assetId.endsWith(PREVIEW_ENDING);

/** The asset that a preview belongs to; any other is its own. */
export const baseAssetId = (assetId: string): string =>
  isPreviewAssetId(assetId) ? assetId.slice(0, -PREVIEW_ENDING.length) : assetId;
