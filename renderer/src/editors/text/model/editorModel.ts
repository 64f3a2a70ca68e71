import { type Attachment, normalizeRichText, type RichText } from "@vantorel/protocol";
import { keepCharactersWhole } from "./keepCharactersWhole.js";
import { firstEndingAfter } from "./sortedSpans.js";

/**
 * What the editor edits: the text with its formatting and attachments. Every model is normalized: ranges and
 * paragraphs are in order and apart, and the text knows no carriage return. Models are never changed in place.
 */
export interface EditorModel {
  readonly text: string;
  readonly richText: RichText;
  readonly attachments: readonly Attachment[];
}

/** The model of a note that comes from outside; it shares no record with the note. */
export function createEditorModel(
  text: string,
  richText: RichText | undefined,
  attachments: readonly Attachment[],
): EditorModel {
  if (text.includes("\r")) return withLineFeeds(text, richText, attachments);
  return {
    text,
    richText: keepCharactersWhole(text, normalizeRichText(text, richText)),
    attachments: attachments.map((attachment) => ({ ...attachment })),
  };
}

/** What two models must share to be the same note. */
export const editorModelSignature = ({ text, richText, attachments }: EditorModel): string =>
  `${text}\0${JSON.stringify(richText)}\0${JSON.stringify(attachments)}`;

/** Lines that end in CR LF or CR alone; whatever stands behind them moves along with the text. */
function withLineFeeds(
  text: string,
  richText: RichText | undefined,
  attachments: readonly Attachment[],
): EditorModel {
  const dropped: { end: number }[] = [];
  for (let offset = text.indexOf("\r\n"); offset !== -1; offset = text.indexOf("\r\n", offset + 2))
    dropped.push({ end: offset + 1 });
  const move = (offset: number): number => offset - firstEndingAfter(dropped, offset);
  const moveSpan = <Span extends { start: number; end: number }>(span: Span): Span => ({
    ...span,
    start: move(span.start),
    end: move(span.end),
  });
  return createEditorModel(
    text.replaceAll("\r\n", "\n").replaceAll("\r", "\n"),
    richText && {
      ...richText,
      ranges: richText.ranges.map(moveSpan),
      paragraphs: richText.paragraphs.map(moveSpan),
    },
    attachments.map((attachment) =>
      attachment.textOffset === undefined
        ? attachment
        : { ...attachment, textOffset: move(attachment.textOffset) },
    ),
  );
}
