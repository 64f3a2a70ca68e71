/*
 * Brings window and relay level for a list of attachments. Those that are settled, still waiting
 * for their next try or being inserted by this window are passed over; the others go through a
 * small worker pool. For each, the asset is fetched if the window lacks it, then sent if the relay
 * lacks it, and a picture's preview follows. The outcome goes into the relay holdings, which
 * decide when a later call tries again. The views are told once at the end, and only if something
 * was moved.
 */
import { runOnce } from "@vantorel/protocol";
import { isImageAttachment } from "../../editors/text/media.js";
import type { MediaAccess } from "../mediaAccess.js";
import { announceAvailableAssets } from "../mediaEvents.js";
import { mediaKey, previewAssetId } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { fetchMediaAssetOnce, findLocalBlob, mediaAssetExistsOnRelay } from "./fetchMedia.js";
import type { MediaContext } from "./mediaContext.js";
import { runWorkerPool } from "./runWorkerPool.js";
import { uploadMediaAsset } from "./uploadMediaAsset.js";

const REPLICATIONS_AT_ONCE = 3;

/**
 * Sees to it that the window and the relay both have these attachments, as far as anybody has them. To be called again
 * and again: it does something only for those that are missing and whose next try is due. Never fails.
 */
export async function ensureAttachmentsReplicated(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachments: readonly MediaAttachment[],
): Promise<void> {
  if (!access.assetToken) return;
  const { relay, localUploads, replications } = context;
  // By asset id, so attachments that share an asset lead to one replication; the last of them in
  // the list is used.
  const assets = new Map<string, MediaAttachment>();
  // Replications that an earlier call began. They are waited for at the end but take no place in
  // this call's pool.
  const underWay: Promise<unknown>[] = [];
  for (const attachment of attachments) {
    const { assetId, uploadingDeviceId } = attachment;
    if (assetId === undefined) continue;
    const key = mediaKey(code, assetId);
    const running = replications.get(key);
    // A long film holds up nobody else.
    if (running !== undefined) underWay.push(running.catch(() => {}));
    else if (!relay.isSettled(key, uploadingDeviceId !== undefined) && !localUploads.has(key))
      assets.set(assetId, attachment);
  }
  let isChanged = false;
  await runWorkerPool([...assets], REPLICATIONS_AT_ONCE, async ([assetId, attachment]) => {
    const replicate = () => replicateAsset(context, code, access, attachment, assetId);
    // The await has to stand before the ||: with isChanged first, the first asset moved would keep
    // all later ones from being replicated. A failure leaves isChanged as it is, and the pool goes
    // on.
    isChanged = (await runOnce(replications, mediaKey(code, assetId), replicate)) || isChanged;
  });
  await Promise.all(underWay);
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
    // Fetching comes first because sending reads the local copy. If nobody has the asset this
    // throws, and the catch below postpones it.
    const isFetched = await fetchMissing(context, code, access, assetId);
    // The editor puts an attachment into its note a moment before it begins to send it.
    if (localUploads.has(key)) return false;
    const isSent = await sendMissing(context, code, access, attachment, assetId);
    const previewId = isImageAttachment(attachment) ? previewAssetId(assetId) : null;
    const isPreviewMoved =
      previewId && (await replicatePreview(context, code, access, attachment, previewId));
    // Reached also when the relay has refused the asset for good, so that it isn't tried over and
    // over. An outcome from an earlier connection is dropped, since begin() has cleared the
    // outcomes for the new one.
    if (connection === relay.connection) relay.settle(key);
    return isFetched || isSent || Boolean(isPreviewMoved);
  } catch (error) {
    // Failures in a row wait 1, 2, 4, 8, 16 and then 30 seconds, as twice 16 is over the maximum.
    // A preview that fails postpones the whole attachment, too.
    if (connection === relay.connection) relay.postpone(key, attachment.uploadingDeviceId !== undefined);
    throw error;
  }
}

const isLocal = async ({ memory, database }: MediaContext, code: string, assetId: string) =>
  memory.get(mediaKey(code, assetId)) !== null || database.isStored(code, assetId);

/** Whether it had to be fetched. Fails when nobody has it. */
async function fetchMissing(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  assetId: string,
): Promise<boolean> {
  if (await isLocal(context, code, assetId)) return false;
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
  // A refusal that isn't for good doesn't stop here: the upload is tried again.
  if (context.relay.isRefusedForGood(mediaKey(code, assetId))) return false;
  if (await mediaAssetExistsOnRelay(context, code, access, assetId)) return false;
  const blob = await findLocalBlob(context, code, assetId);
  if (!blob) return false;
  // For a preview the attachment still carries the picture's own asset id, so it has to be
  // replaced, or the preview would be sent under the picture's id.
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
    // The attachment's type describes the original, not its preview. A blob without a type has an
    // empty string here, which falls back to JPEG.
    const mimeType = preview.type || "image/jpeg";
    const described = { ...attachment, mimeType };
    return sendMissing(context, code, access, described, previewId);
  }
  // Unlike the asset itself, a preview known to be missing isn't asked for again until something
  // notes it as held or a new connection begins.
  if (context.relay.lacks(mediaKey(code, previewId))) return false;
  if (!(await mediaAssetExistsOnRelay(context, code, access, previewId))) return false;
  await fetchMediaAssetOnce(context, code, access, previewId, false);
  // Makes isLoaded false for the picture, so the next load looks for a source again and finds the
  // preview, now stored here, before the original. Set only after the fetch, or that load could
  // come too early. The asset id is there because attachments without one are skipped at the
  // start.
  context.outdated.add(mediaKey(code, attachment.assetId!));
  return true;
}
