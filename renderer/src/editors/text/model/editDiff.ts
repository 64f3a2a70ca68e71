import {
  caretAt,
  findChangesBetween,
  findRunsBetween,
  findTypedChanges,
  followStretch,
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
 * Where selected letters stand after someone else changed the text: in several stretches when he wrote between them, and a
 * caret when none is left. What others write there comes after a caret. `kept`: what the next text has of the previous one,
 * should somebody know that. Comparing takes others' line break for the own one.
 */
export function followSelected(
  previous: string,
  next: string,
  selected: readonly TextSelection[],
  kept?: readonly TextRun[],
): TextSelection[] {
  const changes = findOthersChanges(previous, next, kept);
  const runs = findRunsBetween(changes, previous.length);
  const letters = selected.flatMap((stretch) =>
    isCaret(stretch) ? followCaret(next, changes, stretch.start) : followStretch(runs, stretch),
  );
  const left = letters.filter((stretch) => !isCaret(stretch));
  return left.length > 0 ? left : letters.slice(0, 1);
}

function followCaret(next: string, changes: readonly TextChange[], offset: number): TextSelection {
  const change = changes.findLast(({ start }) => start < offset);
  const followed = change ? change.nextEnd + Math.max(0, offset - change.end) : offset;
  return caretAt(splitsCharacter(next, followed) ? followed + 1 : followed);
}

/** Where a selection stands after someone else changed the text. */
export const remapSelectionAcrossEdit = (
  previous: string,
  next: string,
  selection: TextSelection,
  kept?: readonly TextRun[],
): TextSelection => spanOf(followSelected(previous, next, [selection], kept));

/** The selection from the first of these letters to the last. */
export const spanOf = (letters: readonly TextSelection[]): TextSelection => ({
  start: letters[0]!.start,
  end: letters.at(-1)!.end,
});

/** Several people may have written before and behind the selection; what lies between them hasn't changed. */
function findOthersChanges(previous: string, next: string, kept?: readonly TextRun[]): TextChange[] {
  if (kept && holdsRuns(kept, previous, next)) return findChangesBetween(kept, previous.length, next.length);
  return findTypedChanges({ text: previous, attachments: [] }, { text: next, attachments: [] });
}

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
