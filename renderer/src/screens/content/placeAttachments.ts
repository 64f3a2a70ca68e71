import {
  type Attachment,
  caretAt,
  insertInlineAttachment,
  MEDIA_PLACEHOLDER,
  type NuvrelNote,
  remapRichTextAfterEdit,
  type TextSelection,
} from "@vantorel/protocol";
import { isImageAttachment } from "../../editors/index.js";

const DEFAULT_IMAGE_WIDTH = 0.5;

const isPlaced = ({ textOffset }: Attachment, text: string): boolean =>
  textOffset !== undefined && text[textOffset] === MEDIA_PLACEHOLDER;

/** The note with a new attachment in the place of the selection. */
export function placeAttachment(note: NuvrelNote, attachment: Attachment, place: TextSelection): NuvrelNote {
  const { text, attachments } = insertInlineAttachment(note.text, note.attachments, attachment, place);
  const richText = note.richText && remapRichTextAfterEdit(note.text, text, note.richText);
  return { ...note, text, attachments, ...(richText && { richText }) };
}

/** The note with every attachment in its text: earlier versions kept them beside it. The same note when all are. */
export function placeAttachments(note: NuvrelNote): NuvrelNote {
  const astray = note.attachments.filter((attachment) => !isPlaced(attachment, note.text));
  if (astray.length === 0) return note;
  let placed = {
    ...note,
    attachments: note.attachments.filter((attachment) => !astray.includes(attachment)),
  };
  for (const attachment of astray) {
    const kind = attachment.kind ?? (isImageAttachment(attachment) ? "image" : "file");
    const described = {
      ...attachment,
      kind,
      ...(kind === "image" && { displayWidth: attachment.displayWidth ?? DEFAULT_IMAGE_WIDTH }),
      createdAt: attachment.createdAt ?? note.createdAt,
    } as Attachment;
    placed = placeAttachment(placed, described, caretAt(placed.text.length));
  }
  return placed;
}
