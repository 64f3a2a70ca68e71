import type { AttachmentMediaState } from "../editors/text/media.js";

/** As much of an attachment as its content depends on; one that is not yet in a note has no more. */
export interface MediaAttachment {
  readonly id: string;
  /** Absent for an old attachment, which carries its content in `dataUrl`. */
  readonly assetId?: string | undefined;
  readonly dataUrl?: string | undefined;
  readonly kind?: "image" | "file";
  readonly name: string;
  readonly mimeType: string;
  /** The device that still uploads it. */
  readonly uploadingDeviceId?: string | undefined;
}

/** How an attachment stands in this window. */
export interface MediaState extends AttachmentMediaState {
  /** The asset whose bytes the address shows: the attachment's own, or its smaller preview. */
  sourceAssetId?: string;
  /** Why it can't be shown. */
  error?: string;
}
