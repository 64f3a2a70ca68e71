/** The marks of these texts. */
export const readMarks = (...texts: (string | Buffer)[]): Set<string> =>
  new Set(texts.flatMap((text) => text.toString().match(/[\uac00-\ud7a3]/g) ?? []));

/** The marks that files had before a power cut and haven't after it. */
export function findTakenMarks(before: readonly Buffer[], after: readonly Buffer[]): string[] {
  const lines = after.flatMap((text) => text.toString().split("\n"));
  const left = readMarks(...lines.filter(isWhole));
  return [...readMarks(...before)].filter((mark) => !left.has(mark));
}

/** A line that was cut off still has its marks, but nobody reads them. */
function isWhole(line: string): boolean {
  try {
    JSON.parse(line);
    return true;
  } catch {
    return false;
  }
}
