import type { TextChange } from "../../texts/textRuns.js";

/** What it takes to begin another deletion or insertion, in letters. Words that differ share up to two by chance. */
const NEW_EDIT = 3;

/** What the cheapest way to a pair of places ends with: a shared letter, a deleted one or an inserted one. */
const SHARED = 0;
const DELETED = 1;
const INSERTED = 2;
/** More than any way costs. */
const NONE = 2 ** 30;

/**
 * How a person most likely made the second list of letters from the first: with few deletions and insertions, each of one
 * piece. The shortest way may put a text together from letters that are the same by chance. Takes time and space with the
 * product of the lengths.
 */
export function findLikelyEdits(a: Uint32Array, b: Uint32Array): TextChange[] {
  const width = b.length + 1;
  const [shared, deleted, inserted] = [NONE, NONE, NONE].map((cost) => new Int32Array(width).fill(cost)) as [
    Int32Array,
    Int32Array,
    Int32Array,
  ];
  shared[0] = 0;
  /** For each pair of places what came before each of the three ends, two bits each. */
  const ways = new Uint8Array((a.length + 1) * width);
  for (let i = 0; i <= a.length; i++) {
    // What the row above had one place to the left.
    let [aboveShared, aboveDeleted, aboveInserted] = [NONE, NONE, NONE];
    for (let j = i === 0 ? 1 : 0; j <= b.length; j++) {
      const [share, remove, insert] = [shared[j]!, deleted[j]!, inserted[j]!];
      let way = 0;
      shared[j] = NONE;
      if (i > 0 && j > 0 && a[i - 1] === b[j - 1]) {
        way = findCheapest(aboveShared, aboveDeleted, aboveInserted);
        shared[j] = Math.min(aboveShared, aboveDeleted, aboveInserted);
      }
      if (i > 0) {
        way |= findCheapest(share + NEW_EDIT, remove, insert + NEW_EDIT) << 2;
        deleted[j] = Math.min(share + NEW_EDIT, remove, insert + NEW_EDIT) + 1;
      }
      inserted[j] = NONE;
      if (j > 0) {
        const [before, removed, goingOn] = [shared[j - 1]!, deleted[j - 1]!, inserted[j - 1]!];
        way |= findCheapest(before + NEW_EDIT, removed + NEW_EDIT, goingOn) << 4;
        inserted[j] = Math.min(before + NEW_EDIT, removed + NEW_EDIT, goingOn) + 1;
      }
      ways[i * width + j] = way;
      aboveShared = share;
      aboveDeleted = remove;
      aboveInserted = insert;
    }
  }
  return traceBack(ways, a.length, b.length, findCheapest(shared.at(-1)!, deleted.at(-1)!, inserted.at(-1)!));
}

/** Of two that cost the same, an insertion comes last: people delete something and write on behind it. */
const findCheapest = (shared: number, deleted: number, inserted: number): number =>
  shared <= deleted && shared <= inserted ? SHARED : inserted <= deleted ? INSERTED : DELETED;

function traceBack(ways: Uint8Array, length: number, nextLength: number, last: number): TextChange[] {
  const changes: TextChange[] = [];
  let [i, j, way] = [length, nextLength, last];
  while (i > 0 || j > 0) {
    const previous = (ways[i * (nextLength + 1) + j]! >> (2 * way)) & 3;
    const [end, nextEnd] = [i, j];
    if (way !== INSERTED) i--;
    if (way !== DELETED) j--;
    if (way !== SHARED) {
      const after = changes.at(-1);
      if (after?.start === end && after.nextStart === nextEnd)
        Object.assign(after, { start: i, nextStart: j });
      else changes.push({ start: i, end, nextStart: j, nextEnd });
    }
    way = previous;
  }
  return changes.reverse();
}
