import {
  type Attachment,
  isListItemKind,
  MEDIA_PLACEHOLDER,
  type RichText,
  type RichTextAlignment,
  type RichTextMarks,
  splitParagraphs,
  type TextSelection,
} from "@vantorel/protocol";
import { lineStartAt, paragraphAt } from "../model/lines.js";
import { markerOfLine } from "../model/listItems.js";
import { firstEndingAfter } from "../model/sortedSpans.js";

export interface LineMarkRun {
  start: number;
  end: number;
  text: string;
  marks: RichTextMarks;
}

const NO_MARKS: RichTextMarks = Object.freeze({});

/** The stretches of a line that look alike, from its start to its end. The formatting must be normalized. */
export function markRunsOfLine(text: string, richText: RichText, start: number, end: number): LineMarkRun[] {
  const { ranges } = richText;
  const runs: LineMarkRun[] = [];
  let next = firstEndingAfter(ranges, start);
  for (let position = start; position < end; ) {
    const range = ranges[next];
    const isMarked = range !== undefined && range.start <= position;
    const runEnd = Math.min(end, isMarked ? range.end : (range?.start ?? end));
    const marks = isMarked ? range.marks : NO_MARKS;
    runs.push({ start: position, end: runEnd, text: text.slice(position, runEnd), marks });
    if (isMarked && runEnd === range.end) next++;
    position = runEnd;
  }
  return runs;
}

/** What a line shows: styled text, or an attachment at an offset of the whole text. */
export type LinePiece =
  { text: string; marks: RichTextMarks; attachment?: undefined } | { attachment: Attachment; offset: number };

export interface DescribedLine {
  alignment: RichTextAlignment;
  isListItem: boolean;
  /** The marker of an item, which stands before its text; "" on other lines. */
  marker: string;
  /** Those of the item's first letter: nobody can select the marker itself. */
  markerMarks: RichTextMarks;
  pieces: LinePiece[];
  /** Which way it reads: by its own letters, but an empty item like the one above it. */
  direction: "auto" | "rtl";
  /** Of its text, in code units, without the line feed. */
  length: number;
  /** Each of its words surely fits a row. Beside a picture it then goes on below rather than being broken. */
  hasShortWords: boolean;
  /** It has places of attachments. Those are described by their offsets, which any edit before them moves. */
  hasMedia: boolean;
}

/** The attachments that stand in the text, by offset; where two claim one place, the later one has it. */
export function placeAttachments(
  text: string,
  attachments: readonly Attachment[],
): ReadonlyMap<number, Attachment> {
  const placed = new Map<number, Attachment>();
  for (const attachment of attachments) {
    const offset = attachment.textOffset;
    if (Number.isInteger(offset) && text[offset!] === MEDIA_PLACEHOLDER) placed.set(offset!, attachment);
  }
  return placed;
}

/** A note's text and formatting, with the attachments that stand in it by offset. */
export interface PlacedNote {
  text: string;
  richText: RichText;
  placed: ReadonlyMap<number, Attachment>;
}

export interface DescribedNote extends PlacedNote {
  lines: readonly DescribedLine[];
}

/** The lines of a text, without their line feeds; an empty text has one. */
export const splitTextLines = splitParagraphs;

/** Describes every line of a note, for the editor and for the read-only preview. */
export const describeLines = (note: PlacedNote): DescribedLine[] =>
  describeStretch(note, { start: 0, end: note.text.length });

/** The same for the lines of a stretch, which begins and ends with a line. */
export const describeStretch = (note: PlacedNote, { start, end }: TextSelection): DescribedLine[] =>
  splitTextLines(note.text.slice(start, end)).map((line) =>
    describeLine(note, start + line.start, start + line.end),
  );

export function describeLine(note: PlacedNote, start: number, end: number): DescribedLine {
  const { text, richText, placed } = note;
  const paragraph = paragraphAt(richText, start);
  const marker = markerOfLine(text, start, paragraph);
  const contentStart = start + marker.length;
  const runs = markRunsOfLine(text, richText, contentStart, end);
  const [first = markRunsOfLine(text, richText, start, contentStart)[0]] = runs;
  return {
    alignment: paragraph?.alignment ?? "left",
    isListItem: isListItemKind(paragraph?.list),
    marker,
    markerMarks: first?.marks ?? NO_MARKS,
    pieces: runs.flatMap((run) => splitAtMedia(run, placed)),
    direction: isEmptyItem(marker, end - start) && isFromRight(text, Math.max(0, start - 1)) ? "rtl" : "auto",
    length: end - start,
    hasShortWords: hasShortWords(text.slice(contentStart, end), runs),
    hasMedia: text.slice(start, end).includes(MEDIA_PLACEHOLDER),
  };
}

/** Of the widest letters, unscaled, a row holds so many. */
const LETTERS_IN_ROW = 16;

function hasShortWords(text: string, runs: readonly LineMarkRun[]): boolean {
  const scale = Math.max(1, ...runs.map(({ marks }) => marks.scale ?? 1));
  const longest = Math.floor(LETTERS_IN_ROW / scale);
  const space = `\\s${MEDIA_PLACEHOLDER}`;
  // From one space to the next: a search at every letter takes four times as long.
  return !new RegExp(`(?:^|[${space}])[^${space}]{${longest + 1}}`).test(text);
}

/** Whether a line of this length is an item in which nothing has been written yet. */
export const isEmptyItem = (marker: string, length: number): boolean =>
  marker !== "" && marker.length === length;

/** The first letter is one of Hebrew, Arabic or a neighbour. */
const RIGHT_TO_LEFT =
  /^\P{L}*[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/** Whether the line that ends there reads from right to left. */
const isFromRight = (text: string, end: number): boolean =>
  RIGHT_TO_LEFT.test(text.slice(lineStartAt(text, end), end));

function splitAtMedia(run: LineMarkRun, placed: ReadonlyMap<number, Attachment>): LinePiece[] {
  if (!run.text.includes(MEDIA_PLACEHOLDER)) return [{ text: run.text, marks: run.marks }];
  const pieces: LinePiece[] = [];
  let text = "";
  const finishText = () => {
    if (text !== "") pieces.push({ text, marks: run.marks });
    text = "";
  };
  for (let offset = run.start; offset < run.end; offset++) {
    const character = run.text[offset - run.start]!;
    const attachment = placed.get(offset);
    if (attachment) {
      finishText();
      pieces.push({ attachment, offset });
    } else if (character !== MEDIA_PLACEHOLDER) text += character;
  }
  finishText();
  return pieces;
}
