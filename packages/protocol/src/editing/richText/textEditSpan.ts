/** One edit between two texts: previous[prefix, previousEnd) became next[prefix, nextEnd). */
export interface TextEditSpan {
  prefix: number;
  previousEnd: number;
  nextEnd: number;
}

/**
 * The one edit that explains the difference of two texts: the longest common start is kept first, then the
 * longest common end of the rest. Offsets are code units, so an end may fall between two surrogates.
 */
export function textEditSpan(previous: string, next: string): TextEditSpan {
  if (previous === next) return { prefix: next.length, previousEnd: next.length, nextEnd: next.length };
  const shorter = Math.min(previous.length, next.length);
  let prefix = 0;
  while (prefix < shorter && previous.charCodeAt(prefix) === next.charCodeAt(prefix)) prefix++;
  let previousEnd = previous.length;
  let nextEnd = next.length;
  while (
    previousEnd > prefix &&
    nextEnd > prefix &&
    previous.charCodeAt(previousEnd - 1) === next.charCodeAt(nextEnd - 1)
  ) {
    previousEnd--;
    nextEnd--;
  }
  return { prefix, previousEnd, nextEnd };
}
