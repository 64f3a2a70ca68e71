import {
  MAX_SYNC_ATTACHMENTS_PER_NOTE,
  MAX_SYNC_RICH_TEXT_PARAGRAPHS,
  MAX_SYNC_RICH_TEXT_RANGES,
  splitsCharacter,
} from "@vantorel/protocol";
import type { EditorModel } from "./editorModel.js";
import { findShownLimit } from "./lineLimit.js";

/** As many characters as a note may hold, an emoji counted as one. */
const MAX_CHARACTERS = 100_000;

export const TEXT_LIMIT_NOTICE = "100,000 character limit reached.";
export const ATTACHMENT_LIMIT_NOTICE = `${MAX_SYNC_ATTACHMENTS_PER_NOTE} attachment limit reached.`;
export const FORMATTING_LIMIT_NOTICE = "Formatting limit reached.";

/** Whether a text may take the place of another. A text that is too long already may only become shorter. */
export function isWithinTextLimit(previous: string, next: string): boolean {
  if (next.length <= MAX_CHARACTERS || next === previous) return true;
  const length = countCharacters(next);
  return length <= MAX_CHARACTERS || length < countCharacters(previous);
}

function countCharacters(text: string): number {
  let count = text.length;
  for (let index = 1; index < text.length; index++) {
    if (splitsCharacter(text, index)) count--;
  }
  return count;
}

/**
 * The notice for a change that goes beyond what a note may hold, or null when it may happen. A note beyond a
 * limit would be refused by every device and would make the window's stored state unreadable.
 */
export function findExceededLimit(previous: EditorModel, next: EditorModel): string | null {
  if (!isWithinTextLimit(previous.text, next.text)) return TEXT_LIMIT_NOTICE;
  const shownLimit = findShownLimit(next.text);
  if (shownLimit) return shownLimit;
  const exceeds = (count: (model: EditorModel) => number, maximum: number): boolean =>
    count(next) > maximum && count(next) > count(previous);
  if (exceeds(({ attachments }) => attachments.length, MAX_SYNC_ATTACHMENTS_PER_NOTE))
    return ATTACHMENT_LIMIT_NOTICE;
  if (
    exceeds(({ richText }) => richText.ranges.length, MAX_SYNC_RICH_TEXT_RANGES) ||
    exceeds(({ richText }) => richText.paragraphs.length, MAX_SYNC_RICH_TEXT_PARAGRAPHS)
  )
    return FORMATTING_LIMIT_NOTICE;
  return null;
}
