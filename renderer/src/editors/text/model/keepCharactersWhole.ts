import type { RichText } from "@vantorel/protocol";

const isHighSurrogate = (unit: number): boolean => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number): boolean => unit >= 0xdc00 && unit <= 0xdfff;

/** Whether an offset lies between the two halves of one character. */
export const splitsCharacter = (text: string, offset: number): boolean =>
  isLowSurrogate(text.charCodeAt(offset)) && isHighSurrogate(text.charCodeAt(offset - 1));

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
