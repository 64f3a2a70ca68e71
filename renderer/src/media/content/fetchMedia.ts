/*
 * Finds the content of assets: first in memory, then in the database, and last at the relay, over
 * the secure connection if it is open and by plain HTTP otherwise. What was fetched goes into
 * memory and the database, so the next lookup ends here. Callers that want the same asset at the
 * same time share one run through the context's fetches. What the relay answers about having an
 * asset is noted in the context's relay holdings, which later questions consult first.
 */
import { runOnce } from "@vantorel/protocol";
import type { MediaAccess } from "../mediaAccess.js";
import { mediaKey } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { downloadSecureAssetBlob } from "../transfers/downloadSecureAsset.js";
import { secureAssetExists } from "../transfers/secureTransfers.js";
import { AssetTransferRefusal } from "../transfers/transferErrors.js";
import { mediaAssetUrl, mediaAuthHeaders } from "./assetHttp.js";
import type { MediaContext } from "./mediaContext.js";

/** The asset as this window has it. */
export async function findLocalBlob(
  { memory, database }: MediaContext,
  code: string,
  assetId: string,
): Promise<Blob | null> {
  const key = mediaKey(code, assetId);
  const cached = memory.get(key);
  if (cached) return cached;
  const stored = await database.readStoredMediaBlobSafely(code, assetId);
  if (stored) memory.rememberMediaBlob(key, stored);
  return stored;
}

/** The asset from the nearest place that has it. It stays in this window. */
async function fetchMediaAsset(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  assetId: string,
  isUrgent: boolean,
): Promise<Blob> {
  const { memory, database, downloads, relay } = context;
  const key = mediaKey(code, assetId);
  const local = await findLocalBlob(context, code, assetId);
  if (local) return local;
  // Checked only after the local lookup, so what this window has can be opened without a token.
  if (!access.assetToken) throw new Error("Reconnect Vantorel to access this media.");
  const blob = await downloads
    .run(key, isUrgent, () =>
      context.channel.isSecureAttachmentConnectionOpen
        ? downloadSecureAssetBlob(context, assetId)
        : fetchOverHttp(context, code, access, assetId),
    )
    .catch((error) => {
      // Only a refusal counts as the relay's word that it lacks the asset. Other failures, such as
      // a broken connection, say nothing about that.
      if (error instanceof AssetTransferRefusal) relay.note(key, false);
      throw error;
    });
  memory.rememberMediaBlob(key, blob);
  await database.putStoredMediaBlobSafely(code, assetId, blob);
  return blob;
}

/** The same; whoever asks for what is on its way already gets it too. */
export function fetchMediaAssetOnce(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  assetId: string,
  isUrgent = true,
): Promise<Blob> {
  const key = mediaKey(code, assetId);
  // A background fetch of this key may already be waiting. runOnce would then return that one and
  // ignore this call's urgency, so the queue has to be told separately.
  if (isUrgent) context.downloads.hurry(key);
  return runOnce(context.fetches, key, () => fetchMediaAsset(context, code, access, assetId, isUrgent));
}

/**
 * Without no-store, a HEAD could be answered from the browser's cache instead of by the relay.
 */
const request = async (
  { findRelayUrl }: MediaContext,
  code: string,
  access: MediaAccess,
  assetId: string,
  method: string,
) =>
  fetch(mediaAssetUrl(code, assetId, await findRelayUrl(code)), {
    method,
    headers: mediaAuthHeaders(access),
    cache: "no-store",
  });

/**
 * Takes the parameters of request except the last, the method.
 */
async function fetchOverHttp(
  ...where: Parameters<typeof request> extends [...infer Rest, string] ? Rest : never
) {
  const response = await request(...where, "GET");
  if (!response.ok) throw new Error("Media is not available from a paired device yet.");
  return response.blob();
}

/** Whether the relay has the asset. False as well when it can't be asked. */
export async function mediaAssetExistsOnRelay(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  assetId: string,
): Promise<boolean> {
  const { relay, channel } = context;
  const key = mediaKey(code, assetId);
  if (!access.assetToken) return false;
  // Only a known yes saves the question. A noted lack is asked again, because another device may
  // have uploaded the asset since.
  if (relay.holds(key)) return true;
  const { connection } = relay;
  try {
    const exists = channel.isSecureAttachmentConnectionOpen
      ? await secureAssetExists(context, assetId)
      : (await request(context, code, access, assetId, "HEAD")).ok;
    // The connection may have changed during the wait, and begin() has then emptied the holdings.
    // An answer from the earlier connection still goes to the caller but must not be noted for the
    // new one.
    if (connection === relay.connection) relay.note(key, exists);
    return exists;
  } catch {
    return false;
  }
}

/** The content of an attachment, from wherever it is. */
export async function getAttachmentBlob(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  { assetId, dataUrl }: MediaAttachment,
): Promise<Blob> {
  if (assetId !== undefined) return fetchMediaAssetOnce(context, code, access, assetId);
  if (!dataUrl) throw new Error("The original file is not available.");
  return decodeDataUrl(dataUrl);
}

/** Without a request, which a page's rules may forbid. */
function decodeDataUrl(dataUrl: string): Blob {
  // For "data:image/png;base64,iVBO" the comma is at 21, the slice from 5 gives
  // "image/png;base64", and the type is "image/png". What follows the comma has to be base64.
  const comma = dataUrl.indexOf(",");
  const [type = ""] = dataUrl.slice("data:".length, comma).split(";", 1);
  return new Blob([Uint8Array.from(atob(dataUrl.slice(comma + 1)), (character) => character.charCodeAt(0))], {
    type,
  });
}
