import type { NuvrelNote } from "../../note/types.js";
import type { TextPiece } from "../../texts/textPieces.js";
import {
  findChangesBetween,
  findRunsIn,
  holdsRuns,
  keepAll,
  type TextChange,
  type TextRun,
} from "../../texts/textRuns.js";
import { deepCopy } from "../../values/deepCopy.js";
import { deepEqual } from "../../values/equality.js";
import { compareBetween } from "./compareBetween.js";
import { findTextChanges } from "./findTextChanges.js";
import { composeNoteTexts, readTexts } from "./joinNotes.js";
import { joinTextChanges } from "./joinTextChanges.js";
import { mergeListByIdThreeWayCopy, mergeValueThreeWay } from "./mergeValuesThreeWay.js";
import { uniteReplacements } from "./uniteReplacements.js";

/**
 * Repeats the change from base to target on the current note, as undo and redo do: letter by letter, mark by mark and
 * image by image. Whatever the current note changed itself since the base wins. Identity and times stay the current
 * note's.
 */
export const mergeNoteThreeWay = (target: NuvrelNote, base: NuvrelNote, current: NuvrelNote): NuvrelNote =>
  repeatNoteChange(target, base, current).note;

export interface RepeatedNoteChange {
  note: NuvrelNote;
  /** What its text has of the target's. */
  kept: readonly TextRun[];
}

/** What the texts alone don't tell where equal letters stand side by side. */
export interface KnownChange {
  /** What the current text has of the base's. */
  left?: readonly TextRun[] | undefined;
  /** Where the caret stood in the base: there the change to the target ends. */
  caret?: number | undefined;
}

/** As `mergeNoteThreeWay`, with what is known of the changes. */
export function repeatNoteChange(
  target: NuvrelNote,
  base: NuvrelNote,
  current: NuvrelNote,
  known: KnownChange = {},
): RepeatedNoteChange {
  if (target.id !== base.id || current.id !== base.id) return { note: deepCopy(current), kept: [] };
  if (deepEqual(current, base)) return { note: deepCopy(target), kept: keepAll(target.text) };
  const { bundle, kept } = mergeTexts(target, base, current, known);
  const layout = mergeValueThreeWay(target.layout, base.layout, current.layout);
  const { richText: _, layout: __, ...rest } = current;
  const note = {
    ...deepCopy(rest),
    ...deepCopy(bundle),
    drawings: mergeListByIdThreeWayCopy(target.drawings ?? [], base.drawings ?? [], current.drawings ?? []),
    color: mergeValueThreeWay(target.color, base.color, current.color),
    ...(layout && { layout }),
  };
  return { note, kept: kept.current };
}

function mergeTexts(target: NuvrelNote, base: NuvrelNote, current: NuvrelNote, { left, caret }: KnownChange) {
  // As if the current note came in last: it has its way.
  const notes = { base, current: target, incoming: current };
  const made = findTextChanges(base, target, {
    findWritten: () => (caret === undefined ? [] : [{ start: 0, end: caret }]),
  });
  const later = findLaterChanges(made, base, current, left);
  const placed = made.map((change) => placeOutside(later, target.text, change));
  const changes = uniteReplacements(base.text, placed, later);
  // Others may have brought back what was deleted. In a text that is still there, an equal letter is another one.
  const mayRepeat = base.text === "" || "words";
  const pieces = joinTextChanges(readTexts(notes), ...changes, { prefersIncoming: true, mayRepeat });
  return composeNoteTexts(notes, [...pieces, ...findLostAttachments(notes, pieces)]);
}

/** What has become of the base since, as far as that matters to the changes that are made in it now. */
function findLaterChanges(
  made: readonly TextChange[],
  base: NuvrelNote,
  current: NuvrelNote,
  left: readonly TextRun[] | undefined,
): TextChange[] {
  if (!left || !areTrue(left, base, current)) return findTextChanges(base, current);
  const isGone = ({ start, end, nextStart, nextEnd }: TextChange) =>
    nextStart === nextEnd && findRunsIn(left, start, end).length === 0;
  // Nothing is left to delete. To compare what stands there now takes 10 ms where others have written 5,000 letters anew.
  return made.length > 0 && made.every(isGone)
    ? findChangesBetween(left, base.text.length, current.text.length)
    : compareBetween(left, base, current);
}

/**
 * A line that comes back in front of the last one, which others have deleted since with the line break before it. It may as well
 * come behind the line above, with a line break before it: else the two would be one.
 */
function placeOutside(deletions: readonly TextChange[], text: string, change: TextChange): TextChange {
  const { start, end, nextStart, nextEnd } = change;
  const isInDeletion = deletions.some(
    (other) => other.nextStart === other.nextEnd && other.start === start - 1 && start < other.end,
  );
  const isLine = start === end && text[nextStart - 1] === "\n" && text[nextEnd - 1] === "\n";
  if (!isInDeletion || !isLine) return change;
  return { start: start - 1, end: end - 1, nextStart: nextStart - 1, nextEnd: nextEnd - 1 };
}

/** Whether the texts have what the runs say, with the same attachments in them. */
function areTrue(runs: readonly TextRun[], base: NuvrelNote, current: NuvrelNote): boolean {
  if (!holdsRuns(runs, base.text, current.text)) return false;
  const placed = new Map(current.attachments.map(({ id, textOffset }) => [textOffset, id]));
  return base.attachments.every(({ id, textOffset: offset = -1 }) => {
    const run = runs.find(({ from, length }) => from <= offset && offset < from + length);
    return !run || placed.get(offset - run.from + run.to) === id;
  });
}

/** An attachment that was deleted with text which others have replaced since has no place left: it goes to the end. */
function findLostAttachments(
  { base, current, incoming }: Record<"base" | "current" | "incoming", NuvrelNote>,
  pieces: readonly TextPiece[],
): TextPiece[] {
  const known = new Set([base, incoming].flatMap((note) => note.attachments.map(({ id }) => id)));
  const isPlaced = (offset: number) =>
    pieces.some(
      (piece) => piece.from === "current" && piece.current <= offset && offset < piece.current + piece.length,
    );
  const last = pieces.at(-1);
  const end = last ? last.at + last.length : 0;
  return current.attachments
    .flatMap(({ id, textOffset }) =>
      textOffset === undefined || known.has(id) || isPlaced(textOffset) ? [] : textOffset,
    )
    .map((offset, index) => ({
      from: "current",
      at: end + index,
      length: 1,
      base: base.text.length,
      current: offset,
      incoming: incoming.text.length,
    }));
}
