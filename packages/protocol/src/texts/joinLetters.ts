import type { TextPiece } from "../editing/threeWayNote/joinTextChanges.js";
import { composeRuns, keepAll, type TextRun } from "../editing/threeWayNote/textRuns.js";
import type { Letters } from "./letters.js";
import type { LetterRun, Runs } from "./runs.js";

/** A stretch that a text has as a whole or not at all. */
interface Stretch extends LetterRun {
  readonly key: string;
  /** Offset in its own text. */
  readonly at: number;
}

/** What only one text has between two stretches of both. */
interface Gap {
  /** The text still has letters here that the other one has lost. */
  hasLost: boolean;
  readonly first: Stretch[];
  /** What stands behind those letters. */
  readonly behind: Stretch[];
}

/**
 * Two texts as one: every letter that either has and the other one hasn't given up, each once. The first one's order
 * holds. What both typed at one place stands there author by author, and whoever goes on with a word stays with it.
 * `base` is the text that the second one went on from, where that is known.
 */
export function joinLetters(current: Letters, incoming: Letters, base?: Letters): TextPiece[] {
  const [ours, theirs, before] = splitTexts(current, incoming, base);
  const [ourPlaces, theirPlaces, basePlaces] = [findPlaces(ours), findPlaces(theirs), findPlaces(before)];
  /** What a text lacks of the one that it began as was deleted there. Of any other one, it tells itself what it has had. */
  const hasHad = ({ ground, seen }: Letters, { author, first, key }: Stretch) =>
    base && ground === base.ground ? basePlaces.has(key) : (seen.get(author) ?? -1) >= first;
  const ourGaps = findGaps(ours, theirPlaces, (stretch) => hasHad(incoming, stretch));
  const theirGaps = findGaps(theirs, ourPlaces, (stretch) => hasHad(current, stretch));

  const pieces = new PieceList();
  /** Where the last letter that stays of the first text ends in it. */
  let end = 0;
  const fillGap = (key: string) => {
    const [own, others] = [ourGaps.get(key), theirGaps.get(key)];
    // The blank between two words may be there twice, when others have had them in another order.
    if (!own || !others || !ourGaps.delete(key)) return;
    const addOurs = (place: "first" | "behind") => {
      for (const { at, length } of own[place]) {
        pieces.add("current", length, { current: at, place });
        end = at + length;
      }
    };
    const addTheirs = (place: "first" | "behind") => {
      for (const { at, length } of others[place]) pieces.add("incoming", length, { incoming: at, place });
    };
    for (const place of ["first", "behind"] as const) {
      const [[mine], [other]] = [own[place], others[place]];
      const [previous] = mine && other ? current.runs.cut(end - 1, end) : [];
      // What stands in front of a word stays in front of what somebody else has written instead of that.
      const isInFront = place === "first" && own.hasLost !== others.hasLost;
      const isTheirsFirst = isInFront ? others.hasLost : mine && other && goesFirst(other, mine, previous);
      if (isTheirsFirst) addTheirs(place);
      addOurs(place);
      if (!isTheirsFirst) addTheirs(place);
    }
  };
  fillGap("");
  for (const { key, at, length } of ours) {
    const place = theirPlaces.get(key);
    if (place === undefined) continue;
    const known = basePlaces.get(key);
    pieces.add("base", length, { current: at, incoming: place, ...(known !== undefined && { base: known }) });
    end = at + length;
    fillGap(key);
  }
  return pieces.all;
}

type Places = ReadonlyMap<string, number>;

const findPlaces = (stretches: readonly Stretch[]): Places =>
  new Map(stretches.map(({ key, at }) => [key, at]));

/** By the stretch of both texts in front of them. */
function findGaps(
  stretches: readonly Stretch[],
  others: Places,
  isLost: (stretch: Stretch) => boolean,
): Map<string, Gap> {
  let gap: Gap = { hasLost: false, first: [], behind: [] };
  const gaps = new Map([["", gap]]);
  for (const stretch of stretches) {
    if (others.has(stretch.key)) {
      gap = gaps.get(stretch.key) ?? { hasLost: false, first: [], behind: [] };
      gaps.set(stretch.key, gap);
    } else if (isLost(stretch)) gap.hasLost = true;
    else gap[gap.hasLost ? "behind" : "first"].push(stretch);
  }
  return gaps;
}

/** Whose letters they are. Before that stands since when he has had the name, or in which note. */
const writerOf = (author: string): string => author.replace(/^(\d{1,15}(_\w{8})?|\w{16}(:\d+)?)[: ]/, "");

/** Who has corrected a typing error goes on in his word too, with a later number than the very next. */
function goesFirst(theirs: Stretch, ours: Stretch, previous: LetterRun | undefined): boolean {
  const goesOn = ({ author, first }: Stretch) =>
    previous !== undefined &&
    writerOf(previous.author) === writerOf(author) &&
    (previous.author !== author || previous.first < first);
  if (goesOn(theirs) !== goesOn(ours)) return goesOn(theirs);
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
  let at = 0;
  for (const { author, first, length } of runs) {
    const numbers = cuts.get(author)!;
    for (let index = findNumber(numbers, first), start = first; start < first + length; ) {
      const end = numbers[++index]!;
      stretches.push({ author, first: start, length: end - start, key: `${start} ${author}`, at });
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

class PieceList {
  readonly all: TextPiece[] = [];
  readonly #reached = { at: 0, base: 0, current: 0, incoming: 0 };

  /** Where a text lacks the piece, it would stand behind what was there last. */
  add(from: TextPiece["from"], length: number, known: Partial<TextPiece>): void {
    const reached = this.#reached;
    const piece = { from, length, ...reached, ...known };
    this.all.push(piece);
    reached.at += length;
    if (from === "base") reached.base = piece.base + length;
    if (from !== "incoming") reached.current = piece.current + length;
    if (from !== "current") reached.incoming = piece.incoming + length;
  }
}
