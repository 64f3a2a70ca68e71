/** Each line is an element of its own, and ten thousand of them take a window about a second. */
const MAX_LINES = 10_000;

export const LINE_LIMIT_NOTICE = "10,000 line limit reached.";

/** Where the last line ends that a window shows; the whole length of nearly every text. */
function endOfLastLine(text: string): number {
  if (text.length < MAX_LINES) return text.length;
  let end = -1;
  for (let line = 0; line < MAX_LINES; line++) {
    end = text.indexOf("\n", end + 1);
    if (end < 0) return text.length;
  }
  return end;
}

export const hasTooManyLines = (text: string): boolean => endOfLastLine(text) < text.length;

/** The text, or its beginning where there are more lines than a window can show. */
export const firstLinesOf = (text: string): string => text.slice(0, endOfLastLine(text));
