import type { TextSelection } from "../../note/types.js";

/** One line of a text, without its line feed. */
export interface TextParagraph {
  start: number;
  end: number;
}

/** The lines of a text, at least one: the empty text has an empty line, and so has a text after its last line feed. */
export function splitParagraphs(text: string): TextParagraph[] {
  const paragraphs: TextParagraph[] = [];
  let start = 0;
  for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", start)) {
    paragraphs.push({ start, end });
    start = end + 1;
  }
  paragraphs.push({ start, end: text.length });
  return paragraphs;
}

/** Index of the first line that ends at or after the offset: the line that holds it. */
export function findParagraphAt(paragraphs: readonly TextParagraph[], offset: number): number {
  let low = 0;
  let high = paragraphs.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (paragraphs[middle]!.end >= offset) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Whether a caret stands in the line, or a range reaches into it or begins at its end. */
export const selectionTouchesParagraph = (selection: TextSelection, paragraph: TextParagraph): boolean =>
  selection.start <= paragraph.end &&
  (selection.start === selection.end ? selection.start >= paragraph.start : selection.end > paragraph.start);

export const BULLET_MARKER = "• ";

/** The list marker that a line begins with, a bullet or a number, or "". */
export const readLineMarker = (line: string): string => /^(?:• |[0-9]+\. )/.exec(line)?.[0] ?? "";

/** Whether a text is a list marker and nothing else. */
export const isLineMarker = (text: string): boolean => text !== "" && readLineMarker(text) === text;

/** The list kind that a line shows through the marker it begins with. */
export function listKindFromLinePrefix(line: string): "bullet" | "numbered" | null {
  const marker = readLineMarker(line);
  if (marker === "") return null;
  return marker === BULLET_MARKER ? "bullet" : "numbered";
}
