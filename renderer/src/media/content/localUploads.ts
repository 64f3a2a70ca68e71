import { isImageAttachment } from "../../editors/text/media.js";
import type { MediaAccess } from "../mediaAccess.js";
import { attachmentMediaKey, mediaKey } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { PENDING } from "../store/MediaStates.js";
import { messageOf } from "../transfers/transferErrors.js";
import type { MediaContext } from "./mediaContext.js";
import { isRecoverableMediaAssetUploadError, uploadMediaAsset } from "./uploadMediaAsset.js";

/** An upload is seen for at least that long, or its progress would only flash. */
const MIN_UPLOAD_MS = 450;

/** The editor inserts an attachment, whose upload it is about to start. */
export function markAttachmentMediaPending(
  { localUploads, states }: MediaContext,
  code: string,
  { assetId }: MediaAttachment,
): void {
  if (assetId === undefined) return;
  const key = mediaKey(code, assetId);
  if (!localUploads.has(key)) localUploads.set(key, { blob: null, release: states.hold([key]) });
  states.setMediaState(key, PENDING);
}

/**
 * The editor has the content: it is kept in this window, and a picture is shown from it at once. Resolves to whether it
 * outlives the window.
 */
export async function cacheLocalAttachmentBlob(
  context: MediaContext,
  code: string,
  attachment: MediaAttachment,
  blob: Blob,
): Promise<boolean> {
  const { assetId } = attachment;
  if (assetId === undefined) return false;
  const key = mediaKey(code, assetId);
  const upload = context.localUploads.get(key);
  if (upload) upload.blob = blob;
  if (isImageAttachment(attachment))
    context.states.showBlob(key, blob, { status: "pending", sourceAssetId: assetId });
  return keepBlob(context, code, assetId, blob);
}

/**
 * Stores it in this window. A file of the user may be moved or deleted a moment later: what counts from then on is the
 * stored copy. Resolves to whether there is one.
 */
export async function keepBlob(
  { memory, database }: MediaContext,
  code: string,
  assetId: string,
  blob: Blob,
): Promise<boolean> {
  const key = mediaKey(code, assetId);
  memory.rememberMediaBlob(key, blob);
  await database.addMediaBlobIfAbsent(code, assetId, blob).catch(() => false);
  const stored = await database.readStoredMediaBlobSafely(code, assetId);
  if (stored && memory.get(key) === blob) memory.rememberMediaBlob(key, stored);
  return stored !== null;
}

/** The upload has ended, or the content stays in this window. */
export function markAttachmentMediaReady(
  context: MediaContext,
  code: string,
  attachment: MediaAttachment,
  blob: Blob,
): void {
  const { assetId } = attachment;
  if (assetId === undefined) return;
  const { localUploads, states } = context;
  const key = mediaKey(code, assetId);
  const upload = localUploads.get(key);
  localUploads.delete(key);
  if (upload?.blob !== blob) void keepBlob(context, code, assetId, blob);
  const { url } = states.get(key);
  const state = { status: "ready", sourceAssetId: assetId } as const;
  // The same picture keeps its address, and nothing flickers.
  if (!isImageAttachment(attachment)) states.setMediaState(key, state);
  else if (url && upload?.blob === blob) states.setMediaState(key, { ...state, url });
  else states.showBlob(key, blob, state);
  upload?.release();
}

/** The upload has failed for good. What this window has is shown all the same, marked as not shared. */
export function markAttachmentMediaFailed(
  context: MediaContext,
  code: string,
  attachment: MediaAttachment,
  message: string,
): void {
  const { assetId } = attachment;
  if (assetId === undefined) return;
  const key = mediaKey(code, assetId);
  const upload = context.localUploads.get(key);
  context.relay.refuse(key, message, true);
  if (upload?.blob) {
    markAttachmentMediaReady(context, code, attachment, upload.blob);
    return;
  }
  context.localUploads.delete(key);
  context.states.setMediaState(key, { status: "error", error: message });
  upload?.release();
}

/** All of that for one new attachment. */
export async function shareNewAttachment(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  file: Blob,
): Promise<void> {
  markAttachmentMediaPending(context, code, attachment);
  const keeping = cacheLocalAttachmentBlob(context, code, attachment, file);
  let isSent = false;
  try {
    if (access.assetToken) isSent = await sendNewAttachment(context, code, access, attachment, file);
  } catch (error) {
    markAttachmentMediaFailed(context, code, attachment, messageOf(error));
    throw error;
  }
  markAttachmentMediaReady(context, code, attachment, file);
  // Sent by itself once there is room; until then the user has to know.
  const refusal = context.relay.refusal(attachmentMediaKey(code, attachment));
  if (refusal !== undefined) throw new Error(refusal);
  // Neither here nor there: it would be gone with the window, and nobody would know.
  if (!isSent && !(await keeping)) throw new Error("Could not write local media storage.");
}

/** False when it has to be sent later. */
async function sendNewAttachment(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  file: Blob,
): Promise<boolean> {
  const { clock } = context;
  const startedAt = clock.now();
  try {
    await uploadMediaAsset(context, code, access, attachment, file);
  } catch (error) {
    if (!isRecoverableMediaAssetUploadError(error)) throw error;
    return false;
  }
  const rest = startedAt + MIN_UPLOAD_MS - clock.now();
  if (rest > 0) await new Promise<void>((resolve) => clock.after(rest, resolve));
  return true;
}
