import { rememberEach } from "../values/rememberEach.js";
import { addRun, findChangesBetween, type TextRun } from "./textRuns.js";

/** A stretch of letters that one author typed in a row. */
export interface LetterRun {
  readonly author: string;
  readonly first: number;
  readonly length: number;
}

/** Some runs in a row, and how many letters they are. */
interface Part {
  readonly runs: readonly LetterRun[];
  readonly length: number;
}

/** The letters between two offsets of a text give way to others. */
export interface RunChange {
  readonly start: number;
  readonly end: number;
  readonly runs: Runs;
}

/**
 * The runs of a text, in order. They lie in parts, and where one ends is up to its last run alone. So a change makes only the
 * part anew in which it is, and two versions of a text have the very same objects for all that they have in common: nobody
 * looks into those, in however many places the text was typed.
 */
export class Runs implements Iterable<LetterRun> {
  /** How many letters they are. */
  readonly length: number;

  private constructor(private readonly parts: readonly Part[]) {
    this.length = measure(parts);
  }

  static of(runs: readonly LetterRun[]): Runs {
    return new Runs(divide(runs));
  }

  [Symbol.iterator](): Iterator<LetterRun> {
    // A third of the time that flatMap takes.
    return ([] as LetterRun[]).concat(...this.parts.map(({ runs }) => runs)).values();
  }

  /** The letters between two offsets. */
  cut(start: number, end = this.length): Runs {
    return new Runs(cutStretches(this.parts, start, end, cutPart));
  }

  /** These letters with others behind them. */
  concat(...others: readonly Runs[]): Runs {
    const parts = [...this.parts];
    /** What the last part goes on with. They become one at once: there may be thousands. */
    let continued: Part[] = [];
    const joinContinued = () => {
      if (continued.length === 0) return;
      parts.push(...divide([parts.pop()!, ...continued].flatMap(({ runs }) => runs)));
      continued = [];
    };
    for (const { parts: added } of others) {
      const [first, last] = [added[0], continued.at(-1) ?? parts.at(-1)];
      if (!first) continue;
      const isPart = !last || isApart(last.runs.at(-1)!, first.runs[0]!);
      if (!isPart) continued.push(first);
      if (isPart || added.length > 1) joinContinued();
      parts.push(...(isPart ? added : added.slice(1)));
    }
    joinContinued();
    return new Runs(parts);
  }

  /** The changes are in order. */
  change(changes: readonly RunChange[]): Runs {
    let reached = 0;
    const pieces = changes.flatMap(({ start, end, runs }) => {
      const kept = this.cut(reached, start);
      reached = end;
      return [kept, runs];
    });
    return Runs.of([]).concat(...pieces, this.cut(reached));
  }

  /** Where the runs that are the same objects stand in these letters and in the later ones. */
  findShared(later: Runs): TextRun[] {
    const shared = findSame(this.parts, later.parts);
    const between = findChangesBetween(shared, this.length, later.length);
    for (const { start, end, nextStart, nextEnd } of between)
      shared.push(
        ...findSame([...this.cut(start, end)], [...later.cut(nextStart, nextEnd)], start, nextStart),
      );
    return shared.sort((left, right) => left.from - right.from);
  }
}

interface Measured {
  readonly length: number;
}

const measure = (stretches: readonly Measured[]): number =>
  stretches.reduce((sum, { length }) => sum + length, 0);

const isContinued = (run: LetterRun, next: LetterRun): boolean =>
  run.author === next.author && run.first + run.length === next.first;

/** One in 32, by its last letter: what is cut off in front of it changes nothing. */
const endsPart = ({ first, length }: LetterRun): boolean =>
  Math.imul(first + length, 0x9e3779b1) >>> 27 === 0;

/** Whether a part ends between the two. */
const isApart = (run: LetterRun, next: LetterRun): boolean => endsPart(run) && !isContinued(run, next);

function divide(runs: readonly LetterRun[]): Part[] {
  const parts: LetterRun[][] = [];
  for (const run of runs) {
    if (run.length === 0) continue;
    const part = parts.at(-1);
    const last = part?.at(-1);
    if (!part || !last || isApart(last, run)) parts.push([run]);
    else if (isContinued(last, run)) part[part.length - 1] = { ...last, length: last.length + run.length };
    else part.push(run);
  }
  return parts.map((part) => ({ runs: part, length: measure(part) }));
}

/** Where each stretch ends. Of a text, thousands are cut out one after another. */
const findEnds = rememberEach((stretches: readonly Measured[]): readonly number[] => {
  let at = 0;
  return stretches.map(({ length }) => (at += length));
});

function cutStretches<Stretch extends Measured>(
  stretches: readonly Stretch[],
  start: number,
  end: number,
  cutOne: (stretch: Stretch, from: number, to: number) => Stretch,
): Stretch[] {
  const ends = findEnds(stretches);
  let [first, last] = [0, ends.length];
  while (first < last) {
    const middle = (first + last) >> 1;
    if (ends[middle]! <= start) first = middle + 1;
    else last = middle;
  }
  const cut: Stretch[] = [];
  for (let at = ends[first - 1] ?? 0; first < ends.length && at < end; at = ends[first++]!) {
    const stretch = stretches[first]!;
    const [from, to] = [Math.max(0, start - at), Math.min(stretch.length, end - at)];
    if (from < to) cut.push(to - from === stretch.length ? stretch : cutOne(stretch, from, to));
  }
  return cut;
}

const cutRun = ({ author, first }: LetterRun, from: number, to: number): LetterRun => ({
  author,
  first: first + from,
  length: to - from,
});

const cutPart = ({ runs }: Part, from: number, to: number): Part => ({
  runs: cutStretches(runs, from, to, cutRun),
  length: to - from,
});

/** More than come or go at once between two that stay. What is missed takes longer, as its names are compared. */
const MAX_SKIPPED = 32;

/** Where the stretches that both lists have stand in either text; the lists begin at `from` and `to`. */
function findSame(before: readonly Measured[], after: readonly Measured[], from = 0, to = 0): TextRun[] {
  const same: TextRun[] = [];
  let next = 0;
  for (const stretch of before) {
    const { length } = stretch;
    let place = next;
    while (after[place] !== stretch && place < next + MAX_SKIPPED) place++;
    if (after[place] === stretch) {
      for (; next < place; next++) to += after[next]!.length;
      addRun(same, { from, to, length });
      to += length;
      next++;
    }
    from += length;
  }
  return same;
}
