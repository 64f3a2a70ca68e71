import { findParagraphAt, splitParagraphs } from "@vantorel/protocol";
import { createEditorModel, type EditorModel } from "./editorModel.js";

/**
 * The model with a text of the same lines, some of which begin otherwise. What stands behind the new beginnings
 * keeps its marks and attachments, on every line; a new beginning looks like the text that follows it.
 */
export function replaceLineStarts(model: EditorModel, text: string): EditorModel {
  const previous = splitParagraphs(model.text);
  const next = splitParagraphs(text);
  const follow = (offset: number): number => {
    const index = findParagraphAt(previous, offset);
    return Math.max(next[index]!.start, next[index]!.end - (previous[index]!.end - offset));
  };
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
