import { isRichTextAlignment, isRichTextListKind } from "../../note/richText.js";
import type { RichText, RichTextAlignment, RichTextListKind, RichTextParagraph } from "../../note/types.js";
import {
  findParagraphAt,
  listKindFromLinePrefix,
  splitParagraphs,
  type TextParagraph,
} from "./paragraphs.js";
import { createSlotClaims } from "./slotClaims.js";
import { clampTextSelection } from "./textSelection.js";

/** A line with all its settings. A stored entry exists only for those that differ from a plain line. */
export interface ParagraphSettings extends TextParagraph {
  alignment: RichTextAlignment;
  list: RichTextListKind | null;
}

/** The settings of every line. Where entries overlap, the last in the list decides. */
export function readParagraphSettings(text: string, richText: RichText | undefined): ParagraphSettings[] {
  const settings = splitParagraphs(text).map(
    ({ start, end }): ParagraphSettings => ({
      start,
      end,
      alignment: "left",
      list: listKindFromLinePrefix(text.slice(start, end)),
    }),
  );
  if (richText?.version !== 1 || !Array.isArray(richText.paragraphs)) return settings;
  const claim = createSlotClaims(settings.length);
  for (let index = richText.paragraphs.length - 1; index >= 0; index--) {
    const entry = richText.paragraphs[index];
    if (!isRichTextAlignment(entry?.alignment)) continue;
    const { start, end } = clampTextSelection(entry, text.length);
    const first = findParagraphAt(settings, start);
    const last = findParagraphAt(settings, end);
    // An entry that ends where a line starts doesn't reach that line, unless it is empty and stands there.
    const endsBefore = start < end && settings[last]!.start === end;
    claim(first, endsBefore ? last : last + 1, (slot) => {
      const paragraph = settings[slot]!;
      paragraph.alignment = entry.alignment;
      if (isRichTextListKind(entry.list)) paragraph.list = entry.list;
    });
  }
  return settings;
}

/** The entries that store the settings: none for a left-aligned line outside a list. */
export function storeParagraphSettings(settings: readonly ParagraphSettings[]): RichTextParagraph[] {
  const entries: RichTextParagraph[] = [];
  for (const { start, end, alignment, list } of settings) {
    if (list) entries.push({ start, end, alignment, list });
    else if (alignment !== "left") entries.push({ start, end, alignment });
  }
  return entries;
}
