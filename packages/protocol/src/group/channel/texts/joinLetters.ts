import type { TextPiece } from "../../../editing/threeWayNote/joinTextChanges.js";
import type { Letters } from "../../../texts/letters.js";
import type { LetterRun } from "../../../texts/runs.js";

/** A stretch that a text has as a whole or not at all. */
interface Stretch extends LetterRun {
  readonly key: string;
  /** Offset in its own text. */
  readonly at: number;
}

type Additions = Readonly<Record<"first" | "behind", Stretch[]>>;

/**
 * Two texts as one: every letter that either has and the other one hasn't given up, each once. The first one's order
 * holds. What both typed at one place stands there author by author, and whoever goes on with a word stays with it.
 */
export function joinLetters(current: Letters, incoming: Letters): TextPiece[] {
  const cuts = findCuts([current, incoming]);
  const [ours, theirs] = [splitRuns(current, cuts), splitRuns(incoming, cuts)];
  const ourPlaces = new Map(ours.map((stretch) => [stretch.key, stretch]));
  const theirPlaces = new Map(theirs.map((stretch) => [stretch.key, stretch]));
  const hasSeen = ({ seen }: Letters, { author, first }: Stretch) => (seen.get(author) ?? -1) >= first;

  // What only the second text has, by the stretch of both in front of it. Some stands behind letters that the first one has lost.
  const additions = new Map<string, Additions>();
  let [anchor, isBehind] = ["", false];
  for (const stretch of theirs) {
    if (ourPlaces.has(stretch.key)) [anchor, isBehind] = [stretch.key, false];
    else if (hasSeen(current, stretch)) isBehind = true;
    else {
      const added = additions.get(anchor) ?? { first: [], behind: [] };
      added[isBehind ? "behind" : "first"].push(stretch);
      additions.set(anchor, added);
    }
  }

  const pieces = new PieceList();
  let waiting = additions.get("");
  const addTheirs = (place: keyof Additions) => {
    for (const { at, length } of waiting?.[place].splice(0) ?? [])
      pieces.add("incoming", length, { incoming: at, place });
  };
  let previous: Stretch | undefined;
  /** Where the first text has something of its own already. It stays together, whoever wrote it. */
  let begun: keyof Additions | undefined;
  isBehind = false;
  for (const stretch of ours) {
    const place = theirPlaces.get(stretch.key);
    if (place) {
      addTheirs("first");
      addTheirs("behind");
      [waiting, begun, isBehind] = [additions.get(stretch.key), undefined, false];
      pieces.add("base", stretch.length, { current: stretch.at, incoming: place.at });
    } else if (hasSeen(incoming, stretch)) {
      addTheirs("first");
      isBehind = true;
      continue;
    } else {
      const own = isBehind ? "behind" : "first";
      const [first] = waiting?.[own] ?? [];
      if (first && begun !== own && goesFirst(first, stretch, previous)) addTheirs(own);
      begun = own;
      pieces.add("current", stretch.length, { current: stretch.at, place: own });
    }
    previous = stretch;
  }
  addTheirs("first");
  addTheirs("behind");
  return pieces.all;
}

/** Whose letters they are. Before that stands since when he has had the name, or in which note. */
const writerOf = (author: string): string => author.replace(/^(\w{16}(:\d+)?|\d+)[: ]/, "");

/** Who has corrected a typing error goes on in his word too, with a later number than the very next. */
function goesFirst(theirs: Stretch, ours: Stretch, previous: Stretch | undefined): boolean {
  const goesOn = ({ author, first }: Stretch) =>
    previous !== undefined &&
    writerOf(previous.author) === writerOf(author) &&
    (previous.author !== author || previous.first < first);
  if (goesOn(theirs) !== goesOn(ours)) return goesOn(theirs);
  return theirs.author === ours.author ? theirs.first < ours.first : theirs.author < ours.author;
}

/** Of each author, the letters at which a stretch of one of the texts begins or has ended. */
function findCuts(texts: readonly Letters[]): Map<string, number[]> {
  const cuts = new Map<string, Set<number>>();
  const add = (author: string, number: number) =>
    cuts.set(author, (cuts.get(author) ?? new Set()).add(number));
  for (const { runs, seen } of texts) {
    for (const { author, first, length } of runs) {
      add(author, first);
      add(author, first + length);
    }
    for (const [author, last] of seen) add(author, last + 1);
  }
  return new Map([...cuts].map(([author, numbers]) => [author, [...numbers].sort((a, b) => a - b)]));
}

function splitRuns({ runs }: Letters, cuts: ReadonlyMap<string, readonly number[]>): Stretch[] {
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
    if (from === "base") reached.base += length;
    if (from !== "incoming") reached.current = piece.current + length;
    if (from !== "current") reached.incoming = piece.incoming + length;
  }
}
