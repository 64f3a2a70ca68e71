/*
 * Reads and changes the alignment and list kind of the lines that a selection touches. Readers and
 * setters expand the stored entries to one settings object per line and pick lines with the same
 * test, so what is shown and what is changed concern the same lines. A change goes into those
 * objects, from which the entries are then stored anew.
 */
import type { RichText, RichTextAlignment, RichTextListKind, TextSelection } from "../../note/types.js";
import { rangesFromMarkRuns, readMarkRuns } from "./markRuns.js";
import {
  type ParagraphSettings,
  readParagraphSettings,
  storeParagraphSettings,
} from "./paragraphSettings.js";
import { selectionTouchesParagraph } from "./paragraphs.js";
import { clampTextSelection } from "./textSelection.js";

/** The alignment that all touched lines share, else "left". */
export function richTextAlignmentAtSelection(
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
): RichTextAlignment {
  const touched = touchedParagraphs(text, readParagraphSettings(text, richText), selection);
  const alignment = touched[0]?.alignment ?? "left";
  return touched.every((paragraph) => paragraph.alignment === alignment) ? alignment : "left";
}

/** The list kind that all touched lines share, one read from a marker included, else null. */
export function richTextListKindAtSelection(
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
): RichTextListKind | null {
  const touched = touchedParagraphs(text, readParagraphSettings(text, richText), selection);
  const list = touched[0]?.list ?? null;
  // Null stands for a mix too: a bullet line and a numbered one give the same answer as two lines
  // outside a list.
  return touched.every((paragraph) => paragraph.list === list) ? list : null;
}

export const setRichTextAlignment = (
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
  alignment: RichTextAlignment,
): RichText => changeTouchedParagraphs(text, richText, selection, { alignment });

/** Makes the touched lines list items of that kind. A cleared line that still begins with a marker reads as that kind. */
export const setRichTextListKind = (
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
  list: RichTextListKind | null | undefined,
): RichText => changeTouchedParagraphs(text, richText, selection, { list: list ?? null });

function touchedParagraphs(
  text: string,
  settings: readonly ParagraphSettings[],
  selection: TextSelection,
): ParagraphSettings[] {
  const clamped = clampTextSelection(selection, text.length);
  // In "a\nb", the range 0 to 2 touches only the first line, as it ends where the second starts; 1
  // to 3 touches both.
  return settings.filter((paragraph) => selectionTouchesParagraph(clamped, paragraph));
}

function changeTouchedParagraphs(
  text: string,
  richText: RichText | undefined,
  selection: TextSelection,
  change: Partial<Pick<ParagraphSettings, "alignment" | "list">>,
): RichText {
  const settings = readParagraphSettings(text, richText);
  // The filtered list holds the very objects of `settings`, so assigning to them changes what is
  // stored below. Copies would lose the change.
  for (const paragraph of touchedParagraphs(text, settings, selection)) Object.assign(paragraph, change);
  // Entries are written for untouched lines too, so a list kind so far only read from a marker
  // becomes a stored one.
  return {
    version: 1,
    ranges: rangesFromMarkRuns(readMarkRuns(text.length, richText)),
    paragraphs: storeParagraphSettings(settings),
  };
}
