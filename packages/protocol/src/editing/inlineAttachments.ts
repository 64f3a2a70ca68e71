import { MEDIA_PLACEHOLDER } from "../note/attachment.js";
import type { AssetAttachment, Attachment, RichText, TextSelection } from "../note/types.js";
import { normalizeRichText } from "./richText/normalizeRichText.js";
import { remapRichTextAfterEdit } from "./richText/remapRichTextAfterEdit.js";
import { textEditSpan } from "./richText/textEditSpan.js";
import { caretAt, clampTextOffset, clampTextSelection } from "./richText/textSelection.js";

/** A note's attachments after its text changed, and copies of those that lost their placeholder. */
export interface RemappedAttachments {
  attachments: Attachment[];
  removedAttachments: Attachment[];
}

export interface InlineAttachmentEdit extends RemappedAttachments {
  text: string;
  /** Where the caret goes. */
  selection: TextSelection;
}

export interface InlineAttachmentMove extends InlineAttachmentEdit {
  richText: RichText;
  moved: boolean;
}

/** An attachment that has no place in the text yet. */
export type UnplacedAttachment = Attachment | Omit<AssetAttachment, "textOffset">;

const copyAttachments = (attachments: readonly Attachment[]): Attachment[] =>
  attachments.map((attachment) => ({ ...attachment }));
const placeAt = (attachment: UnplacedAttachment, textOffset: number): Attachment =>
  ({ ...attachment, textOffset }) as Attachment;

/** Where the attachment stands in a text; undefined for one that stands beside it. */
const offsetOf = (attachment: Attachment): number | undefined =>
  Number.isInteger(attachment.textOffset) ? attachment.textOffset : undefined;

/** The offset of the attachment's placeholder in the text; undefined where it has none. */
const placeholderOf = ({ textOffset = -1 }: Attachment, text: string): number | undefined =>
  text[textOffset] === MEDIA_PLACEHOLDER ? textOffset : undefined;

/** Puts the attachment in the place of the selection. Attachments within the selection leave the note. */
export function insertInlineAttachment(
  text: string,
  attachments: readonly Attachment[],
  attachment: UnplacedAttachment,
  selection: TextSelection,
): InlineAttachmentEdit {
  const { start, end } = clampTextSelection(selection, text.length);
  const kept: Attachment[] = [];
  const removedAttachments: Attachment[] = [];
  for (const existing of attachments) {
    const offset = offsetOf(existing);
    if (offset === undefined || offset < start) kept.push({ ...existing });
    else if (offset < end) removedAttachments.push({ ...existing });
    else kept.push(placeAt(existing, offset + 1 - (end - start)));
  }
  return {
    text: text.slice(0, start) + MEDIA_PLACEHOLDER + text.slice(end),
    attachments: [...kept, placeAt(attachment, start)],
    removedAttachments,
    selection: caretAt(start + 1),
  };
}

/**
 * Carries the attachments across a change of the text; those whose placeholder the edit replaced are taken out.
 * Two neighbouring placeholders look alike, so whoever knows which one was deleted names its attachment.
 */
export function remapInlineAttachmentOffsets(
  previous: string,
  next: string,
  attachments: readonly Attachment[],
  options: { removedAttachmentIds?: readonly string[] } = {},
): RemappedAttachments {
  const removedIds = new Set(options.removedAttachmentIds);
  const removed = attachments.filter((attachment) => removedIds.has(attachment.id));
  const gaps = new Set(
    removed.map((attachment) => placeholderOf(attachment, previous)).filter((offset) => offset !== undefined),
  );
  const remaining = attachments
    .filter((attachment) => !removedIds.has(attachment.id))
    .map((attachment) => {
      const offset = offsetOf(attachment);
      if (offset === undefined) return attachment;
      return placeAt(attachment, offset - [...gaps].filter((gap) => gap < offset).length);
    });
  const followed = followEdit(cutCharacters(previous, gaps), next, remaining);
  return {
    attachments: followed.attachments,
    removedAttachments: [...copyAttachments(removed), ...followed.removedAttachments],
  };
}

function cutCharacters(text: string, offsets: ReadonlySet<number>): string {
  let rest = "";
  let from = 0;
  for (const offset of [...offsets].sort((left, right) => left - right)) {
    rest += text.slice(from, offset);
    from = offset + 1;
  }
  return rest + text.slice(from);
}

function followEdit(previous: string, next: string, attachments: readonly Attachment[]): RemappedAttachments {
  const span = textEditSpan(previous, next);
  const kept: Attachment[] = [];
  const removedAttachments: Attachment[] = [];
  for (const attachment of attachments) {
    const offset = offsetOf(attachment);
    if (offset === undefined) {
      kept.push({ ...attachment });
      continue;
    }
    const isReplaced = offset >= span.prefix && offset < span.previousEnd;
    const nextOffset = offset >= span.previousEnd ? offset + span.nextEnd - span.previousEnd : offset;
    const stands = previous[offset] === MEDIA_PLACEHOLDER && next[nextOffset] === MEDIA_PLACEHOLDER;
    if (stands && !isReplaced) kept.push(placeAt(attachment, nextOffset));
    else removedAttachments.push({ ...attachment });
  }
  return { attachments: kept, removedAttachments };
}

/** Takes an attachment out of the note, together with its placeholder where it has one. */
export function removeInlineAttachment(
  text: string,
  attachments: readonly Attachment[],
  attachmentId: string,
): InlineAttachmentEdit {
  const attachment = attachments.find(({ id }) => id === attachmentId);
  const offset = attachment && placeholderOf(attachment, text);
  if (offset !== undefined) {
    const next = text.slice(0, offset) + text.slice(offset + 1);
    const removedAttachmentIds = [attachmentId];
    return {
      text: next,
      ...remapInlineAttachmentOffsets(text, next, attachments, { removedAttachmentIds }),
      selection: caretAt(offset),
    };
  }
  return {
    text,
    attachments: copyAttachments(attachments.filter(({ id }) => id !== attachmentId)),
    removedAttachments: attachment ? [{ ...attachment }] : [],
    selection: caretAt(text.length),
  };
}

/** Moves an attachment to an offset of the text as it is now. Dropped beside itself, it stays where it is. */
export function moveInlineAttachment(
  text: string,
  richText: RichText | undefined,
  attachments: readonly Attachment[],
  attachmentId: string,
  targetOffset: number,
): InlineAttachmentMove {
  const formatting = normalizeRichText(text, richText);
  const stay = (caret: number): InlineAttachmentMove => ({
    text,
    richText: formatting,
    attachments: copyAttachments(attachments),
    removedAttachments: [],
    selection: caretAt(caret),
    moved: false,
  });
  const attachment = attachments.find(({ id }) => id === attachmentId);
  const offset = attachment && placeholderOf(attachment, text);
  if (offset === undefined) return stay(text.length);
  const target = clampTextOffset(targetOffset, text.length);
  const destination = target > offset ? target - 1 : target;
  if (destination === offset) return stay(offset + 1);

  const removal = removeInlineAttachment(text, attachments, attachmentId);
  const insertion = insertInlineAttachment(
    removal.text,
    removal.attachments,
    attachment!,
    caretAt(destination),
  );
  const withoutAttachment = remapRichTextAfterEdit(text, removal.text, formatting);
  const carried = remapRichTextAfterEdit(removal.text, insertion.text, withoutAttachment);
  return { ...insertion, richText: normalizeRichText(insertion.text, carried), moved: true };
}
