import { DEFAULT_RICH_MARKS } from "../../note/richText.js";
import type { FullRichTextMarks, RichText, RichTextRange } from "../../note/types.js";
import { compactRichTextMarks, readStoredRichTextMarks, sameRichTextMarks } from "./marks.js";
import { findParagraphAt } from "./paragraphs.js";
import { createSlotClaims } from "./slotClaims.js";
import { clampTextSelection } from "./textSelection.js";

/**
 * A stretch of characters with the same marks. Runs stand for one record per character: they cover a text
 * from end to end in order, but cost as much as its formatting and not as its length.
 */
export interface MarkRun {
  start: number;
  end: number;
  marks: FullRichTextMarks;
}

const MARK_KEYS = ["bold", "italic", "underline", "strike", "scale", "color"] as const;

/** The marks of every character. Where ranges overlap, the last in the list decides, for each mark by itself. */
export function readMarkRuns(textLength: number, richText: RichText | undefined): MarkRun[] {
  const ranges = readRanges(textLength, richText);
  const bounds = sortedBounds(ranges, textLength);
  const runs: MarkRun[] = [];
  for (let index = 1; index < bounds.length; index++) {
    runs.push({ start: bounds[index - 1]!, end: bounds[index]!, marks: { ...DEFAULT_RICH_MARKS } });
  }
  const slots = new Map(runs.map((run, slot) => [run.start, slot]));
  for (const key of MARK_KEYS) {
    if (ranges.some((range) => range.marks[key] !== undefined)) writeMark(key, ranges, runs, slots);
  }
  return runs;
}

interface ReadRange {
  start: number;
  end: number;
  marks: Partial<FullRichTextMarks>;
}

function readRanges(textLength: number, richText: RichText | undefined): ReadRange[] {
  if (richText?.version !== 1 || !Array.isArray(richText.ranges)) return [];
  const ranges: ReadRange[] = [];
  for (const range of richText.ranges) {
    if (!range?.marks) continue;
    const { start, end } = clampTextSelection(range, textLength);
    if (start < end) ranges.push({ start, end, marks: readStoredRichTextMarks(range.marks) });
  }
  return ranges;
}

/** Every offset at which marks may change, the ends of the text included, each once. */
function sortedBounds(ranges: readonly ReadRange[], textLength: number): number[] {
  const bounds = new Uint32Array(ranges.length * 2 + 2);
  bounds[1] = textLength;
  ranges.forEach((range, index) => {
    bounds[index * 2 + 2] = range.start;
    bounds[index * 2 + 3] = range.end;
  });
  bounds.sort();
  return Array.from(bounds).filter((bound, index) => index === 0 || bound !== bounds[index - 1]);
}

function writeMark<Key extends keyof FullRichTextMarks>(
  key: Key,
  ranges: readonly ReadRange[],
  runs: readonly MarkRun[],
  slots: ReadonlyMap<number, number>,
): void {
  const claim = createSlotClaims(runs.length);
  for (let index = ranges.length - 1; index >= 0; index--) {
    const range = ranges[index]!;
    const value = range.marks[key];
    if (value === undefined) continue;
    // No run starts where the text ends.
    claim(slots.get(range.start)!, slots.get(range.end) ?? runs.length, (slot) => {
      runs[slot]!.marks[key] = value as FullRichTextMarks[Key];
    });
  }
}

/** The part of the runs that lies in [start, end), moved by `shift`. Of a joined text, each of thousands of pieces asks for its own. */
export function cutMarkRuns(runs: readonly MarkRun[], start: number, end: number, shift = 0): MarkRun[] {
  const cut: MarkRun[] = [];
  // They lie one behind the other, as paragraphs do.
  for (let index = findParagraphAt(runs, start + 1); index < runs.length; index++) {
    const run = runs[index]!;
    if (run.start >= end) break;
    const from = Math.max(run.start, start);
    const to = Math.min(run.end, end);
    if (from < to) cut.push({ start: from + shift, end: to + shift, marks: run.marks });
  }
  return cut;
}

/** The ranges that store the runs: as few as possible, none for plain text. */
export function rangesFromMarkRuns(runs: readonly MarkRun[]): RichTextRange[] {
  const ranges: RichTextRange[] = [];
  for (let index = 0; index < runs.length; ) {
    const { start, marks } = runs[index]!;
    let end = start;
    while (index < runs.length && sameRichTextMarks(marks, runs[index]!.marks)) end = runs[index++]!.end;
    const compact = compactRichTextMarks(marks);
    if (Object.keys(compact).length > 0) ranges.push({ start, end, marks: compact });
  }
  return ranges;
}
