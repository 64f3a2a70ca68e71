import { type Attachment, type DrawingPath, MEDIA_PLACEHOLDER, type NuvrelNote } from "@vantorel/protocol";
import { isImageAttachment } from "../../editors/index.js";

/** The one thing that a simple note holds. */
export type CopyableContent =
  | { kind: "text"; text: string }
  | { kind: "image"; attachment: Attachment }
  | { kind: "drawing"; drawing: DrawingPath };

export const noteTextWithoutPlaceholders = ({ text }: Pick<NuvrelNote, "text">): string =>
  text.replaceAll(MEDIA_PLACEHOLDER, "");

/** Whether the note has a text to copy. */
export const hasText = (note: Pick<NuvrelNote, "text">): boolean =>
  noteTextWithoutPlaceholders(note).trim() !== "";

/** What Copy takes from the note: its text, or else its only picture or drawing. */
export function getCopyableContent(note: NuvrelNote): CopyableContent | null {
  if (hasText(note)) return { kind: "text", text: noteTextWithoutPlaceholders(note) };
  const { attachments, drawings } = note;
  if (attachments.length + drawings.length !== 1) return null;
  const [attachment] = attachments;
  if (!attachment) return { kind: "drawing", drawing: drawings[0]! };
  const isImage = isImageAttachment(attachment) || attachment.mimeType.startsWith("image/");
  return isImage ? { kind: "image", attachment } : null;
}

/** Whether the note came from another device, so that one rather copies from it than pastes into it. */
export const isCopyableNoteFromOtherClient = (note: NuvrelNote, clientId: string): boolean =>
  Boolean(note.createdByClientId) && note.createdByClientId !== clientId && getCopyableContent(note) !== null;
