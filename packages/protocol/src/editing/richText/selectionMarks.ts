import { DEFAULT_RICH_MARKS } from "../../note/richText.js";
import type { FullRichTextMarks, RichText, TextSelection } from "../../note/types.js";
import { cutMarkRuns, rangesFromMarkRuns, readMarkRuns } from "./markRuns.js";
import {
  fullRichTextMarks,
  normalizeRichTextColor,
  normalizeRichTextScale,
  sameRichTextScale,
} from "./marks.js";
import { normalizeRichText } from "./normalizeRichText.js";
import { readParagraphSettings, storeParagraphSettings } from "./paragraphSettings.js";
import { clampTextSelection } from "./textSelection.js";

/**
 * The marks that all selected characters share, the others as in plain text. A caret shows those of the
 * character before it, which typed text would take over.
 */
export function richTextMarksAtSelection(
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
): FullRichTextMarks {
  const { start, end } = clampTextSelection(selection, text.length);
  const considered = start === end ? { start: start - 1, end: start } : { start, end };
  const selected = cutMarkRuns(readMarkRuns(text.length, richText), considered.start, considered.end);
  const first = selected[0]?.marks;
  if (!first) return { ...DEFAULT_RICH_MARKS };
  return {
    bold: selected.every(({ marks }) => marks.bold),
    italic: selected.every(({ marks }) => marks.italic),
    underline: selected.every(({ marks }) => marks.underline),
    strike: selected.every(({ marks }) => marks.strike),
    scale: selected.every(({ marks }) => sameRichTextScale(marks.scale, first.scale)) ? first.scale : 1,
    color: selected.every(({ marks }) => marks.color === first.color) ? first.color : null,
  };
}

/** The formatting with these marks laid over those of the selected characters; a caret changes nothing. */
export function setRichTextMarks(
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
  marks: Partial<FullRichTextMarks>,
): RichText {
  const { start, end } = clampTextSelection(selection, text.length);
  if (start === end) return normalizeRichText(text, richText);
  const runs = readMarkRuns(text.length, richText);
  const selected = cutMarkRuns(runs, start, end);
  return {
    version: 1,
    ranges: rangesFromMarkRuns([
      ...cutMarkRuns(runs, 0, start),
      ...selected.map((run) => ({ ...run, marks: fullRichTextMarks({ ...run.marks, ...marks }) })),
      ...cutMarkRuns(runs, end, text.length),
    ]),
    paragraphs: storeParagraphSettings(readParagraphSettings(text, richText)),
  };
}

export const setRichTextScale = (
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
  scale: number,
): RichText => setRichTextMarks(text, richText, selection, { scale: normalizeRichTextScale(scale) });

/** Colours the selected characters; null or an unusable colour takes their colour away. */
export const setRichTextColor = (
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
  color: string | null,
): RichText => setRichTextMarks(text, richText, selection, { color: normalizeRichTextColor(color) });
