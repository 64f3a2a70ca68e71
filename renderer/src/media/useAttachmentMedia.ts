import type { Attachment } from "@vantorel/protocol";
import type { MediaAccess } from "./mediaAccess.js";
import type { MediaState } from "./windowMedia.js";

/**
 * The states of a note's attachments by their ids, for the editors' `mediaStates`. Loads what is missing for as long as
 * the component is there. Lists with equal content are equal, and so are the results. Without `eager` no picture gets
 * an address.
 */
export declare function useAttachmentMedia(
  code: string,
  access: MediaAccess,
  attachments: readonly Attachment[],
  eager?: boolean,
): Readonly<Record<string, MediaState>>;
