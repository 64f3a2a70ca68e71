import type { NuvrelNote, RichTextParagraph, TextSelection } from "../note/types.js";
import { followLineStarts, replaceLineStarts, type WrittenNote } from "./replaceLineStarts.js";
import { normalizeRichText } from "./richText/normalizeRichText.js";
import { readParagraphSettings } from "./richText/paragraphSettings.js";
import { LIST_MARKERS, readLineMarker } from "./richText/paragraphs.js";
import { caretAt } from "./richText/textSelection.js";

interface Line {
  text: string;
  /** Of an item in a numbered list; "" on every other line. */
  marker: string;
  /** That of the line above. */
  above: string;
}

/**
 * Numbered lists count on where a change has added items or taken some away: each item still follows the one above, and what
 * stands where the change begins has the number of that place. Numbers that left out others were meant, as in quoted verses.
 */
export function countItems(
  previous: WrittenNote,
  next: WrittenNote,
  selection: TextSelection,
): { note: WrittenNote; selection: TextSelection } {
  if (hasSameLists(previous.richText.paragraphs, next.richText.paragraphs)) return { note: next, selection };
  const [before, now] = [readLines(previous), readLines(next)];
  const change = now.findIndex(
    ({ text, marker }, index) => text !== before[index]?.text || marker !== before[index].marker,
  );
  const shift = before.length - now.length;
  const place = before[change];

  // Also where a text was pasted into it: the item goes on with its own number.
  const isWritten = now[change]?.marker === place?.marker || now[change]?.text === `${place?.text} `;
  const firstNew = isWritten ? change + 1 : change;
  /** What stood above the line when it got its number; null for the first one that was put here. */
  const findFormerAbove = ({ text, above }: Line, index: number): string | null => {
    const former = before[index + shift];
    if (index + shift >= change && former?.text === text)
      return former.above || (index + shift === change ? null : "");
    return index === firstNew ? null : above;
  };
  let above = "";
  const lines = now.map((line, index) => {
    const { text, marker } = line;
    const formerAbove = findFormerAbove(line, index);
    const isMeant =
      formerAbove === above ||
      (formerAbove === null
        ? !place?.marker && leavesOut(above, marker)
        : !countsOn(formerAbove || above, marker));
    if (marker === "" || index < change || isMeant) above = marker;
    else above = above ? LIST_MARKERS.numbered.after(above) : place?.marker || marker;
    return above + text.slice(marker.length);
  });
  const text = lines.join("\n");
  if (text === next.text) return { note: next, selection };
  const follow = followLineStarts(next.text, text);
  return {
    note: replaceLineStarts(next, text),
    selection: { start: follow(selection.start), end: follow(selection.end) },
  };
}

/** The same for a note that no editor has open. */
export function countNoteItems(previous: NuvrelNote, next: NuvrelNote): NuvrelNote {
  const read = ({ text, richText, attachments }: NuvrelNote): WrittenNote => ({
    text,
    richText: normalizeRichText(text, richText),
    attachments,
  });
  const { note } = countItems(read(previous), read(next), caretAt(0));
  return note.text === next.text ? next : { ...next, ...note, attachments: [...note.attachments] };
}

const numberOf = (marker: string): bigint => BigInt(marker.slice(0, -2));

const leavesOut = (above: string, marker: string): boolean =>
  above !== "" && marker !== "" && numberOf(marker) - numberOf(above) > 2n;

/** Two who add or take away items at the same time leave a number twice, or none. */
const countsOn = (above: string, marker: string): boolean =>
  marker !== "" && numberOf(marker) >= numberOf(above) && !leavesOut(above, marker);

/** Whether the items of both texts are of the same kinds and stand below each other in the same way. */
const hasSameLists = (before: readonly RichTextParagraph[], now: readonly RichTextParagraph[]): boolean =>
  before.length === now.length &&
  before.every((line, index) => {
    const isBelow = (lines: typeof now) => lines[index]!.start - 1 === lines[index - 1]?.end;
    return line.list === now[index]!.list && isBelow(before) === isBelow(now);
  });

function readLines({ text, richText }: WrittenNote): Line[] {
  let above = "";
  return readParagraphSettings(text, richText).map(({ start, end, list }) => {
    const line = { text: text.slice(start, end), marker: "", above };
    if (list === "numbered") line.marker = readLineMarker(line.text);
    above = line.marker;
    return line;
  });
}
