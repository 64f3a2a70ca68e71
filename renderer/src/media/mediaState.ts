import type { AttachmentMediaState } from "../editors/text/media.js";

/** How an attachment stands in this window. */
export interface MediaState extends AttachmentMediaState {
  /** The asset whose bytes the address shows: the attachment's own, or its smaller preview. */
  sourceAssetId?: string;
  /** Why it can't be shown. */
  error?: string;
}
