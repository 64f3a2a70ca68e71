import { findRunsBetween, type TextChange, type TextRun } from "./textRuns.js";

/**
 * Who adds an item to a numbered list, or takes one away, counts all those below anew. They are still the same items, for whoever
 * compares two texts or joins them.
 */

/** Stands for any digit, so that offsets are the same without the numbers. */
const DIGIT = "\u0001";

/** The text as if no item of a numbered list had a number. */
export const leaveOutNumbers = (text: string): string =>
  text.replace(/^[0-9]+(?=\. )/gm, (number) => DIGIT.repeat(number.length));

/** A text that was made without numbers, with those of the texts that it was made of. The first that has an item counts. */
export const bringBackNumbers = (
  text: string,
  ...sources: readonly [kept: readonly TextRun[], from: string][]
): string =>
  text.replaceAll(DIGIT, (digit, at: number) => {
    for (const [kept, from] of sources) {
      const run = kept.find(({ to, length }) => to <= at && at < to + length);
      if (run) return from[run.from + at - run.to]!;
    }
    return digit;
  });

/** What changed between two texts, when it is known what did without the numbers. */
export function addNumberChanges(
  previous: string,
  next: string,
  changes: readonly TextChange[],
): TextChange[] {
  const all = findRunsBetween(changes, previous.length).flatMap(({ from, to, length }) => {
    const counted: TextChange[] = [];
    for (let [start, nextStart] = [from, to]; start < from + length; start++, nextStart++)
      if (previous[start] !== next[nextStart])
        counted.push({ start, end: start + 1, nextStart, nextEnd: nextStart + 1 });
    return counted;
  });
  all.push(...changes);
  all.sort((left, right) => left.start - right.start || left.nextStart - right.nextStart);

  const isNumber = ({ start, end, nextStart, nextEnd }: TextChange) =>
    /^[0-9]+$/.test(previous.slice(start, end) + next.slice(nextStart, nextEnd));
  const joined: TextChange[] = [];
  for (const change of all) {
    const last = joined.at(-1);
    const isSameNumber = last?.end === change.start && last.nextEnd === change.nextStart;
    if (last && isSameNumber && isNumber(last) && isNumber(change))
      joined[joined.length - 1] = { ...change, start: last.start, nextStart: last.nextStart };
    else joined.push(change);
  }
  return joined;
}
