import { runOnce } from "@vantorel/protocol";
import { isImageAttachment } from "../../editors/text/media.js";
import type { MediaAccess } from "../mediaAccess.js";
import { attachmentMediaKey, mediaKey, previewAssetId } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { messageOf } from "../transfers/transferErrors.js";
import { fetchMediaAssetOnce, findLocalBlob, mediaAssetExistsOnRelay } from "./fetchMedia.js";
import type { MediaContext } from "./mediaContext.js";
import { ensureAttachmentsReplicated } from "./replicateMedia.js";

const CANT_LOAD = "Could not load media";

/** Whether a view has all that it can get. Eager ones need an address for each picture. */
export function isLoaded(
  { states, brokenSources, outdated }: MediaContext,
  code: string,
  attachment: MediaAttachment,
  eager: boolean,
): boolean {
  const key = attachmentMediaKey(code, attachment);
  const { status, url, sourceAssetId = "" } = states.get(key);
  return (
    status === "ready" &&
    !outdated.has(key) &&
    !brokenSources.has(mediaKey(code, sourceAssetId)) &&
    (!eager || url !== undefined || !isImageAttachment(attachment))
  );
}

/** Brings the state of an attachment up to date. Never fails: what went wrong is in the state. */
export async function loadAttachmentMedia(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  eager: boolean,
): Promise<void> {
  const { states, localUploads, loads, brokenSources } = context;
  const { id, assetId, dataUrl } = attachment;
  const key = attachmentMediaKey(code, attachment);
  if (assetId === undefined) {
    if (dataUrl) states.setMediaState(key, { status: "ready", url: dataUrl, sourceAssetId: `legacy:${id}` });
    return;
  }
  if (localUploads.has(key) || isLoaded(context, code, attachment, eager)) return;
  await runOnce(loads, key, async () => {
    try {
      const find = () => findSource(context, code, access, attachment, assetId);
      let source = await find();
      // It may have turned out to be broken while it was being read.
      while (source && brokenSources.has(mediaKey(code, source.assetId))) source = await find();
      // What this window has inserted meanwhile shows its own picture.
      if (source === null || localUploads.has(key) || isLoaded(context, code, attachment, eager)) return;
      context.outdated.delete(key);
      const state = { status: "ready", sourceAssetId: source.assetId } as const;
      if (eager && isImageAttachment(attachment)) states.showBlob(key, source.blob, state);
      else states.setMediaState(key, state);
      void ensureAttachmentsReplicated(context, code, access, [attachment]);
    } catch (error) {
      // It stays while it is tried again, and doesn't change to and fro. A picture that is there stays too.
      if (states.get(key).url === undefined)
        states.setMediaState(key, { status: "error", error: messageOf(error) || CANT_LOAD });
    }
  });
}

interface Source {
  assetId: string;
  blob: Blob;
}

/**
 * What to show: the preview before the picture itself, but what is here before what would have to be fetched. Null:
 * nobody has anything yet.
 */
async function findSource(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  assetId: string,
): Promise<Source | null> {
  const { brokenSources, relay, channel } = context;
  const previewId = isImageAttachment(attachment) ? previewAssetId(assetId) : null;
  const candidates = [previewId, assetId].filter(
    (id): id is string => id !== null && !brokenSources.has(mediaKey(code, id)),
  );
  for (const id of candidates) {
    const blob = await findLocalBlob(context, code, id);
    if (blob) return { assetId: id, blob };
  }
  for (const id of candidates) {
    const isPreview = id !== assetId;
    const isAsked = isPreview || !channel.isSecureAttachmentConnectionOpen;
    const isKnownToMiss = isPreview && relay.lacks(mediaKey(code, id));
    if (isKnownToMiss || (isAsked && !(await mediaAssetExistsOnRelay(context, code, access, id)))) continue;
    return {
      assetId: id,
      blob: await fetchMediaAssetOnce(context, code, access, id, isImageAttachment(attachment)),
    };
  }
  if (!candidates.includes(assetId)) throw new Error(CANT_LOAD);
  return null;
}
