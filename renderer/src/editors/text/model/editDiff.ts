import {
  clampTextSelection,
  findChangesBetween,
  findTextChanges,
  holdsRuns,
  splitsCharacter,
  type TextChange,
  type TextRun,
  type TextSelection,
  textEditSpan,
} from "@vantorel/protocol";

export const isCaret = ({ start, end }: TextSelection): boolean => start === end;

export const isSameSelection = (left: TextSelection, right: TextSelection): boolean =>
  left.start === right.start && left.end === right.end;

/**
 * Where a selection stands after someone else changed the text; what they insert at a caret comes after it. `kept`: what
 * the next text has of the previous one, should somebody know that. Comparing takes others' line break for the own one.
 */
export function remapSelectionAcrossEdit(
  previous: string,
  next: string,
  selection: TextSelection,
  kept?: readonly TextRun[],
): TextSelection {
  const changes = findOthersChanges(previous, next, kept);
  const follow = (offset: number): number => {
    const change = changes.findLast(({ start }) => start < offset);
    if (!change) return offset;
    const followed = change.nextEnd + Math.max(0, offset - change.end);
    return splitsCharacter(next, followed) ? followed + 1 : followed;
  };
  return clampTextSelection({ start: follow(selection.start), end: follow(selection.end) }, next.length);
}

/** Several people may have written before and behind the selection; what lies between them hasn't changed. */
function findOthersChanges(previous: string, next: string, kept?: readonly TextRun[]): TextChange[] {
  if (kept && holdsRuns(kept, previous, next)) return findChangesBetween(kept, previous.length, next.length);
  const { prefix, previousEnd, nextEnd } = textEditSpan(previous, next);
  if (prefix === previousEnd || prefix === nextEnd)
    return [{ start: prefix, end: previousEnd, nextStart: prefix, nextEnd }];
  return findTextChanges({ text: previous, attachments: [] }, { text: next, attachments: [] });
}

/** Where in the next text stands what someone else has written within a stretch of the previous one, in order. */
export const findOthersWordsWithin = (
  previous: string,
  next: string,
  { start, end }: TextSelection,
  kept?: readonly TextRun[],
): TextSelection[] =>
  findOthersChanges(previous, next, kept)
    .filter((change) => start <= change.start && change.start < end)
    .map(({ nextStart, nextEnd }) => ({ start: nextStart, end: nextEnd }));

/** The stretch of the previous text that an edit replaced, and what stands there now. */
export interface TextReplacement {
  range: TextSelection;
  inserted: string;
}

/**
 * What happened between two texts. The range that the input announced is taken when it explains the change, else
 * the change is looked for before the caret, and only then anywhere: "ll" typed into "hello" could stand in
 * three places.
 */
export function findReplacement(
  previous: string,
  next: string,
  announced: TextSelection,
  caret: number,
): TextReplacement {
  const shift = next.length - previous.length;
  const explains = (start: number, end: number): boolean =>
    start <= end &&
    end + shift >= start &&
    next.slice(0, start) === previous.slice(0, start) &&
    next.slice(end + shift) === previous.slice(end);
  const replaced = (start: number, end: number): TextReplacement => ({
    range: { start, end },
    inserted: next.slice(start, end + shift),
  });
  if (explains(announced.start, announced.end)) return replaced(announced.start, announced.end);

  const { prefix, previousEnd } = textEditSpan(previous, next);
  const end = caret - shift;
  const start = Math.min(prefix, caret, end);
  if (end <= previous.length && start >= 0 && explains(start, end)) return replaced(start, end);
  return replaced(prefix, previousEnd);
}
