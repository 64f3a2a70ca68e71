import type { TextChange } from "../../../editing/threeWayNote/textRuns.js";
import { isWholeNumber } from "../../../values/primitives.js";
import { rememberEach } from "../../../values/rememberEach.js";
import type { ReplicatedNote, TextLetters } from "../../records.js";

export type TextVersion = ReplicatedNote["content"][number];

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
export function readLetters(version: TextVersion): Letters {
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
export const readSeen = rememberEach((version: TextVersion) => readLetters(version).seen);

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

/** The letters after somebody's changes of the text. Without a name, nothing was typed. */
export function writeLetters(
  { ground, runs, seen }: Letters,
  changes: readonly TextChange[],
  name = ground,
): Letters {
  const written: LetterRun[] = [];
  let [reached, next] = [0, (seen.get(name) ?? -1) + 1];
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
