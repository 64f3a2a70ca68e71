import {
  type Attachment,
  createId,
  DEFAULT_RICH_MARKS,
  listKindFromLinePrefix,
  type RichTextParagraph,
  splitParagraphs,
  type TextSelection,
} from "@vantorel/protocol";
import { createEditorModel, type EditorModel } from "./editorModel.js";
import { lineEndAt, lineStartAt, paragraphAt } from "./lines.js";
import { contentStartAt, markerAt, placeItems } from "./listItems.js";
import { replaceText } from "./replaceText.js";

/**
 * A stretch of a note with its formatting and attachments, as a note of its own. Of several lines the first brings
 * its list marker along, though nobody can select it, and the last no marker without its text.
 */
export function copyFragment(model: EditorModel, { start, end }: TextSelection): EditorModel {
  if (end <= lineEndAt(model.text, start)) return sliceModel(model, { start, end });
  const isFromBeginning = start <= contentStartAt(model, start);
  return sliceModel(model, {
    start: isFromBeginning ? lineStartAt(model.text, start) : start,
    end: end <= contentStartAt(model, end) ? lineStartAt(model.text, end) : end,
  });
}

function sliceModel(
  { text, richText, attachments }: EditorModel,
  { start, end }: TextSelection,
): EditorModel {
  const cut = <Span extends TextSelection>(span: Span): Span => ({
    ...span,
    start: Math.max(0, span.start - start),
    end: Math.min(end, span.end) - start,
  });
  const ranges = richText.ranges.filter((range) => range.start < end && range.end > start).map(cut);
  const paragraphs = richText.paragraphs.filter((line) => line.start >= start && line.start <= end);
  if (start > lineStartAt(text, start)) paragraphs.unshift(settingsOfRest({ text, richText }, start));
  return createEditorModel(
    text.slice(start, end),
    { ...richText, ranges, paragraphs: paragraphs.map(cut) },
    attachments.flatMap((attachment): Attachment[] => {
      const { textOffset = -1 } = attachment;
      return textOffset >= start && textOffset < end
        ? [{ ...attachment, textOffset: textOffset - start }]
        : [];
    }),
  );
}

/** What is left of a line without its beginning is no item, though it may read like one. */
function settingsOfRest(
  { text, richText }: Pick<EditorModel, "text" | "richText">,
  start: number,
): RichTextParagraph {
  const end = lineEndAt(text, start);
  const { alignment = "left" } = paragraphAt(richText, lineStartAt(text, start)) ?? {};
  return {
    start,
    end,
    alignment,
    ...(listKindFromLinePrefix(text.slice(start, end)) && { list: "plain" as const }),
  };
}

/** The note with a fragment in the place of the selection, and where the fragment ends. */
export function insertFragment(
  model: EditorModel,
  wanted: TextSelection,
  copied: EditorModel,
): { model: EditorModel; end: number } {
  const marker = markerAt(copied, 0);
  const { selection } = placeItems(model, wanted, marker, copied.text);
  const { start } = selection;
  const continuesLine = start > lineStartAt(model.text, start);
  const fragment = sliceModel(copied, {
    start: continuesLine ? marker.length : 0,
    end: copied.text.length,
  });
  const move = <Span extends TextSelection>(span: Span): Span => ({
    ...span,
    start: start + span.start,
    end: start + span.end,
  });
  const { text, richText, attachments } = replaceText(model, selection, fragment.text, DEFAULT_RICH_MARKS);
  const lines = findNewLines(model, selection, fragment).map(move);
  return {
    model: createEditorModel(
      text,
      {
        version: 1,
        ranges: [...richText.ranges, ...fragment.richText.ranges.map(move)],
        paragraphs: [...richText.paragraphs, ...lines],
      },
      [...attachments, ...placeAttachments(fragment.attachments, attachments, start)],
    ),
    end: start + fragment.text.length,
  };
}

/** The settings of the fragment's lines, without those that only continue a line of the note. */
function findNewLines(model: EditorModel, { start, end }: TextSelection, fragment: EditorModel) {
  const settings = new Map(fragment.richText.paragraphs.map((line) => [line.start, line]));
  const lines = splitParagraphs(fragment.text);
  const isWholeLine = lines.length > 1 || end === lineEndAt(model.text, end);
  const isFirstNew = start === lineStartAt(model.text, start) && isWholeLine;
  return lines
    .filter((line) => (line.start === 0 ? isFirstNew : line.start < fragment.text.length))
    .map((line): RichTextParagraph => ({ alignment: "left", ...settings.get(line.start), ...line }));
}

/** A copy that stands beside its original needs an id of its own; what was cut keeps its id, and so its picture. */
function placeAttachments(
  copied: readonly Attachment[],
  existing: readonly Attachment[],
  shift: number,
): Attachment[] {
  const ids = new Set(existing.map(({ id }) => id));
  return copied.map(({ uploadingDeviceId: _, ...attachment }) => ({
    ...attachment,
    id: ids.has(attachment.id) ? createId(attachment.kind ?? "file") : attachment.id,
    textOffset: shift + attachment.textOffset!,
  }));
}
