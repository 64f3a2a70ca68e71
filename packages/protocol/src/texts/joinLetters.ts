import { type Letters, writerOf } from "./letters.js";
import type { LetterRun, Runs } from "./runs.js";
import type { Side, TextPiece } from "./textPieces.js";
import { composeRuns, keepAll, type TextRun } from "./textRuns.js";
import { isGlued } from "./words.js";

type SideTexts = Readonly<Record<Side, string>>;

/** A stretch that a text has as a whole or not at all. */
interface Stretch extends LetterRun {
  readonly key: string;
  /** Offset in its own text. */
  readonly at: number;
}

/** What a text has between two stretches that both have. */
interface Gap {
  /** The first of those two; none at the beginning. */
  readonly start?: Stretch;
  /** The text still has letters here that the other one has lost. */
  hasLost: boolean;
  /** What only this text has, in front of those letters and behind them. */
  readonly first: Stretch[];
  readonly behind: Stretch[];
}

/**
 * Two texts as one: every letter that either has and the other one hasn't given up, each once. The first one's order
 * holds. What both typed at one place stands there author by author, and whoever goes on with a word stays with it.
 * `base` is the text that the second one went on from, where that is known.
 */
export function joinLetters(
  texts: SideTexts,
  current: Letters,
  incoming: Letters,
  base?: Letters,
): TextPiece[] {
  const [ours, theirs, before] = splitTexts(current, incoming, base);
  const places = new Map(before.map(({ key, at }) => [key, at]));
  /** What a text lacks of the one that it began as was deleted there. Of any other one, it tells itself what it has had. */
  const hasHad = ({ ground, seen }: Letters, { author, first, key }: Stretch) =>
    base && ground === base.ground ? places.has(key) : (seen.get(author) ?? -1) >= first;
  const ourGaps = findGaps(ours, theirs, (stretch) => hasHad(incoming, stretch));
  const theirGaps = findGaps(theirs, ours, (stretch) => hasHad(current, stretch));

  const pieces: TextPiece[] = [];
  /** Where a text lacks a piece, that would stand behind what was there last. */
  const reached = { at: 0, base: 0, current: 0, incoming: 0 };
  const add = (from: TextPiece["from"], length: number, known: Partial<TextPiece>) => {
    const piece = { from, length, ...reached, ...known };
    pieces.push(piece);
    reached.at += length;
    if (from === "base") reached.base = piece.base + length;
    if (from !== "incoming") reached.current = piece.current + length;
    if (from !== "current") reached.incoming = piece.incoming + length;
  };
  for (const [key, own] of ourGaps) {
    const others = theirGaps.get(key)!;
    if (own.start && others.start) {
      const offsets = { current: own.start.at, incoming: others.start.at };
      add("base", own.start.length, { base: places.get(key) ?? reached.base, ...offsets });
    }
    for (const place of ["first", "behind"] as const) {
      const sides = [["current", own[place]] as const, ["incoming", others[place]] as const];
      const [[mine], [other]] = [own[place], others[place]];
      if (mine && other) {
        const [previous] = current.runs.cut(reached.current - 1, reached.current);
        // What stands in front of a word stays in front of what somebody else has written instead of that.
        const isInFront = place === "first" && own.hasLost !== others.hasLost;
        if (isInFront ? others.hasLost : goesFirst(texts, other, mine, previous)) sides.reverse();
      }
      for (const [side, stretches] of sides)
        for (const { at, length } of stretches) add(side, length, { [side]: at, place });
    }
  }
  return pieces;
}

/** By the stretch of both texts in front of them. */
function findGaps(
  stretches: readonly Stretch[],
  others: readonly Stretch[],
  isLost: (stretch: Stretch) => boolean,
): Map<string, Gap> {
  const common = new Set(others.map(({ key }) => key));
  let gap: Gap = { hasLost: false, first: [], behind: [] };
  const gaps = new Map([["", gap]]);
  for (const stretch of stretches) {
    if (common.has(stretch.key)) {
      gap = { start: stretch, hasLost: false, first: [], behind: [] };
      gaps.set(stretch.key, gap);
    } else if (isLost(stretch)) gap.hasLost = true;
    else gap[gap.hasLost ? "behind" : "first"].push(stretch);
  }
  return gaps;
}

/**
 * Who goes on with his own words comes first, then who goes on with a word of others, then who begins one. Who has corrected a
 * typing error goes on in his word too, with a later number than the very next.
 */
function goesFirst(
  texts: SideTexts,
  theirs: Stretch,
  ours: Stretch,
  previous: LetterRun | undefined,
): boolean {
  const findRank = (text: string, { author, first, at }: Stretch) => {
    const isOwn = previous !== undefined && writerOf(previous.author) === writerOf(author);
    if (isOwn && (previous.author !== author || previous.first < first)) return 0;
    return isGlued(text, at) ? 1 : 2;
  };
  const byRank = findRank(texts.incoming, theirs) - findRank(texts.current, ours);
  if (byRank !== 0) return byRank < 0;
  return theirs.author === ours.author ? theirs.first < ours.first : theirs.author < ours.author;
}

/** The texts in stretches that each of them has as a whole or not at all. */
function splitTexts(current: Letters, incoming: Letters, base?: Letters): [Stretch[], Stretch[], Stretch[]] {
  const toIncoming = (base ?? current).runs.findShared(incoming.runs);
  const toCurrent = base?.runs.findShared(current.runs) ?? keepAll(current.runs);
  const shared = composeRuns(invertRuns(toCurrent), toIncoming);
  const ours = mergeShared(current.runs, shared);
  const theirs = mergeShared(incoming.runs, composeRuns(invertRuns(shared), shared));
  const before = base ? mergeShared(base.runs, composeRuns(toCurrent, shared)) : [];
  const cuts = findCuts([...ours, ...theirs, ...before], [current, incoming]);
  return [splitRuns(ours, cuts), splitRuns(theirs, cuts), splitRuns(before, cuts)];
}

const invertRuns = (runs: readonly TextRun[]): TextRun[] =>
  runs.map(({ from, to, length }) => ({ from: to, to: from, length }));

/** What all texts have as the very same objects is one run, by its place in the incoming one: so nobody looks into it. */
function mergeShared(runs: Runs, shared: readonly TextRun[]): LetterRun[] {
  let reached = 0;
  const merged = shared.flatMap(({ from, to, length }) => {
    const between = runs.cut(reached, from);
    reached = from + length;
    return [...between, { author: SHARED, first: to, length }];
  });
  return [...merged, ...runs.cut(reached)];
}

const SHARED = "=";

/** Of each author, the letters at which a stretch of one of the texts begins or has ended. */
function findCuts(runs: readonly LetterRun[], texts: readonly Letters[]): Map<string, number[]> {
  const cuts = new Map<string, Set<number>>();
  const add = (author: string, number: number) =>
    cuts.set(author, (cuts.get(author) ?? new Set()).add(number));
  for (const { author, first, length } of runs) {
    add(author, first);
    add(author, first + length);
  }
  for (const { seen } of texts) for (const [author, last] of seen) add(author, last + 1);
  return new Map([...cuts].map(([author, numbers]) => [author, [...numbers].sort((a, b) => a - b)]));
}

function splitRuns(runs: readonly LetterRun[], cuts: ReadonlyMap<string, readonly number[]>): Stretch[] {
  const stretches: Stretch[] = [];
  const keys = new Set<string>();
  let at = 0;
  for (const { author, first, length } of runs) {
    const numbers = cuts.get(author)!;
    for (let index = findNumber(numbers, first), start = first; start < first + length; ) {
      const end = numbers[++index]!;
      let key = `${start} ${author}`;
      // The blank between two words may be there twice, when others have had them in another order.
      while (keys.has(key)) key += " again";
      keys.add(key);
      stretches.push({ author, first: start, length: end - start, key, at });
      at += end - start;
      start = end;
    }
  }
  return stretches;
}

/** The place of a number in a sorted list that has it. */
function findNumber(numbers: readonly number[], wanted: number): number {
  let [low, high] = [0, numbers.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (numbers[middle]! < wanted) low = middle + 1;
    else high = middle;
  }
  return low;
}
