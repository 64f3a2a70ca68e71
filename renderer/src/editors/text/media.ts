import { sanitizeAttachmentFilename } from "@vantorel/protocol";

/** How an attachment's content arrives. Whoever loads attachments hands these to the editor. */
export interface AttachmentMediaState {
  status: "pending" | "ready" | "error";
  /** Address of the picture; an image on its way may have one already, from a local copy. */
  url?: string;
  /** Whole percentage of a running transfer. */
  progress?: number;
  /** The other devices can't get it; a sentence that says why. */
  unshared?: string;
}

/** By attachment id. An attachment without a state is on its way. */
export type MediaStates = Readonly<Record<string, AttachmentMediaState>>;

export const NO_MEDIA_STATES: MediaStates = Object.freeze({});

/** Inline media or the scroll position of an editor may have moved; whoever places something over them measures again. */
export const MEDIA_LAYOUT_EVENT = "nuvrel-media-layout";

let layoutFrame = 0;

/** Sends that event with the next frame, once for all that asked: a board holds an editor for every pin. */
export const dispatchMediaLayout = (): void => {
  if (layoutFrame !== 0) return;
  layoutFrame = requestAnimationFrame(() => {
    layoutFrame = 0;
    window.dispatchEvent(new Event(MEDIA_LAYOUT_EVENT));
  });
};

/** The picture of an attachment can't be shown, and another source may have a better one. */
export const MEDIA_RENDER_ERROR_EVENT = "nuvrel-media-render-error";

export const dispatchMediaRenderError = (attachment: { id: string; assetId?: string }): void => {
  const detail = { attachmentId: attachment.id, assetId: attachment.assetId };
  window.dispatchEvent(new CustomEvent(MEDIA_RENDER_ERROR_EVENT, { detail }));
};

export const isImageAttachment = (attachment: { kind?: "image" | "file"; mimeType: string }): boolean =>
  attachment.kind === undefined ? attachment.mimeType.startsWith("image/") : attachment.kind === "image";

/** The name under which a file would be saved: nothing in it makes it read as another one. */
export const shownName = ({ name }: { name: string }): string =>
  sanitizeAttachmentFilename(name, "Vantorel file");

/** Smaller images could no longer be grabbed. */
const MIN_DISPLAY_WIDTH = 0.1;

/** The share of the text's width that an image may take. */
export const clampDisplayWidth = (width: number): number =>
  Math.min(1, Math.max(MIN_DISPLAY_WIDTH, width || 0));
