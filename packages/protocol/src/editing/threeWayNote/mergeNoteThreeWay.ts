import { MEDIA_PLACEHOLDER } from "../../note/attachment.js";
import type { NuvrelNote, RichText } from "../../note/types.js";
import { deepCopy } from "../../values/deepCopy.js";
import { deepEqual } from "../../values/equality.js";
import { compactRichText } from "../richText/normalizeRichText.js";
import { remapRichTextAfterEdit } from "../richText/remapRichTextAfterEdit.js";
import { mergeNoteAttachmentsThreeWay, type PlacedAttachments } from "./mergeNoteAttachmentsThreeWay.js";
import { mergeTextThreeWay } from "./mergeTextThreeWay.js";
import { mergeListByIdThreeWayCopy, mergeValueThreeWay } from "./mergeValuesThreeWay.js";

/**
 * Repeats the change from base to target on the current note, as undo and redo do. Whatever the current note
 * changed itself since the base wins. Identity and times stay the current note's.
 */
export function mergeNoteThreeWay(target: NuvrelNote, base: NuvrelNote, current: NuvrelNote): NuvrelNote {
  if (target.id !== base.id || current.id !== base.id) return deepCopy(current);
  if (deepEqual(current, base)) return deepCopy(target);
  const mergedText = mergeTextThreeWay(target.text, base.text, current.text);
  const placed = dropUnclaimedPlaceholders(mergeNoteAttachmentsThreeWay(target, base, current, mergedText));
  const richText = mergeRichTextThreeWay(target, base, current, placed.text);
  const layout = mergeValueThreeWay(target.layout, base.layout, current.layout);
  const { richText: _, layout: __, ...kept } = current;
  return {
    ...deepCopy(kept),
    ...placed,
    drawings: mergeListByIdThreeWayCopy(target.drawings ?? [], base.drawings ?? [], current.drawings ?? []),
    color: mergeValueThreeWay(target.color, base.color, current.color),
    ...(richText && { richText }),
    ...(layout && { layout }),
  };
}

/** A placeholder stays behind where the text kept a stretch from which the merge removed an attachment. */
function dropUnclaimedPlaceholders({ text, attachments }: PlacedAttachments): PlacedAttachments {
  const claimed = new Set(attachments.map((attachment) => attachment.textOffset));
  const unclaimed: number[] = [];
  let offset = text.indexOf(MEDIA_PLACEHOLDER);
  for (; offset !== -1; offset = text.indexOf(MEDIA_PLACEHOLDER, offset + 1))
    if (!claimed.has(offset)) unclaimed.push(offset);
  if (unclaimed.length === 0) return { text, attachments };

  for (const attachment of attachments) {
    const before = attachment.textOffset;
    if (before !== undefined) attachment.textOffset = before - unclaimed.filter((gap) => gap < before).length;
  }
  const pieces = [...unclaimed, text.length].map((end, index) =>
    text.slice(index === 0 ? 0 : unclaimed[index - 1]! + 1, end),
  );
  return { text: pieces.join(""), attachments };
}

/**
 * The formatting of the merged text: the target's when the target changed it and the current note kept the
 * base's, else the current one. Undefined where there is none.
 */
export function mergeRichTextThreeWay(
  target: NuvrelNote,
  base: NuvrelNote,
  current: NuvrelNote,
  mergedText: string,
): RichText | undefined {
  const carry = (from: NuvrelNote, text: string) =>
    compactRichText(text, remapRichTextAfterEdit(from.text, text, from.richText));
  const isTargetChanged = !deepEqual(target.richText, base.richText);
  if (
    isTargetChanged &&
    deepEqual(compactRichText(current.text, current.richText), carry(base, current.text))
  )
    return carry(target, mergedText);
  if (mergedText !== current.text) return carry(current, mergedText);
  const { richText } = current;
  const isEmpty = !richText || (richText.ranges.length === 0 && richText.paragraphs.length === 0);
  return isEmpty ? undefined : deepCopy(richText);
}
