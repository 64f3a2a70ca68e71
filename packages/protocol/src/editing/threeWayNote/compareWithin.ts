import { findTextChanges, type PlacedText } from "./findTextChanges.js";
import { isReplacement } from "./joinTextChanges.js";
import type { TextChange } from "./textRuns.js";

/** What somebody has deleted and written again is nothing new in the word where it stands. */
export function compareWithin(base: PlacedText, current: PlacedText, change: TextChange): TextChange[] {
  const { start, end, nextStart, nextEnd } = change;
  if (!isReplacement(change)) return [change];
  const within = findTextChanges(cutOut(base, start, end), cutOut(current, nextStart, nextEnd));
  return within.map((part) => ({
    start: start + part.start,
    end: start + part.end,
    nextStart: nextStart + part.nextStart,
    nextEnd: nextStart + part.nextEnd,
  }));
}

const cutOut = ({ text, attachments }: PlacedText, start: number, end: number): PlacedText => ({
  text: text.slice(start, end),
  attachments: attachments.flatMap((attachment) => {
    const { textOffset = -1 } = attachment;
    return start <= textOffset && textOffset < end ? { ...attachment, textOffset: textOffset - start } : [];
  }),
});
