import {
  type Attachment,
  insertInlineAttachment,
  MEDIA_PLACEHOLDER,
  type NuvrelNote,
  remapRichTextAfterEdit,
} from "@vantorel/protocol";
import { isImageAttachment } from "../../editors/index.js";

const DEFAULT_IMAGE_WIDTH = 0.5;

const isPlaced = ({ textOffset }: Attachment, text: string): boolean =>
  textOffset !== undefined && text[textOffset] === MEDIA_PLACEHOLDER;

/** The note with every attachment in its text: earlier versions kept them beside it. The same note when all are. */
export function placeAttachments(note: NuvrelNote): NuvrelNote {
  const astray = note.attachments.filter((attachment) => !isPlaced(attachment, note.text));
  if (astray.length === 0) return note;
  let { text, richText } = note;
  let attachments = note.attachments.filter((attachment) => !astray.includes(attachment));
  for (const attachment of astray) {
    const kind = attachment.kind ?? (isImageAttachment(attachment) ? "image" : "file");
    const described = {
      ...attachment,
      kind,
      ...(kind === "image" && { displayWidth: attachment.displayWidth ?? DEFAULT_IMAGE_WIDTH }),
      createdAt: attachment.createdAt ?? note.createdAt,
    } as Attachment;
    const end = { start: text.length, end: text.length };
    const placed = insertInlineAttachment(text, attachments, described, end);
    richText = richText && remapRichTextAfterEdit(text, placed.text, richText);
    ({ text, attachments } = placed);
  }
  return { ...note, text, attachments, ...(richText && { richText }) };
}
