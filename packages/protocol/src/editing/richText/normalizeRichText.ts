import type { RichText } from "../../note/types.js";
import { rangesFromMarkRuns, readMarkRuns } from "./markRuns.js";
import { readParagraphSettings, storeParagraphSettings } from "./paragraphSettings.js";

/**
 * The formatting as it applies to this text, in its shortest form: ranges in order and apart, one entry for
 * each line that needs one. It repairs what doesn't fit and refuses nothing.
 */
export const normalizeRichText = (text: string, richText?: RichText): RichText => ({
  version: 1,
  ranges: rangesFromMarkRuns(readMarkRuns(text.length, richText)),
  paragraphs: storeParagraphSettings(readParagraphSettings(text, richText)),
});

/** The normalized formatting, or undefined where the text has none. */
export function compactRichText(text: string, richText?: RichText): RichText | undefined {
  const normalized = normalizeRichText(text, richText);
  return normalized.ranges.length > 0 || normalized.paragraphs.length > 0 ? normalized : undefined;
}
