import { type RichText, splitsCharacter } from "@vantorel/protocol";

/**
 * Formatting whose ranges end between characters. Where two emoji share their first half, a comparison of texts
 * can leave a range that ends within one, and its halves would be drawn apart as two unknown signs.
 */
export function keepCharactersWhole(text: string, richText: RichText): RichText {
  const isTorn = ({ start, end }: { start: number; end: number }): boolean =>
    splitsCharacter(text, start) || splitsCharacter(text, end);
  if (!richText.ranges.some(isTorn)) return richText;
  const outOfCharacter = (offset: number): number => (splitsCharacter(text, offset) ? offset - 1 : offset);
  const ranges = richText.ranges
    .map((range) => ({ ...range, start: outOfCharacter(range.start), end: outOfCharacter(range.end) }))
    .filter((range) => range.start < range.end);
  return { ...richText, ranges };
}
