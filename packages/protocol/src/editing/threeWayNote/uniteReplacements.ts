import { isWritten } from "./findTextChanges.js";
import { isReplacement } from "./joinTextChanges.js";
import type { TextChange } from "./textRuns.js";

interface Stretch {
  start: number;
  end: number;
}

const overlaps = (left: Stretch, right: Stretch): boolean => left.start < right.end && right.start < left.end;

/**
 * What was undone in a text and what has been changed in it since, so that whole words meet whole words: of one in which
 * somebody else has replaced a letter, undoing mustn't leave that letter alone. Where both replaced something, or one
 * deleted across the end of what the other has replaced, both get the very same stretch.
 */
export function uniteReplacements(
  base: string,
  undone: readonly TextChange[],
  later: readonly TextChange[],
): [undone: readonly TextChange[], later: readonly TextChange[]] {
  const met = later.filter((change) => isReplacement(change) && undone.some((own) => overlaps(own, change)));
  const words = met.map((change) => findWords(base, change));
  return unite(
    undone.flatMap((change) => splitAtAttachments(base, change)),
    words.reduce(replaceWhole, later),
  );
}

function unite(
  undone: readonly TextChange[],
  later: readonly TextChange[],
): [readonly TextChange[], readonly TextChange[]] {
  for (const change of undone) {
    const crosses = (other: TextChange) => change.start < other.start !== change.end > other.end;
    const met = later.find(
      (other) => isReplacement(other) && overlaps(change, other) && (isReplacement(change) || crosses(other)),
    );
    if (!met || (met.start === change.start && met.end === change.end)) continue;
    const stretch = { start: Math.min(change.start, met.start), end: Math.max(change.end, met.end) };
    return unite(replaceWhole(undone, stretch), replaceWhole(later, stretch));
  }
  return [undone, later];
}

function findWords(text: string, { start, end }: Stretch): Stretch {
  while (start > 0 && isWritten(text[start - 1]!)) start--;
  while (end < text.length && isWritten(text[end]!)) end++;
  return { start, end };
}

/** An attachment was deleted for itself, whatever became of the text around it. */
function splitAtAttachments(base: string, change: TextChange): TextChange[] {
  if (change.nextStart < change.nextEnd) return [change];
  const pieces = base.slice(change.start, change.end).split(/(\uFFFC)/);
  let { start } = change;
  return pieces.flatMap((piece) => {
    const part = { ...change, start, end: start + piece.length };
    start = part.end;
    return piece === "" ? [] : part;
  });
}

/** The same changes, with one for all that lie in the stretch. */
function replaceWhole(changes: readonly TextChange[], stretch: Stretch): readonly TextChange[] {
  const inside = changes.filter((change) => overlaps(change, stretch));
  const [first, last] = [inside[0], inside.at(-1)];
  if (!first || !last) return changes;
  const start = Math.min(first.start, stretch.start);
  const end = Math.max(last.end, stretch.end);
  const whole = {
    start,
    end,
    nextStart: first.nextStart - (first.start - start),
    nextEnd: last.nextEnd + (end - last.end),
  };
  return changes.flatMap((change) => (change === first ? whole : inside.includes(change) ? [] : change));
}

/**
 * The changes of two sides, so that each has the whole of a word in which both have replaced letters. Side by side, these are
 * two words then, and not one that nobody has written.
 */
export function separateWords(
  base: string,
  current: readonly TextChange[],
  incoming: readonly TextChange[],
): [current: readonly TextChange[], incoming: readonly TextChange[]] {
  const words = incoming
    .filter(isReplacement)
    .map((change) => findWords(base, change))
    .filter((word) => current.some((change) => isReplacement(change) && overlaps(change, word)));
  const rows = joinNeighbours(base, words).map((row) => addBlank(base, row));
  return [
    finishWords(base, rows.reduce(replaceWhole, current), incoming),
    finishWords(base, rows.reduce(replaceWhole, incoming), current),
  ];
}

/** Words side by side as one stretch: the blank between them is needed there, and can't keep the two sides apart too. */
function joinNeighbours(text: string, words: readonly Stretch[]): Stretch[] {
  const rows: Stretch[] = [];
  for (const { start, end } of words) {
    const last = rows.at(-1);
    if (last && /^\s?$/.test(text.slice(last.end, start))) last.end = end;
    else rows.push({ start, end });
  }
  return rows;
}

/** In the middle of what one side replaces, the other may write: that would stand before the letters that were left. */
const finishWords = (
  base: string,
  changes: readonly TextChange[],
  others: readonly TextChange[],
): readonly TextChange[] =>
  changes
    .filter(
      (change) =>
        isReplacement(change) && others.some((other) => other.start === other.end && overlaps(other, change)),
    )
    .map((change) => findWords(base, change))
    .reduce(replaceWhole, changes);

const isBlank = (character = ""): boolean => /\s/.test(character);

/** Words with the blank behind them, or another one beside them. */
const addBlank = (text: string, { start, end }: Stretch): Stretch =>
  text[end] !== " " && isBlank(text[start - 1])
    ? { start: start - 1, end }
    : { start, end: isBlank(text[end]) ? end + 1 : end };
