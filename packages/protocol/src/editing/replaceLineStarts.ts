import type { Attachment, RichText } from "../note/types.js";
import { normalizeRichText } from "./richText/normalizeRichText.js";
import { findParagraphAt, splitParagraphs, type TextParagraph } from "./richText/paragraphs.js";

/** What one writes in: a text with its formatting, normalized, and its attachments. */
export interface WrittenNote {
  readonly text: string;
  readonly richText: RichText;
  readonly attachments: readonly Attachment[];
}

/** Where an offset stands in a text of the same lines, some of which begin otherwise. */
export const followLineStarts = (previous: string, next: string): ((offset: number) => number) =>
  followLines(splitParagraphs(previous), splitParagraphs(next));

const followLines =
  (previous: readonly TextParagraph[], next: readonly TextParagraph[]) =>
  (offset: number): number => {
    const index = findParagraphAt(previous, offset);
    return Math.max(next[index]!.start, next[index]!.end - (previous[index]!.end - offset));
  };

/**
 * The note with a text of the same lines, some of which begin otherwise. What stands behind the new beginnings
 * keeps its marks and attachments, on every line; a new beginning looks like the text that follows it.
 */
export function replaceLineStarts(note: WrittenNote, text: string): WrittenNote {
  const previous = splitParagraphs(note.text);
  const next = splitParagraphs(text);
  const follow = followLines(previous, next);
  const followOrLead = (offset: number): number => {
    const index = findParagraphAt(previous, offset);
    return offset === previous[index]!.start ? next[index]!.start : follow(offset);
  };
  const richText = {
    ...note.richText,
    ranges: note.richText.ranges.map((range) => ({
      ...range,
      start: followOrLead(range.start),
      end: followOrLead(range.end),
    })),
    paragraphs: note.richText.paragraphs.map((paragraph) => {
      const { start, end } = next[findParagraphAt(previous, paragraph.end)]!;
      return { ...paragraph, start, end };
    }),
  };
  const attachments = note.attachments.map((attachment) =>
    attachment.textOffset === undefined
      ? attachment
      : { ...attachment, textOffset: follow(attachment.textOffset) },
  );
  return { text, richText: normalizeRichText(text, richText), attachments };
}
