import type { Attachment } from "@vantorel/protocol";
import type { AttachmentMediaState } from "../editors/text/media.js";
import type { MediaAccess } from "./mediaAccess.js";

/** How an attachment stands in this window. */
export interface MediaState extends AttachmentMediaState {
  /** The asset whose bytes the address shows: the attachment's own, or its smaller preview. */
  sourceAssetId?: string;
  /** Why it can't be shown. */
  error?: string;
}

/**
 * All that screens do with a note's attachments; `code` is the session's room. To show them, use the hook
 * `useAttachmentMedia`. To insert one: describe it with `chooseMediaMimeType` and `chooseAttachmentKind`, call
 * `shareNewAttachment`, put it into the note right away, and take the upload marker off when the promise has settled.
 */
export interface WindowMedia {
  /**
   * Shows the new attachment from its file at once, keeps it in this window and sends it to the relay. Resolves when
   * the relay has it, and also when it has to wait for a connection: it is sent later then. Rejects when the relay
   * refuses it for good: it stays on this desktop, marked as not shared.
   */
  shareNewAttachment(code: string, access: MediaAccess, attachment: Attachment, file: Blob): Promise<void>;
  /** The content, from wherever it is. Fails with a sentence that `describeMediaError` knows. */
  getAttachmentBlob(code: string, access: MediaAccess, attachment: Attachment): Promise<Blob>;
  /** True when it was saved or the user changed their mind; false where the desktop can't save files. */
  saveAttachmentToDisk(code: string, access: MediaAccess, attachment: Attachment): Promise<boolean>;
}
