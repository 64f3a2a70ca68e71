import type { TextSelection } from "../note/types.js";

/**
 * A stretch that two texts have, an earlier and a later one. A list of them, in order, tells exactly what became of the
 * earlier text; comparing the two can only guess where equal letters stand side by side.
 */
export interface TextRun {
  /** Offset in the earlier text. */
  from: number;
  /** Offset in the later text. */
  to: number;
  length: number;
}

/** What texts have of those that were shown before them, by note id. */
export type KeptTexts = ReadonlyMap<string, readonly TextRun[]>;

/** One change between two texts: previous[start, end) became next[nextStart, nextEnd). */
export interface TextChange {
  start: number;
  end: number;
  nextStart: number;
  nextEnd: number;
}

/** What a text has of itself. */
export const keepAll = ({ length }: { readonly length: number }): TextRun[] => [{ from: 0, to: 0, length }];

/** Adds a run behind the others, as part of the last one where it goes on with it. */
export function addRun(runs: TextRun[], { from, to, length }: TextRun): void {
  const last = runs.at(-1);
  if (last && last.from + last.length === from && last.to + last.length === to) last.length += length;
  else if (length > 0) runs.push({ from, to, length });
}

/** What the first text and the third one have in common, by way of the second. */
export function composeRuns(first: readonly TextRun[], second: readonly TextRun[]): TextRun[] {
  const composed: TextRun[] = [];
  for (let [i, j] = [0, 0]; i < first.length && j < second.length; ) {
    const [before, after] = [first[i]!, second[j]!];
    const start = Math.max(before.to, after.from);
    const [end, afterEnd] = [before.to + before.length, after.from + after.length];
    const length = Math.min(end, afterEnd) - start;
    if (length > 0)
      addRun(composed, { from: start - before.to + before.from, to: start - after.from + after.to, length });
    if (end <= afterEnd) i++;
    if (afterEnd <= end) j++;
  }
  return composed;
}

/** Of many runs in order, those that touch a stretch of the earlier text. */
export function findRunsIn(runs: readonly TextRun[], start: number, end: number): readonly TextRun[] {
  let [first, last] = [0, runs.length];
  while (first < last) {
    const middle = (first + last) >> 1;
    if (runs[middle]!.from + runs[middle]!.length <= start) first = middle + 1;
    else last = middle;
  }
  while (last < runs.length && runs[last]!.from < end) last++;
  return runs.slice(first, last);
}

/** What changed between two texts of these lengths that have the runs in common. */
export function findChangesBetween(
  runs: readonly TextRun[],
  previousLength: number,
  nextLength: number,
): TextChange[] {
  const changes: TextChange[] = [];
  let [start, nextStart] = [0, 0];
  for (const { from, to, length } of [...runs, { from: previousLength, to: nextLength, length: 0 }]) {
    if (from > start || to > nextStart) changes.push({ start, end: from, nextStart, nextEnd: to });
    start = from + length;
    nextStart = to + length;
  }
  return changes;
}

/** What the changes left of a text of that length. */
export function findRunsBetween(changes: readonly TextChange[], previousLength: number): TextRun[] {
  const runs: TextRun[] = [];
  let [from, to] = [0, 0];
  for (const { start, end, nextEnd } of changes) {
    addRun(runs, { from, to, length: start - from });
    [from, to] = [end, nextEnd];
  }
  addRun(runs, { from, to, length: previousLength - from });
  return runs;
}

/**
 * Text that one person has written, the newest first. One that was deleted again stays as an empty stretch: it's where
 * that person writes.
 */
export type WrittenText = readonly { start: number; end: number }[];

/** All of it that touches a stretch of the text, or more. */
export type FindWritten = (start: number, end: number) => WrittenText;

/** What is known of who has typed a text. */
export interface Writers {
  /** What the person has written who has changed it. */
  findWritten?: FindWritten | undefined;
  /** Whether one person has typed a whole stretch. */
  isOfOne?: (start: number, end: number) => boolean;
  /** What that person had selected, if anything: it was deleted or typed over. */
  selected?: TextSelection | undefined;
}

/** The same letters in the later text, in order, wherever others have written between them; a caret when none is left. */
export function followStretch(runs: readonly TextRun[], { start, end }: TextSelection): TextSelection[] {
  const left = runs.flatMap(({ from, to, length }) => {
    const [first, last] = [Math.max(start, from), Math.min(end, from + length)];
    return first < last ? { start: first - from + to, end: last - from + to } : [];
  });
  if (left.length > 0) return left;
  const before = runs.findLast(({ from }) => from < end);
  const place = before ? before.to + Math.min(before.length, end - before.from) : 0;
  return [{ start: place, end: place }];
}

/** Whether two texts have what the runs say. */
export const holdsRuns = (runs: readonly TextRun[], previous: string, next: string): boolean =>
  runs.every(
    ({ from, to, length }) =>
      from + length <= previous.length &&
      to + length <= next.length &&
      previous.slice(from, from + length) === next.slice(to, to + length),
  );
