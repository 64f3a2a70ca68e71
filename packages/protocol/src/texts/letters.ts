import {
  addRun,
  MAX_WRITTEN_STRETCHES,
  type TextChange,
  type TextRun,
  type WrittenText,
} from "../editing/threeWayNote/textRuns.js";
import { isWholeNumber } from "../values/primitives.js";
import { rememberEach } from "../values/rememberEach.js";

/** A text's letters as they are stored. */
export interface TextLetters {
  /** Which text it began as; empty for an empty one. */
  readonly ground: string;
  /** Who has typed in it besides the author of this version. */
  readonly authors: readonly string[];
  /** Of the author, the ground and `authors`, the last letter that has been in the text. */
  readonly seen: readonly number[];
  /** Three numbers for each stretch: whose it is, counted as in `seen`, its first letter, and how many they are. */
  readonly runs: readonly number[];
}

interface StoredText {
  readonly actor: string;
  readonly counter: number;
  readonly value: { readonly text: string };
  readonly letters?: TextLetters;
}

/** A stretch of letters that one author typed in a row. */
export interface LetterRun {
  readonly author: string;
  readonly first: number;
  readonly length: number;
}

/** A text's letters. Each has an author and a number of its own, whatever becomes of the text around it. */
export interface Letters {
  readonly ground: string;
  readonly runs: readonly LetterRun[];
  /** Of each author, the last letter that has been in the text, whether it still is or not. */
  readonly seen: ReadonlyMap<string, number>;
}

/** Who typed the letters of a name. One has several of them, each with something else before its only blank. */
export const actorOf = (name: string): string => name.slice(name.indexOf(" ") + 1);

/** Beyond them, a text no longer tells its letters. */
const MAX_RUNS = 20_000;

/** The letters of a version. One that doesn't tell them is the ground on which others go on. */
export function readLetters(version: StoredText): Letters {
  const { actor, counter, value } = version;
  const told = version.letters && parseLetters(actor, value.text.length, version.letters);
  if (told) return told;
  const ground = `${counter} ${actor}`;
  return {
    ground,
    runs: addRuns([], [{ author: ground, first: 0, length: value.text.length }]),
    seen: new Map([[ground, value.text.length - 1]]),
  };
}

/** What has been in a text. Each key asks it several times, and to read the runs takes long. */
export const readSeen = rememberEach((version: StoredText) => readLetters(version).seen);

/** Null when a peer's record makes no sense. */
function parseLetters(actor: string, length: number, stored: TextLetters): Letters | null {
  try {
    const { ground, authors, seen, runs } = stored;
    const names = [actor, ground, ...authors];
    const isSound =
      names.every((name) => typeof name === "string") &&
      new Set(names).size === names.length &&
      seen.length === names.length &&
      seen.every((last) => last === -1 || isWholeNumber(last)) &&
      runs.length % 3 === 0 &&
      runs.every((number) => isWholeNumber(number));
    if (!isSound) return null;
    const parsed: LetterRun[] = [];
    let sum = 0;
    for (let index = 0; index < runs.length; index += 3) {
      const [name, first, count] = runs.slice(index, index + 3) as [number, number, number];
      if (name >= names.length || count === 0 || first + count - 1 > seen[name]!) return null;
      parsed.push({ author: names[name]!, first, length: count });
      sum += count;
    }
    if (sum !== length) return null;
    return { ground, runs: parsed, seen: new Map(names.map((name, index) => [name, seen[index]!])) };
  } catch {
    return null;
  }
}

export function storeLetters(actor: string, { ground, runs, seen }: Letters): TextLetters | undefined {
  if (runs.length > MAX_RUNS) return undefined;
  const authors = [...seen.keys()].filter((name) => name !== actor && name !== ground).sort();
  const names = [actor, ground, ...authors];
  const numbers = new Map(names.map((name, index) => [name, index]));
  return {
    ground,
    authors,
    seen: names.map((name) => seen.get(name) ?? -1),
    runs: runs.flatMap(({ author, first, length }) => [numbers.get(author)!, first, length]),
  };
}

/** Adds runs behind others, as part of the last one where they go on with it. */
export function addRuns(runs: LetterRun[], added: readonly LetterRun[]): LetterRun[] {
  for (const run of added) {
    const last = runs.at(-1);
    if (run.length === 0) continue;
    if (last?.author === run.author && last.first + last.length === run.first)
      runs[runs.length - 1] = { ...last, length: last.length + run.length };
    else runs.push(run);
  }
  return runs;
}

/** The letters between two offsets of the text. */
export function cutRuns(runs: readonly LetterRun[], start: number, end: number): LetterRun[] {
  const cut: LetterRun[] = [];
  let at = 0;
  for (const { author, first, length } of runs) {
    const [from, to] = [Math.max(start, at), Math.min(end, at + length)];
    if (from < to) cut.push({ author, first: first + from - at, length: to - from });
    at += length;
    if (at >= end) break;
  }
  return cut;
}

/** The letters after somebody's changes of the text. Without a name, they go on with those of the ground. */
export function writeLetters(
  { ground, runs, seen }: Letters,
  changes: readonly TextChange[],
  name = ground,
  first = (seen.get(name) ?? -1) + 1,
): Letters {
  const written: LetterRun[] = [];
  let [reached, next] = [0, first];
  for (const { start, end, nextStart, nextEnd } of changes) {
    addRuns(written, cutRuns(runs, reached, start));
    const length = nextEnd - nextStart;
    addRuns(written, [{ author: name, first: next, length }]);
    next += length;
    reached = end;
  }
  addRuns(written, cutRuns(runs, reached, Number.POSITIVE_INFINITY));
  return { ground, runs: written, seen: new Map(seen).set(name, next - 1) };
}

/** Whether a text has taken in, or given up, every letter of another one. */
export const hasSeenLetters = ({ seen }: Letters, other: Letters): boolean =>
  [...other.seen].every(([author, last]) => last === -1 || (seen.get(author) ?? -1) >= last);

/** What either text has had. */
export function joinSeen({ seen }: Letters, other: Letters): Letters["seen"] {
  const joined = new Map(seen);
  for (const [author, last] of other.seen) joined.set(author, Math.max(joined.get(author) ?? -1, last));
  return joined;
}

/** The letters of a text that was made from two; `kept` tells what it has of either. */
export function joinRuns(
  kept: Readonly<Record<"current" | "incoming", readonly TextRun[]>>,
  current: Letters,
  incoming: Letters,
): LetterRun[] {
  const runs: LetterRun[] = [];
  const stretches = [
    ...kept.current.map((run) => ({ ...run, letters: current })),
    ...kept.incoming.map((run) => ({ ...run, letters: incoming })),
  ].sort((left, right) => left.to - right.to);
  let reached = 0;
  for (const { from, to, length, letters } of stretches) {
    // Both texts tell of what they have in common.
    const known = Math.max(0, reached - to);
    if (known >= length) continue;
    addRuns(runs, cutRuns(letters.runs, from + known, from + length));
    reached = to + length;
  }
  return runs;
}

/** Where the letters of an earlier text stand in a later one. */
export function findCommonLetters(earlier: Letters, later: Letters): TextRun[] {
  const [before, after] = [sortRuns(earlier), sortRuns(later)];
  const common: TextRun[] = [];
  for (let [i, j] = [0, 0]; i < before.length && j < after.length; ) {
    const [one, other] = [before[i]!, after[j]!];
    if (one.author === other.author) {
      const first = Math.max(one.first, other.first);
      const [end, otherEnd] = [one.first + one.length, other.first + other.length];
      const length = Math.min(end, otherEnd) - first;
      if (length > 0)
        common.push({ from: one.at + first - one.first, to: other.at + first - other.first, length });
      if (end <= otherEnd) i++;
      if (otherEnd <= end) j++;
    } else if (one.author < other.author) i++;
    else j++;
  }
  const inOrder: TextRun[] = [];
  let reached = 0;
  for (const run of common.sort((left, right) => left.from - right.from)) {
    if (run.to < reached) continue;
    addRun(inOrder, run);
    reached = run.to + run.length;
  }
  return inOrder;
}

/** By author and number, each with its place in the text. */
function sortRuns({ runs }: Letters): (LetterRun & { at: number })[] {
  let end = 0;
  const placed = runs.map((run) => {
    end += run.length;
    return { ...run, at: end - run.length };
  });
  return placed.sort((left, right) =>
    left.author === right.author ? left.first - right.first : left.author < right.author ? -1 : 1,
  );
}

/** The stretches of a text by some authors, the newest first. */
export function findWritten({ runs }: Letters, isWanted: (author: string) => boolean): WrittenText {
  const stretches: { start: number; end: number; newest: number }[] = [];
  let end = 0;
  for (const { author, first, length } of runs) {
    const start = end;
    end += length;
    if (!isWanted(author)) continue;
    const last = stretches.at(-1);
    const newest = first + length;
    if (last?.end === start) Object.assign(last, { end, newest: Math.max(last.newest, newest) });
    else stretches.push({ start, end, newest });
  }
  return stretches.sort((left, right) => right.newest - left.newest).slice(0, MAX_WRITTEN_STRETCHES);
}
