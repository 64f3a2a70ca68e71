/*
 * Sends one attachment's blob to the relay, over the secure connection when that is open and
 * otherwise over HTTP with retries. Both ways sort their failures: a
 * RecoverableMediaAssetUploadError may be tried again later, while other errors count as final.
 * uploadMediaAsset runs the transfer in the shared upload queue, records the outcome in the relay
 * holdings, tells the state listeners and rethrows a failure, so the caller sees it too.
 */
import { isImageAttachment } from "../../editors/text/media.js";
import type { MediaAccess } from "../mediaAccess.js";
import { mediaKey } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { identifyMedia } from "../mediaTypes.js";
import { isDefiniteRefusal, isFullRelay, messageOf } from "../transfers/transferErrors.js";
import { type AssetUpload, uploadSecureAsset } from "../transfers/uploadSecureAsset.js";
import { type HttpAnswer, mediaAssetUrl, mediaAuthHeaders, putMediaWithProgress } from "./assetHttp.js";
import type { MediaContext } from "./mediaContext.js";

/** Pauses before the second and the third try over HTTP. */
export const MEDIA_UPLOAD_RETRY_DELAYS_MS = [250, 750];

/** The upload may succeed later. Until then the attachment stays in this window. */
export class RecoverableMediaAssetUploadError extends Error {
  override readonly name = "RecoverableMediaAssetUploadError";
}

export const isRecoverableMediaAssetUploadError = (
  failure: unknown,
): failure is RecoverableMediaAssetUploadError => failure instanceof RecoverableMediaAssetUploadError;

/** Puts the content under the attachment's id into the relay. A refusal for good is remembered and never asked for again. */
export async function uploadMediaAsset(
  context: MediaContext,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
  blob: Blob,
  isUrgent = true,
): Promise<void> {
  const { assetId, name } = attachment;
  // Both checks stand before the try, so a missing id or token rejects without being recorded as a
  // refusal.
  if (assetId === undefined) throw new Error("Missing media asset ID.");
  if (!access.assetToken) throw new Error("Reconnect Vantorel before adding media.");
  const { relay, states, channel } = context;
  const key = mediaKey(code, assetId);
  try {
    await context.uploads.run(key, isUrgent, async () => {
      const { kind: proven, mimeType } = await identifyMedia(blob, name, attachment.mimeType);
      // What isn't an image attachment goes out as a file even if its bytes are a picture. An
      // image attachment does so when its bytes don't prove a picture.
      const kind = isImageAttachment(attachment) ? proven : "file";
      const upload: AssetUpload = { assetId, kind, name, mimeType, blob };
      // Asked inside the queued job, so what counts is the connection at the start of the
      // transfer, not at queueing.
      return channel.isSecureAttachmentConnectionOpen
        ? uploadSecureAsset(context, upload).catch(explainSecureFailure)
        : uploadOverHttp(context, code, access, upload);
    });
  } catch (error) {
    // Whatever isn't marked recoverable counts as final. The cause examined below is the one that
    // explainSecureFailure attaches; the HTTP way sets none.
    const isForGood = !isRecoverableMediaAssetUploadError(error);
    // What was only passed on came from another device, which has it.
    const isHereAlone = isUrgent && error instanceof Error && isFullRelay(error.cause);
    if (isForGood || isHereAlone) {
      relay.refuse(key, messageOf(error), isForGood);
      states.notifyMediaStateListeners();
    }
    throw error;
  }
  relay.note(key, true);
  states.notifyMediaStateListeners();
}

function explainSecureFailure(error: unknown): never {
  // Passed on unwrapped, so that uploadMediaAsset takes it as final.
  if (isDefiniteRefusal(error)) throw error;
  throw new RecoverableMediaAssetUploadError(messageOf(error) || UPLOAD_FAILED, { cause: error });
}

const UPLOAD_FAILED = "The media upload failed.";

async function uploadOverHttp(
  { clock, progress, findRelayUrl }: MediaContext,
  code: string,
  access: MediaAccess,
  { assetId, kind, mimeType, blob }: AssetUpload,
): Promise<void> {
  const headers = {
    "Content-Type": mimeType,
    "X-Nuvrel-Asset-Kind": kind,
    "X-Nuvrel-Asset-Size": String(blob.size),
    ...mediaAuthHeaders(access),
  };
  const put = async () => {
    const address = mediaAssetUrl(code, assetId, await findRelayUrl(code));
    return putMediaWithProgress(progress, address, headers, blob, assetId);
  };
  // Three tries at most: after a 503 it waits 250 ms, then 750 ms, and the third failure finds no
  // delay and is thrown. A 426 is thrown at once, though still as recoverable.
  for (let tries = 0; ; tries++) {
    // With the rejection turned into a value, a lost connection or a failed address lookup takes
    // the same retry path as a bad answer.
    const answer = await put().catch(
      (error: unknown) => new RecoverableMediaAssetUploadError(messageOf(error) || UPLOAD_FAILED),
    );
    const failure = answer instanceof Error ? answer : readUploadFailure(answer);
    if (!failure) return;
    const delay = MEDIA_UPLOAD_RETRY_DELAYS_MS[tries];
    const isPassing = answer instanceof Error || isPassingStatus(answer.status);
    if (delay === undefined || !isPassing) throw failure;
    await new Promise<void>((resolve) => clock.after(delay, resolve));
  }
}

const isPassingStatus = (status: number) => [408, 425, 429].includes(status) || status >= 500;
/** A relay that takes no plain requests answers 426: the attachment waits for the secure connection. */
const isRecoverableStatus = (status: number) => [401, 404, 426].includes(status) || isPassingStatus(status);

/** Null when the relay has taken the upload. */
export function readUploadFailure({ status, body, contentType }: HttpAnswer): Error | null {
  if (status >= 200 && status < 300) return null;
  const message = readRefusal(body, contentType) || `Upload failed (${status}).`;
  return isRecoverableStatus(status) ? new RecoverableMediaAssetUploadError(message) : new Error(message);
}

function readRefusal(body: string, contentType: string): string {
  if (!contentType.includes("application/json")) return body;
  try {
    // A body of null can't be destructured and ends in the catch like broken JSON, which returns
    // the raw text. With neither field the result is empty, and readUploadFailure falls back to,
    // say, "Upload failed (413)."
    const { error, message } = JSON.parse(body);
    return String(error ?? message ?? "");
  } catch {
    return body;
  }
}
