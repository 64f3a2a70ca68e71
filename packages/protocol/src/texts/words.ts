import type { TextChange } from "./textRuns.js";

export interface Stretch {
  start: number;
  end: number;
}

export const overlaps = (left: Stretch, right: Stretch): boolean =>
  left.start < right.end && right.start < left.end;

/** Some scripts have no blanks between words. There a whole sentence would count as one, so each character does. */
const IN_WORD =
  /[^\s\uFFFC\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** A letter or a digit: a word begins and ends with one. Accents are marks, but so is what ends many an emoji. */
export const isLetter = (text: string, offset: number): boolean =>
  /(?!\uFE0F)[\p{L}\p{M}\p{N}]/u.test(text.charAt(offset));

/** Whether a word goes on there. */
export const isGlued = (text: string, offset: number): boolean =>
  IN_WORD.test(text.charAt(offset - 1)) && IN_WORD.test(text.charAt(offset)) && isLetter(text, offset);

/** The stretch with the rest of the words that it begins and ends in. */
function findWords(text: string, stretch: Stretch): Stretch {
  let { start, end } = stretch;
  while (start > 0 && IN_WORD.test(text[start - 1]!)) start--;
  while (start < stretch.start && !isLetter(text, start)) start++;
  while (end < text.length && IN_WORD.test(text[end]!)) end++;
  while (end > stretch.end && !isLetter(text, end - 1)) end--;
  return { start, end };
}

export const isReplacement = ({ start, end, nextStart, nextEnd }: TextChange): boolean =>
  start < end && nextStart < nextEnd;

/**
 * The same changes, with one for each word in which a wanted one has replaced letters: that is another word now. What was written
 * right beside it belongs to the same change.
 */
export function replaceWords(
  text: string,
  changes: readonly TextChange[],
  isWanted: (change: TextChange) => boolean = () => true,
): TextChange[] {
  const replaced: TextChange[] = [];
  for (const change of changes) {
    // The ends of a word are looked for once: it may be very long.
    const isInLast = change.end <= (replaced.at(-1)?.end ?? 0);
    const isWord = !isInLast && isReplacement(change) && isWanted(change);
    let { start, end } = isWord ? findWords(text, change) : change;
    let first = change;
    for (let last = replaced.at(-1); last && last.end >= start; last = replaced.at(-1)) {
      first = last;
      [start, end] = [Math.min(start, last.start), Math.max(end, last.end)];
      replaced.pop();
    }
    const nextStart = first.nextStart - first.start + start;
    replaced.push({ start, end, nextStart, nextEnd: change.nextEnd - change.end + end });
  }
  return replaced;
}
