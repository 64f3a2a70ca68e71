import type { TextChange } from "../../texts/textRuns.js";
import { isReplacement, overlaps, replaceWords, type Stretch } from "../../texts/words.js";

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
  const isMet = (change: TextChange) => undone.some((own) => overlaps(own, change));
  return unite(
    undone.flatMap((change) => splitAtAttachments(base, change)),
    replaceWords(base, later, isMet),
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
