import {
  deepEqual,
  type RichTextParagraph,
  type RichTextRange,
  type TextSelection,
  textEditSpan,
} from "@vantorel/protocol";
import {
  type DescribedLine,
  type DescribedNote,
  describeLine,
  describeLines,
  describeStretch,
  isEmptyItem,
  type PlacedNote,
} from "./textLines.js";

/**
 * Describes a note that takes the place of another: only the lines that changed, so that a letter in a long note costs
 * what it costs in a short one. The others are the very records of the previous note.
 */
export const describeNote = (note: PlacedNote, previous: DescribedNote | null): DescribedNote => ({
  ...note,
  lines: previous ? describeChangedLines(previous, note) : describeLines(note),
});

function describeChangedLines(previous: DescribedNote, note: PlacedNote): DescribedLine[] {
  const { lines } = previous;
  const changed = findChange(previous, note);
  let before = 0;
  let start = 0;
  while (before < lines.length && start + lines[before]!.length < changed.start)
    start += lines[before++]!.length + 1;
  let behind = lines.length;
  let end = note.text.length;
  while (behind > before && end - lines[behind - 1]!.length > changed.end) end -= lines[--behind]!.length + 1;
  const next = lines[behind];
  if (next && isEmptyItem(next.marker, next.length)) {
    end += next.length + 1;
    behind++;
  }
  return [
    ...followLines(note, lines.slice(0, before), 0),
    ...describeStretch(note, { start, end }),
    ...followLines(note, lines.slice(behind), end + 1),
  ];
}

/** The lines as they stand from that offset on. */
function followLines(note: PlacedNote, lines: readonly DescribedLine[], from: number): DescribedLine[] {
  let start = from;
  return lines.map((line) => {
    const end = start + line.length;
    const followed = line.hasMedia ? describeLine(note, start, end) : line;
    start = end + 1;
    return followed;
  });
}

/** The stretch of the note's text outside which it reads and looks as the previous one. */
function findChange(previous: DescribedNote, { text, richText }: PlacedNote): TextSelection {
  const { prefix, nextEnd } = textEditSpan(previous.text, text);
  const { ranges, paragraphs } = previous.richText;
  const shift = text.length - previous.text.length;
  return {
    start: Math.min(
      prefix,
      findFirstDifference(ranges, richText.ranges, isSameRange),
      findFirstDifference(paragraphs, richText.paragraphs, isSameParagraph),
    ),
    end: Math.max(
      nextEnd,
      findLastDifference(ranges, richText.ranges, isSameRange, shift),
      findLastDifference(paragraphs, richText.paragraphs, isSameParagraph, shift),
    ),
  };
}

type Comparison<Span> = (one: Span, other: Span) => boolean;

const isSameRange: Comparison<RichTextRange> = (one, other) => deepEqual(one.marks, other.marks);

const isSameParagraph: Comparison<RichTextParagraph> = (one, other) =>
  one.alignment === other.alignment && one.list === other.list;

/** Up to which offset two lists of spans, each in order and apart, say the same. */
function findFirstDifference<Span extends TextSelection>(
  before: readonly Span[],
  after: readonly Span[],
  isSame: Comparison<Span>,
): number {
  for (let index = 0; ; index++) {
    const [one, other] = [before[index], after[index]];
    if (!one || !other) return (one ?? other)?.start ?? Number.POSITIVE_INFINITY;
    if (one.start !== other.start || !isSame(one, other)) return Math.min(one.start, other.start);
    if (one.end !== other.end) return Math.min(one.end, other.end);
  }
}

/** From which offset of the later text on they do, when what is behind the edit moved by `shift`. */
function findLastDifference<Span extends TextSelection>(
  before: readonly Span[],
  after: readonly Span[],
  isSame: Comparison<Span>,
  shift: number,
): number {
  for (let index = 1; ; index++) {
    const [one, other] = [before[before.length - index], after[after.length - index]];
    if (!one) return other?.end ?? 0;
    if (!other) return one.end + shift;
    if (one.end + shift !== other.end || !isSame(one, other)) return Math.max(one.end + shift, other.end);
    if (one.start + shift !== other.start) return Math.max(one.start + shift, other.start);
  }
}
