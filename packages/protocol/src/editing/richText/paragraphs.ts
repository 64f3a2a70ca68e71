import type { RichTextListKind, TextSelection } from "../../note/types.js";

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

/** The kinds of lines that begin with a marker. */
export type ListItemKind = Exclude<RichTextListKind, "plain">;

export const isListItemKind = (kind: RichTextListKind | null | undefined): kind is ListItemKind =>
  kind != null && kind !== "plain";

interface ListMarkers {
  readonly pattern: RegExp;
  /** Of an item, counted from 0. */
  at(index: number): string;
  /** Of the item below one with that marker. */
  after(marker: string): string;
}

export const BULLET_MARKER = "• ";

export const LIST_MARKERS: Readonly<Record<ListItemKind, ListMarkers>> = {
  bullet: { pattern: /^• /, at: () => BULLET_MARKER, after: (marker) => marker },
  numbered: {
    pattern: /^[0-9]+\. /,
    at: (index) => `${index + 1}. `,
    // Numbers in a text may have any length, so they are counted as such.
    after: (marker) => `${BigInt(marker.slice(0, -2)) + 1n}. `,
  },
};

const LIST_ITEM_KINDS = Object.keys(LIST_MARKERS) as ListItemKind[];

/** The list kind that a line shows through the marker it begins with. */
export const listKindFromLinePrefix = (line: string): ListItemKind | null =>
  LIST_ITEM_KINDS.find((kind) => LIST_MARKERS[kind].pattern.test(line)) ?? null;

/** The list marker that a line begins with, or "". */
export function readLineMarker(line: string): string {
  const kind = listKindFromLinePrefix(line);
  return kind === null ? "" : LIST_MARKERS[kind].pattern.exec(line)![0];
}

/** Whether a text is a list marker and nothing else. */
export const isLineMarker = (text: string): boolean => text !== "" && readLineMarker(text) === text;
