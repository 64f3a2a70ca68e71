import type { TextSelection } from "../note/types.js";
import {
  BULLET_MARKER,
  isLineMarker,
  LIST_MARKERS,
  type ListItemKind,
  listKindFromLinePrefix,
  readLineMarker,
  selectionTouchesParagraph,
  splitParagraphs,
} from "./richText/paragraphs.js";
import { textEditSpan } from "./richText/textEditSpan.js";
import { caretAt, clampTextSelection } from "./richText/textSelection.js";

export interface ListMarkerEdit {
  text: string;
  selection: TextSelection;
}

const TYPED_BULLET = "- ";
const FIRST_NUMBER_MARKER = "1. ";

function lineAt(text: string, offset: number): { start: number; end: number } {
  const start = offset === 0 ? 0 : text.lastIndexOf("\n", offset - 1) + 1;
  const end = text.indexOf("\n", offset);
  return { start, end: end === -1 ? text.length : end };
}

/**
 * What an input turns into where lists are concerned, or null when it stays as typed: "- " and "1. " start a
 * list, the marker that a line break has set adds nothing when it is typed again, a line break continues or ends the
 * list, a Backspace after a marker makes the marker ordinary text.
 */
export function applyListAutoFormat(
  previous: string,
  next: string,
  previousSelection: TextSelection,
  nextSelection?: TextSelection,
  inputType?: string,
  targetRange?: TextSelection,
): ListMarkerEdit | null {
  const { prefix, previousEnd, nextEnd } = textEditSpan(previous, next);
  const removed = previous.slice(prefix, previousEnd);
  const inserted = next.slice(prefix, nextEnd);
  const selected = clampTextSelection(previousSelection, previous.length);
  const caret = nextSelection ? clampTextSelection(nextSelection, next.length) : caretAt(nextEnd);

  if (inserted === "\n" || inputType === "insertParagraph" || inputType === "insertLineBreak") {
    const replaced = targetRange ? clampTextSelection(targetRange, previous.length) : selected;
    const lastBreak = inserted.lastIndexOf("\n");
    if (next[caret.start - 1] === "\n") return breakListItem(previous, next, replaced, caret.start);
    return lastBreak === -1 ? null : breakListItem(previous, next, replaced, prefix + lastBreak + 1);
  }
  if (selected.start !== selected.end) return null;
  if (removed === "" && inserted === " ") return startList(next, lineAt(previous, prefix).start, caret);
  // Of two blanks after a marker the Delete key takes the second, and the texts alone don't tell which.
  const isForward = inputType?.endsWith("Forward") ?? false;
  if (removed === " " && inserted === "" && !isForward) return leaveList(previous, selected.start);
  return null;
}

function startList(next: string, lineStart: number, caret: TextSelection): ListMarkerEdit | null {
  const typed = next.slice(lineStart, caret.start);
  // Who is used to typing each marker does so where the line break has already set it. Another number may be a date, as is
  // "1. 1." where somebody has typed both.
  const marker = readLineMarker(typed);
  const again = marker + (marker === BULLET_MARKER ? TYPED_BULLET : marker);
  const isSet = marker !== "" && marker !== FIRST_NUMBER_MARKER;
  if (isSet && typed === again && caret.start === lineAt(next, caret.start).end) {
    const end = lineStart + marker.length;
    return { text: next.slice(0, end) + next.slice(caret.start), selection: caretAt(end) };
  }
  if (typed === FIRST_NUMBER_MARKER) return { text: next, selection: caret };
  if (typed !== TYPED_BULLET) return null;
  return { text: next.slice(0, lineStart) + BULLET_MARKER + next.slice(caret.start), selection: caret };
}

/** Continues the list on the new line, or ends it where the broken line held nothing but its marker. */
function breakListItem(
  previous: string,
  next: string,
  replaced: TextSelection,
  newLineStart: number,
): ListMarkerEdit | null {
  const line = lineAt(previous, replaced.end);
  const broken = previous.slice(line.start, line.end);
  const kind = listKindFromLinePrefix(broken);
  if (kind === null) return null;
  const marker = readLineMarker(broken);
  const isEmptyItem = marker.length === line.end - line.start;
  if (isEmptyItem && replaced.start >= line.start)
    return { text: previous.slice(0, line.start) + previous.slice(line.end), selection: caretAt(line.start) };
  // A selection from an earlier line took the marker along, so only the line break is left.
  if (isEmptyItem && replaced.end > line.start) return { text: next, selection: caretAt(newLineStart) };

  // A break in front of the marker moves the item down as it is.
  const newMarker = replaced.end === line.start ? marker : LIST_MARKERS[kind].after(marker);
  const selection = caretAt(newLineStart + newMarker.length);
  if (next.startsWith(newMarker, newLineStart)) return { text: next, selection };
  return { text: next.slice(0, newLineStart) + newMarker + next.slice(newLineStart), selection };
}

function leaveList(previous: string, caret: number): ListMarkerEdit | null {
  const { start } = lineAt(previous, caret);
  const marker = previous.slice(start, caret);
  if (!isLineMarker(marker)) return null;
  const text = marker === BULLET_MARKER ? TYPED_BULLET : marker;
  return { text: previous.slice(0, start) + text + previous.slice(caret), selection: caretAt(caret) };
}

/**
 * Makes the touched lines bullet items, or takes their markers away; left open, it takes them away when every
 * line has a bullet already. Hyphens in their place, as in a pasted list, give way to them. A line that only begins like
 * an item, with a date, keeps all that it says: `isPlain` is asked by the offset at which the line starts.
 */
export const toggleBulletMarkers = (
  text: string,
  selection: TextSelection,
  remove?: boolean,
  isPlain?: (lineStart: number) => boolean,
): ListMarkerEdit => toggleMarkers(text, selection, "bullet", remove, isPlain);

/** The same with numbers, which count the touched lines from 1. */
export const toggleNumberedMarkers = (
  text: string,
  selection: TextSelection,
  remove?: boolean,
  isPlain?: (lineStart: number) => boolean,
): ListMarkerEdit => toggleMarkers(text, selection, "numbered", remove, isPlain);

function toggleMarkers(
  text: string,
  selection: TextSelection,
  kind: ListItemKind,
  remove?: boolean,
  isPlain?: (lineStart: number) => boolean,
): ListMarkerEdit {
  const selected = clampTextSelection(selection, text.length);
  const touched = splitParagraphs(text)
    .filter((line) => selectionTouchesParagraph(selected, line))
    .map((line) => ({ start: line.start, text: text.slice(line.start, line.end) }));
  const removes = remove ?? touched.every((line) => listKindFromLinePrefix(line.text) === kind);

  let result = "";
  let copied = 0;
  let { start, end } = selected;
  touched.forEach((line, index) => {
    const isTyped = !removes && line.text.startsWith(TYPED_BULLET);
    const marker = isTyped ? TYPED_BULLET : isPlain?.(line.start) ? "" : readLineMarker(line.text);
    const newMarker = removes ? "" : LIST_MARKERS[kind].at(index);
    result += text.slice(copied, line.start);
    const newLineStart = result.length;
    result += newMarker;
    copied = line.start + marker.length;
    // A position within a marker that goes away stays on its line.
    const follow = (offset: number): number => Math.max(newLineStart, offset + result.length - copied);
    if (line.start <= selected.start) start = follow(selected.start);
    if (line.start <= selected.end) end = follow(selected.end);
  });
  return { text: result + text.slice(copied), selection: { start, end } };
}
