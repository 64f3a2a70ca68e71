/** The text without the blank lines at its end; white space within the last line stays. */
export function trimTrailingBlankLines(text: string): string {
  if (text.trim() === "") return "";
  let end = text.length;
  for (;;) {
    let lineStart = end;
    while (text[lineStart - 1] === " " || text[lineStart - 1] === "\t") lineStart--;
    if (text[lineStart - 1] !== "\n") return text.slice(0, end);
    end = lineStart - (text[lineStart - 2] === "\r" ? 2 : 1);
  }
}
