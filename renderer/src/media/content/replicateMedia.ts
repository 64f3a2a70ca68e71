import { isImageAttachment } from "../../editors/text/media.js";
import type { MediaAccess } from "../mediaAccess.js";
import { announceAvailableAssets } from "../mediaEvents.js";
import { mediaKey, previewAssetId } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { fetchMediaAssetOnce, findLocalBlob, mediaAssetExistsOnRelay } from "./fetchMedia.js";
import { type MediaContext, runOnce } from "./mediaContext.js";
import { runWorkerPool } from "./runWorkerPool.js";
import { isRecoverableMediaAssetUploadError, uploadMediaAsset } from "./uploadMediaAsset.js";

const REPLICATIONS_AT_ONCE = 3;
/** Until an upload that the relay couldn't take just now is tried again. */
const REPLICATION_RETRY_MS = 5000;

/** Sees to it that the window and the relay both have these attachments, as far as either has them. Never fails. */
export async function ensureAttachmentsReplicated(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachments: readonly MediaAttachment[],
): Promise<void> {
  if (!access.assetToken) return;
  const assets = new Map<string, MediaAttachment>();
  for (const attachment of attachments) {
    const { assetId } = attachment;
    if (assetId !== undefined && !context.relay.isSettled(mediaKey(code, assetId)))
      assets.set(assetId, attachment);
  }
  let isChanged = false;
  await runWorkerPool([...assets], REPLICATIONS_AT_ONCE, async ([assetId, attachment]) => {
    const replicate = () => replicateAsset(context, code, access, attachment, assetId);
    isChanged = (await runOnce(context.replications, mediaKey(code, assetId), replicate)) || isChanged;
  });
  if (isChanged) announceAvailableAssets(context.events);
}

/** Whether anything had to be moved. */
async function replicateAsset(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  assetId: string,
): Promise<boolean> {
  const { relay, localUploads } = context;
  const { connection } = relay;
  const key = mediaKey(code, assetId);
  try {
    const isFetched = await fetchMissing(context, code, access, assetId);
    if (isFetched === null) relay.settle(key, false);
    if (isFetched === null || localUploads.has(key)) return false;
    const isSent = await sendMissing(context, code, access, attachment, assetId);
    const previewId = isImageAttachment(attachment) ? previewAssetId(assetId) : null;
    const isPreviewMoved =
      previewId && (await replicatePreview(context, code, access, attachment, previewId));
    if (connection === relay.connection) relay.settle(key, true);
    return isFetched || isSent || Boolean(isPreviewMoved);
  } catch (error) {
    // Not again with each letter that is typed.
    if (connection === relay.connection) relay.settle(key, false);
    if (isRecoverableMediaAssetUploadError(error)) replicateLater(context, code, access, attachment);
    throw error;
  }
}

const isLocal = async ({ memory, database }: MediaContext, code: string, assetId: string) =>
  memory.get(mediaKey(code, assetId)) !== null || database.isStored(code, assetId);

/** Whether it was fetched; null when nobody has it. */
async function fetchMissing(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  assetId: string,
): Promise<boolean | null> {
  if (await isLocal(context, code, assetId)) return false;
  if (context.relay.lacks(mediaKey(code, assetId))) return null;
  await fetchMediaAssetOnce(context, code, access, assetId, false);
  return true;
}

async function sendMissing(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  assetId: string,
): Promise<boolean> {
  if (context.relay.refusal(mediaKey(code, assetId)) !== undefined) return false;
  if (await mediaAssetExistsOnRelay(context, code, access, assetId)) return false;
  const blob = await findLocalBlob(context, code, assetId);
  if (!blob) return false;
  await uploadMediaAsset(context, code, access, { ...attachment, assetId }, blob, false);
  return true;
}

async function replicatePreview(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  previewId: string,
): Promise<boolean> {
  const preview = await findLocalBlob(context, code, previewId);
  if (preview) {
    const mimeType = preview.type || "image/jpeg";
    const described = { ...attachment, mimeType };
    return sendMissing(context, code, access, described, previewId);
  }
  if (context.relay.lacks(mediaKey(code, previewId))) return false;
  if (!(await mediaAssetExistsOnRelay(context, code, access, previewId))) return false;
  await fetchMediaAssetOnce(context, code, access, previewId, false);
  context.outdated.add(mediaKey(code, attachment.assetId!));
  return true;
}

/** Tries again in a while, as long as the connection lasts; the next one begins with all attachments anyway. */
export function replicateLater(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
): void {
  const { relay, retries, clock } = context;
  const { connection } = relay;
  const key = mediaKey(code, attachment.assetId!);
  if (retries.has(key)) return;
  retries.add(key);
  clock.after(REPLICATION_RETRY_MS, () => {
    retries.delete(key);
    if (connection !== relay.connection) return;
    relay.unsettle(key);
    void ensureAttachmentsReplicated(context, code, access, [attachment]);
  });
}
