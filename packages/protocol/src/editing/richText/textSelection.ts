import type { TextSelection } from "../../note/types.js";

export const caretAt = (offset: number): TextSelection => ({ start: offset, end: offset });

/** The nearest whole offset within a text of that length; what isn't a finite number counts as 0. */
export const clampTextOffset = (offset: number, textLength: number): number =>
  Number.isFinite(offset) ? Math.max(0, Math.min(textLength, Math.round(offset))) : 0;

/** The selection with both ends within the text and in increasing order. */
export function clampTextSelection(selection: TextSelection, textLength: number): TextSelection {
  const start = clampTextOffset(selection.start, textLength);
  const end = clampTextOffset(selection.end, textLength);
  return start <= end ? { start, end } : { start: end, end: start };
}
