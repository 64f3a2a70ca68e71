/*
 * Writes an attachment to a file through the desktop bridge, in numbered chunks between a begin
 * and a finish. The chunks come straight from the relay if the secure connection is open and the
 * relay has the asset; otherwise the whole blob is obtained first and cut up here. Both ways write
 * to the same SavedFile, which keeps the bridge's id for the download. Any failure cancels the
 * file before the error is judged.
 */
import { SECURE_ASSET_CHUNK_BYTES } from "@vantorel/protocol";
import type { DownloadsBridge } from "../../bridge/desktopBridge.js";
import { sha256HexOfBlob } from "../../storage/sha256HexOfBlob.js";
import type { MediaAccess } from "../mediaAccess.js";
import { mediaKey } from "../mediaKeys.js";
import type { MediaAttachment } from "../mediaState.js";
import { receiveSecureAssetDownload } from "../transfers/downloadSecureAsset.js";
import { AssetTransferRefusal } from "../transfers/transferErrors.js";
import { getAttachmentBlob, mediaAssetExistsOnRelay } from "./fetchMedia.js";
import type { MediaContext } from "./mediaContext.js";

/**
 * Thrown by begin and recognised by its message in saveAttachmentToDisk, which turns it into a
 * normal end.
 */
const CANCELLED = "download_cancelled";

/** Lets the user save the content. False without a bridge; true also when the user changes their mind. */
export async function saveAttachmentToDisk(
  context: MediaContext,
  bridge: DownloadsBridge | undefined,
  code: string,
  access: MediaAccess,
  attachment: MediaAttachment,
): Promise<boolean> {
  if (!bridge) return false;
  const file = createSavedFile(bridge);
  try {
    if (!(await streamFromRelay(context, file, code, access, attachment))) {
      const blob = await getAttachmentBlob(context, code, access, attachment);
      // Size and hash are announced before the first chunk, so the whole blob is hashed
      // beforehand.
      await file.begin(attachment.name, blob.size, await sha256HexOfBlob(blob));
      // With chunks of 4 bytes, a blob of 10 would give 0–4, 4–8 and 8–10 as index 0, 1 and 2;
      // slice stops at the end by itself. An empty blob appends nothing and is finished at once.
      for (let start = 0, index = 0; start < blob.size; start += SECURE_ASSET_CHUNK_BYTES, index++) {
        const bytes = await blob.slice(start, start + SECURE_ASSET_CHUNK_BYTES).arrayBuffer();
        await file.append(new Uint8Array(bytes), index);
      }
    }
    await file.finish();
    return true;
  } catch (error) {
    await file.cancel();
    if (error instanceof Error && error.message === CANCELLED) return true;
    throw error;
  }
}

/**
 * Nothing of it ever lies in the window as a whole. False: the relay can't be asked, doesn't have it itself or has lost
 * it; this window may hold it all the same.
 */
async function streamFromRelay(
  context: MediaContext,
  file: SavedFile,
  code: string,
  access: MediaAccess,
  { assetId, name }: MediaAttachment,
): Promise<boolean> {
  if (assetId === undefined || !context.channel.isSecureAttachmentConnectionOpen) return false;
  if (!(await mediaAssetExistsOnRelay(context, code, access, assetId))) return false;
  const key = mediaKey(code, assetId);
  try {
    await context.downloads.run(key, true, () =>
      receiveSecureAssetDownload(context, assetId, {
        // The attachment's own name comes first; the relay's is used when that is empty.
        begin: (descriptor) => file.begin(name || descriptor.name, descriptor.byteLength, descriptor.sha256),
        take: file.append,
      }),
    );
    return true;
  } catch (error) {
    // Falling back to the blob is possible only while no file has been begun, as the caller begins
    // one again. The user's cancelling isn't a refusal and is passed on.
    if (file.isBegun || !(error instanceof AssetTransferRefusal)) throw error;
    context.relay.note(key, false);
    return false;
  }
}

interface SavedFile {
  readonly isBegun: boolean;
  begin(name: string, byteLength: number, sha256: string): Promise<void>;
  append(bytes: Uint8Array, index: number): Promise<void>;
  finish(): Promise<void>;
  /** Never fails. */
  cancel(): Promise<void>;
}

/**
 * The methods share id through the closure and don't use this, so append can be handed over on its
 * own.
 */
function createSavedFile(bridge: DownloadsBridge): SavedFile {
  let id: string | null = null;
  const requireId = () => {
    if (id === null) throw new Error("The download was cancelled.");
    return id;
  };
  return {
    // A getter, because id changes after the object is made; a plain property would stay false.
    get isBegun() {
      return id !== null;
    },
    async begin(name, byteLength, sha256) {
      const answer = await bridge.begin({ name, byteLength, sha256 });
      // id stays null here, so the cancel that follows doesn't call the bridge.
      if (answer.canceled) throw new Error(CANCELLED);
      id = answer.id;
    },
    async append(bytes, index) {
      await bridge.append(requireId(), index, bytes);
    },
    async finish() {
      await bridge.finish(requireId());
    },
    async cancel() {
      // A failure to cancel is swallowed, or it would replace the error that led here.
      if (id !== null) await bridge.cancel(id).catch(() => {});
    },
  };
}
