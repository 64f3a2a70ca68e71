import { findParagraphAt, splitParagraphs, type TextParagraph } from "@vantorel/protocol";
import { createEditorModel, type EditorModel } from "./editorModel.js";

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
 * The model with a text of the same lines, some of which begin otherwise. What stands behind the new beginnings
 * keeps its marks and attachments, on every line; a new beginning looks like the text that follows it.
 */
export function replaceLineStarts(model: EditorModel, text: string): EditorModel {
  const previous = splitParagraphs(model.text);
  const next = splitParagraphs(text);
  const follow = followLines(previous, next);
  const followOrLead = (offset: number): number => {
    const index = findParagraphAt(previous, offset);
    return offset === previous[index]!.start ? next[index]!.start : follow(offset);
  };
  const richText = {
    ...model.richText,
    ranges: model.richText.ranges.map((range) => ({
      ...range,
      start: followOrLead(range.start),
      end: followOrLead(range.end),
    })),
    paragraphs: model.richText.paragraphs.map((paragraph) => {
      const { start, end } = next[findParagraphAt(previous, paragraph.end)]!;
      return { ...paragraph, start, end };
    }),
  };
  const attachments = model.attachments.map((attachment) =>
    attachment.textOffset === undefined
      ? attachment
      : { ...attachment, textOffset: follow(attachment.textOffset) },
  );
  return createEditorModel(text, richText, attachments);
}
