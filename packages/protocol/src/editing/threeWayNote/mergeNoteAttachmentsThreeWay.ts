import { MEDIA_PLACEHOLDER } from "../../note/attachment.js";
import type { Attachment, NuvrelNote } from "../../note/types.js";
import { deepCopy } from "../../values/deepCopy.js";
import { remapInlineAttachmentOffsets } from "../inlineAttachments.js";
import { mergeListByIdThreeWay } from "./mergeValuesThreeWay.js";

/** A text and the attachments that stand in it. */
export interface PlacedAttachments {
  text: string;
  attachments: Attachment[];
}

/**
 * The merged attachments, each on a placeholder of its own in the merged text, which gets further ones at its end
 * where it has too few. Placeholders that belong to no attachment stay.
 */
export function mergeNoteAttachmentsThreeWay(
  target: NuvrelNote,
  base: NuvrelNote,
  current: NuvrelNote,
  mergedText: string,
): PlacedAttachments {
  const currentById = new Map(current.attachments.map((attachment) => [attachment.id, attachment]));
  const follow = (attachment: Attachment) => followCurrent(attachment, currentById.get(attachment.id));
  const attachments = mergeListByIdThreeWay(
    target.attachments.map(follow),
    base.attachments.map(follow),
    current.attachments,
  );

  const carried = new Map([...carryOffsets(target, mergedText), ...carryOffsets(current, mergedText)]);
  const used = new Set<number>();
  let text = mergedText;
  const place = (attachment: Attachment): void => {
    const preferred = carried.get(attachment.id) ?? attachment.textOffset;
    const offset = findPlaceholderOffset(text, preferred, used) ?? text.length;
    if (offset === text.length) text += MEDIA_PLACEHOLDER;
    used.add(offset);
    attachment.textOffset = offset;
  };
  const placed = attachments.filter((attachment) => Number.isInteger(attachment.textOffset));
  // One whose place is gone must not take the place of one that still has its own.
  for (const attachment of placed) if (carried.has(attachment.id)) place(attachment);
  for (const attachment of placed) if (!carried.has(attachment.id)) place(attachment);
  return { text, attachments };
}

/** Neither the progress of an upload nor text typed in front of an attachment is a change of the attachment. */
function followCurrent(attachment: Attachment, current: Attachment | undefined): Attachment {
  if (!current) return attachment;
  const followed = deepCopy(attachment);
  delete followed.uploadingDeviceId;
  if (current.uploadingDeviceId !== undefined) followed.uploadingDeviceId = current.uploadingDeviceId;
  if (Number.isInteger(followed.textOffset) && Number.isInteger(current.textOffset))
    followed.textOffset = current.textOffset as number;
  return followed;
}

function* carryOffsets(note: NuvrelNote, text: string): Generator<[string, number]> {
  const { attachments } = remapInlineAttachmentOffsets(note.text, text, note.attachments);
  for (const { id, textOffset } of attachments) if (textOffset !== undefined) yield [id, textOffset];
}

/** The free placeholder at the preferred offset or nearest to it, or the first one without a preference. */
export function findPlaceholderOffset(
  text: string,
  preferred: number | undefined,
  used: ReadonlySet<number>,
): number | null {
  const isFree = (offset: number) => text[offset] === MEDIA_PLACEHOLDER && !used.has(offset);
  if (preferred !== undefined && isFree(preferred)) return preferred;
  let nearest: number | null = null;
  let offset = text.indexOf(MEDIA_PLACEHOLDER);
  for (; offset !== -1; offset = text.indexOf(MEDIA_PLACEHOLDER, offset + 1)) {
    if (!isFree(offset)) continue;
    if (preferred === undefined || !Number.isInteger(preferred)) return offset;
    if (nearest === null || Math.abs(offset - preferred) < Math.abs(nearest - preferred)) nearest = offset;
  }
  return nearest;
}
