import { findAllCommonLetters, findSeenLetters, type Letters, writerOf } from "./letters.js";
import type { LetterRun } from "./runs.js";
import type { Side, TextPiece } from "./textPieces.js";
import { composeRuns, findRunsIn, type TextRun } from "./textRuns.js";
import { isGlued } from "./words.js";

type SideTexts = Readonly<Record<Side, string>>;

/** Letters that only one text has, by the name of the first. */
interface Stretch extends LetterRun {
  /** Offset in that text. */
  readonly at: number;
}

/** What a text has between two stretches of both. */
interface Gap {
  /** Letters that the other text has lost. */
  readonly hasLost: boolean;
  /** What only this text has, in front of those letters and behind them. */
  readonly first: Stretch[];
  readonly behind: Stretch[];
}

/**
 * Two texts as one: every letter that either has and the other one hasn't given up, each once. The first one's order
 * holds. What both typed at one place stands there author by author, and whoever goes on with a word stays with it.
 * `base` is the text that the second one went on from, where that is known: it has had all that both have.
 */
export function joinLetters(
  texts: SideTexts,
  current: Letters,
  incoming: Letters,
  base?: Letters,
): TextPiece[] {
  // Behind the first, which is empty, stands what a text begins with.
  const common = [{ from: 0, to: 0, length: 0 }, ...findAllCommonLetters(current, incoming)];
  const [ours, theirs] = [current, incoming].map((letters) => base && findAllCommonLetters(letters, base));
  const ourGaps = findGaps(common, "from", current, incoming, ours);
  // Another text may have taken the place of the one that the second one went on from.
  const isSame = current.ground === base?.ground;
  const theirGaps = findGaps(common, "to", incoming, current, isSame ? theirs : undefined);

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
  for (const [run, own] of ourGaps) {
    const inBase = theirs
      ? findRunsIn(theirs, run.to, run.to + run.length)
      : [{ ...run, from: run.to, to: reached.base }];
    for (const { from, to, length } of composeRuns([run], inBase))
      add("base", length, { base: to, current: from, incoming: run.to + from - run.from });
    const others = theirGaps.get(run)!;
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

/**
 * What a text has behind each common stretch. `known` is what it has of the text that the other one began with: what that lacks of
 * it was deleted there. Without it, the other one tells itself what it has had.
 */
function findGaps(
  common: readonly TextRun[],
  side: "from" | "to",
  letters: Letters,
  other: Letters,
  known: readonly TextRun[] | undefined,
): ReadonlyMap<TextRun, Gap> {
  const inOrder = common.toSorted((left, right) => left[side] - right[side]);
  return new Map(
    inOrder.map((run, index) => {
      const start = run[side] + run.length;
      const end = inOrder[index + 1]?.[side] ?? letters.runs.length;
      const lost = known ? findRunsIn(known, start, end) : findSeenLetters(letters, other, start, end);
      const gap: Gap = { hasLost: lost.length > 0, first: [], behind: [] };
      let at = start;
      for (const { from, length } of [...lost, { from: end, length: 0 }]) {
        const [first] = at < from ? letters.runs.cut(at, from) : [];
        if (first) gap[at === start ? "first" : "behind"].push({ ...first, at, length: from - at });
        at = from + length;
      }
      return [run, gap];
    }),
  );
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
