import { isWholeNumber } from "../values/primitives.js";
import { type LetterRun, type RunChange, Runs } from "./runs.js";
import { addRun, findChangesBetween, type TextChange, type TextRun, type WrittenText } from "./textRuns.js";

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
  /** Of each computer, the last version in here that has formatted letters anew. Missing where a writer doesn't tell. */
  readonly formatted?: Readonly<Record<string, number>>;
}

interface StoredText {
  readonly actor: string;
  readonly counter: number;
  readonly value: { readonly text: string };
  readonly letters?: TextLetters;
}

/** A text's letters. Each has an author and a number of its own, whatever becomes of the text around it. */
export interface Letters {
  readonly ground: string;
  readonly runs: Runs;
  /** Of each author, the last letter that has been in the text, whether it still is or not. */
  readonly seen: ReadonlyMap<string, number>;
}

/** Who typed the letters of a name. One has several of them, each with something else before its only blank. */
export const actorOf = (name: string): string => name.slice(name.indexOf(" ") + 1);

/** Who that was on his computer. Before that stands since when he has had the name, or in which note. */
export const writerOf = (name: string): string => name.replace(/^(\d{1,15}(_\w{8})?|\w{16}(:\d+)?)[: ]/, "");

/** Nobody types so many under one name. A number beyond was forged, and could be counted on no further. */
export const MAX_LETTERS = 2 ** 52;

/** Beyond them, a text no longer tells its letters. */
const MAX_RUNS = 20_000;

/**
 * The letters of a note's version. One that doesn't tell them is the ground on which others go on. `origin` is what the note is in
 * every group.
 */
export function readLetters(version: StoredText, origin: string): Letters {
  const known = readBefore.get(version) ?? parseVersion(version, origin);
  readBefore.set(version, known);
  return known;
}

/**
 * Some stored names hold within one note only: those of authors who write without a room, and those of texts that were there
 * before anybody told their letters. As a text may go on in another note, everywhere else the note stands before them.
 */
function nameEverywhere(name: string, origin: string): string {
  const tag = origin.slice(0, TAG_LENGTH);
  if (name === "") return name;
  if (!name.includes(" ")) return `${tag} ${name}`;
  // It begins with the number of a write. A tag is longer, and may consist of digits alone.
  return /^\d{1,15} /.test(name) ? `${tag}:${name}` : name;
}

/** Whether both names hold within one note only, and that is the same. */
export const isOfSameNote = (name: string, other: string): boolean =>
  name.slice(0, TAG_LENGTH) === other.slice(0, TAG_LENGTH);

const nameInNote = (name: string, origin: string): string =>
  name.startsWith(origin.slice(0, TAG_LENGTH)) ? name.slice(TAG_LENGTH + 1) : name;

const TAG_LENGTH = 16;

/** Versions are never altered, and to read one takes long. */
const readBefore = new WeakMap<StoredText, Letters>();

function parseVersion(version: StoredText, origin: string): Letters {
  const { actor, counter, value } = version;
  const told = version.letters && parseLetters(version.letters, actor, origin, value.text.length);
  if (told) return told;
  const ground = nameEverywhere(`${counter} ${actor}`, origin);
  return {
    ground,
    runs: Runs.of([{ author: ground, first: 0, length: value.text.length }]),
    seen: new Map([[ground, value.text.length - 1]]),
  };
}

/** Null when a peer's record makes no sense. */
function parseLetters(stored: TextLetters, actor: string, origin: string, length: number): Letters | null {
  try {
    const { authors, seen, runs } = stored;
    const names = [actor, stored.ground, ...authors].map((name) => nameEverywhere(name, origin));
    const isSound =
      names.every((name) => typeof name === "string") &&
      new Set(names).size === names.length &&
      seen.length === names.length &&
      seen.every((last) => last === -1 || isWholeNumber(last)) &&
      runs.length % 3 === 0 &&
      runs.length <= 3 * MAX_RUNS &&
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
    return {
      ground: names[1]!,
      runs: Runs.of(parsed),
      seen: new Map(names.map((name, index) => [name, seen[index]!])),
    };
  } catch {
    return null;
  }
}

/** A version with its letters, as far as they can be stored. */
export function withLetters<Version extends StoredText>(
  version: Version,
  origin: string,
  letters: Letters,
  formatted: NonNullable<TextLetters["formatted"]>,
): Version {
  const stored = storeLetters(letters, version.actor, origin);
  if (!stored) return version;
  const lettered = { ...version, letters: { ...stored, formatted } };
  readBefore.set(lettered, letters);
  return lettered;
}

function storeLetters(
  { ground, runs, seen }: Letters,
  actor: string,
  origin: string,
): TextLetters | undefined {
  const all = [...runs];
  if (all.length > MAX_RUNS) return undefined;
  const own = nameEverywhere(actor, origin);
  const authors = [...seen.keys()].filter((name) => name !== own && name !== ground).sort();
  const names = [own, ground, ...authors];
  const numbers = new Map(names.map((name, index) => [name, index]));
  return {
    ground: nameInNote(ground, origin),
    authors: authors.map((name) => nameInNote(name, origin)),
    seen: names.map((name) => seen.get(name) ?? -1),
    runs: all.flatMap(({ author, first, length }) => [numbers.get(author)!, first, length]),
  };
}

/** The letters after somebody's changes of the text; `name` is that of the new ones. */
export function writeLetters(
  { ground, runs, seen }: Letters,
  changes: readonly TextChange[],
  name: string,
  first = (seen.get(name) ?? -1) + 1,
): Letters {
  let next = first;
  const written = changes.map(({ start, end, nextStart, nextEnd }) => {
    const length = nextEnd - nextStart;
    next += length;
    return { start, end, runs: Runs.of([{ author: name, first: next - length, length }]) };
  });
  return {
    ground,
    runs: runs.change(written),
    seen: next === first ? seen : new Map(seen).set(name, next - 1),
  };
}

/** Whether a text has taken in, or given up, every letter of another one. */
export const hasSeenLetters = ({ seen }: Letters, other: Letters): boolean =>
  [...other.seen].every(([author, last]) => last === -1 || (seen.get(author) ?? -1) >= last);

/** Whether the text had no letters yet when it began. */
export const beganEmpty = ({ ground, seen }: Letters): boolean => (seen.get(ground) ?? -1) === -1;

/** Whether both began as the same text. All that began empty did, whoever began them. */
export const haveSameGround = (left: Letters, right: Letters): boolean =>
  left.ground === right.ground || (beganEmpty(left) && beganEmpty(right));

/** Whether there is a letter that both texts have had. */
export function haveCommonLetters({ seen }: Letters, other: Letters): boolean {
  // Thousands of notes are asked one after another.
  for (const [author, last] of other.seen) if (Math.min(last, seen.get(author) ?? -1) >= 0) return true;
  return false;
}

/** Which letters between two offsets of a text another one has had, whether it still has them or not. */
export function findSeenLetters({ runs }: Letters, { seen }: Letters, start: number, end: number): TextRun[] {
  const had: TextRun[] = [];
  let at = start;
  for (const { author, first, length } of runs.cut(start, end)) {
    const known = Math.min(length, (seen.get(author) ?? -1) + 1 - first);
    addRun(had, { from: at, to: at, length: Math.max(0, known) });
    at += length;
  }
  return had;
}

/** What a text must have had, to have these letters. */
export function findSeen(runs: Runs): Letters["seen"] {
  const seen = new Map<string, number>();
  for (const { author, first, length } of runs)
    seen.set(author, Math.max(seen.get(author) ?? -1, first + length - 1));
  return seen;
}

/** What either text has had. */
export function joinSeen({ seen }: Letters, other: Letters): Map<string, number> {
  const joined = new Map(seen);
  for (const [author, last] of other.seen) joined.set(author, Math.max(joined.get(author) ?? -1, last));
  return joined;
}

/**
 * The letters of a text that was made from two; `kept` tells what it has of either. A blank that neither has is named after
 * the letter behind it, so whoever else joins the two adds the same one.
 */
export function joinLetterRuns(
  kept: Readonly<Record<"current" | "incoming", readonly TextRun[]>>,
  current: Letters,
  incoming: Letters,
): Letters {
  const stretches = [
    ...kept.current.map((run) => ({ ...run, letters: current })),
    ...kept.incoming.map((run) => ({ ...run, letters: incoming })),
  ].sort((left, right) => left.to - right.to);
  const seen = joinSeen(current, incoming);
  const pieces: Runs[] = [];
  let reached = 0;
  for (const { from, to, length, letters } of stretches) {
    // Both texts tell of what they have in common.
    const known = Math.max(0, reached - to);
    if (known >= length) continue;
    const own = letters.runs.cut(from + known, from + length);
    if (reached < to) {
      const { author, first } = [...own][0]!;
      const name = `${author}+`;
      pieces.push(Runs.of([{ author: name, first, length: to - reached }]));
      seen.set(name, Math.max(seen.get(name) ?? -1, first));
    }
    pieces.push(own);
    reached = to + length;
  }
  return { ground: current.ground, runs: Runs.of([]).concat(...pieces), seen };
}

/** Where the letters of an earlier text stand in a later one. Those that have moved are left out. */
export function findCommonLetters({ runs: earlier }: Letters, { runs: later }: Letters): TextRun[] {
  const common = earlier.findShared(later);
  for (const change of findChangesBetween(common, earlier.length, later.length))
    common.push(...matchChanged(earlier, later, [change]));
  const inOrder: TextRun[] = [];
  let reached = 0;
  for (const run of common.sort((left, right) => left.from - right.from)) {
    if (run.to < reached) continue;
    addRun(inOrder, run);
    reached = run.to + run.length;
  }
  return inOrder;
}

/** The same with those that have moved, in the order of the first text. */
export function findAllCommonLetters({ runs: one }: Letters, { runs: other }: Letters): TextRun[] {
  const shared = one.findShared(other);
  const moved = matchChanged(one, other, findChangesBetween(shared, one.length, other.length));
  return [...shared, ...moved].sort((left, right) => left.from - right.from);
}

const matchChanged = (earlier: Runs, later: Runs, changes: readonly TextChange[]): TextRun[] =>
  matchRuns(
    sortRuns(changes.flatMap(({ start, end }) => placeRuns(earlier, start, end))),
    sortRuns(changes.flatMap(({ nextStart, nextEnd }) => placeRuns(later, nextStart, nextEnd))),
  );

/** A run with its place in the text. */
type PlacedRun = LetterRun & { at: number };

function placeRuns(runs: Runs, start: number, end: number): PlacedRun[] {
  let at = start;
  return Array.from(runs.cut(start, end), (run) => {
    at += run.length;
    return { ...run, at: at - run.length };
  });
}

/** By author and number. */
const sortRuns = (runs: PlacedRun[]): PlacedRun[] =>
  runs.sort((left, right) =>
    left.author === right.author ? left.first - right.first : left.author < right.author ? -1 : 1,
  );

function matchRuns(before: readonly PlacedRun[], after: readonly PlacedRun[]): TextRun[] {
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
  return common;
}

/** What makes the later letters of the earlier ones. */
export const findRunChanges = (earlier: Letters, later: Letters): RunChange[] =>
  findChangesBetween(findCommonLetters(earlier, later), earlier.runs.length, later.runs.length).map(
    ({ start, end, nextStart, nextEnd }) => ({ start, end, runs: later.runs.cut(nextStart, nextEnd) }),
  );

/** The stretches by some authors that touch a part of the text, the newest first. */
export function findWritten(
  { runs }: Letters,
  isWanted: (author: string) => boolean,
  start: number,
  end: number,
): WrittenText {
  const stretches: { start: number; end: number; newest: number }[] = [];
  let reached = Math.max(0, start - 1);
  for (const { author, first, length } of runs.cut(reached, end + 1)) {
    const [from, newest] = [reached, first + length];
    reached += length;
    if (!isWanted(author)) continue;
    const last = stretches.at(-1);
    if (last?.end === from) Object.assign(last, { end: reached, newest: Math.max(last.newest, newest) });
    else stretches.push({ start: from, end: reached, newest });
  }
  return stretches.sort((left, right) => right.newest - left.newest);
}
