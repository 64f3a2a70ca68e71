import { findTextChanges } from "../../../editing/threeWayNote/findTextChanges.js";
import { findRunsBetween, type TextChange } from "../../../editing/threeWayNote/textRuns.js";
import type { NuvrelNote } from "../../../note/types.js";
import { firstNameOf } from "../../document/identities.js";
import { actorOf, addRuns, cutRuns, type LetterRun, type Letters, type TextVersion } from "./letters.js";

interface Text {
  readonly text: string;
  readonly letters: Letters;
}

interface Letter {
  readonly author: string;
  readonly number: number;
  /** Offset in its text. */
  readonly at: number;
}

type Names = (author: string) => boolean;

const RECALLED = "recalled:";

/** Whether letters of that name were there before a power cut, whoever typed them. */
export const isRecalled: Names = (name) => name.startsWith(RECALLED);

/** The letters of an edit; those that it only brings back get a name that tells it. */
export function markRecalled(
  letters: Letters,
  changes: readonly TextChange[],
  { actor, counter, value }: TextVersion,
  recalled: NuvrelNote,
): Letters {
  const author = `${RECALLED}${counter} ${actor}`;
  const runs: LetterRun[] = [];
  let [reached, next] = [0, 0];
  const known = findRunsBetween(findTextChanges(recalled, value), recalled.text.length);
  for (const { nextStart, nextEnd } of changes)
    for (const { to, length } of known) {
      const [start, end] = [Math.max(nextStart, to), Math.min(nextEnd, to + length)];
      if (start >= end) continue;
      addRuns(runs, cutRuns(letters.runs, reached, start));
      addRuns(runs, [{ author, first: next, length: end - start }]);
      next += end - start;
      reached = end;
    }
  if (next === 0) return letters;
  addRuns(runs, cutRuns(letters.runs, reached, Number.POSITIVE_INFINITY));
  return { ...letters, runs, seen: new Map(letters.seen).set(author, next - 1) };
}

/**
 * A power cut may take from a computer what others have heard of it, or it of them. Where a phone or a window still has those
 * letters, the computer writes them once more. Here they get their first names back, so that both texts have them in common:
 * letters that are equal and in the same place, that the other text hasn't seen, and that one computer has under two names or
 * that were brought back.
 */
export function nameRewrittenLetters(current: Text, incoming: Text): [current: Letters, incoming: Letters] {
  const [brought, othersBrought] = [findBrought(current, incoming), findBrought(incoming, current)];
  // Everybody has to find the same names, whichever text is the own one.
  if (othersBrought < brought) {
    const [theirs, ours] = nameRewrittenLetters(incoming, current);
    return [ours, theirs];
  }
  // What was brought back may be several people's words, in which those of one computer alone could be anywhere.
  const ours = brought ? nameRecalled(current, incoming) : current;
  let texts: [Text, Text] = [ours, othersBrought ? nameRecalled(incoming, ours) : incoming];
  const computers = findRestarted(current.letters, incoming.letters);
  if (computers.size > 0)
    texts = nameAlike(...texts, (author) => computers.has(firstNameOf(actorOf(author))), pairBeginnings);
  // The power has failed for two computers, and one of them has brought back less.
  if (brought && othersBrought) texts = nameAlike(...texts, isRecalled, pairEqual);
  return [texts[0].letters, texts[1].letters];
}

/** Both texts with one name for each letter that either has from these authors. */
function nameAlike(current: Text, incoming: Text, isWanted: Names, pair: typeof pairEqual): [Text, Text] {
  const theirs = findUnseen(incoming, current, isWanted);
  const [ourNames, theirNames] = [new Map<number, Letter>(), new Map<number, Letter>()];
  for (const [place, letters] of findUnseen(current, incoming, isWanted))
    for (const [our, their] of pair(current, letters, incoming, theirs.get(place) ?? [])) {
      if (isFirstName(our, their)) theirNames.set(their.at, our);
      else if (isFirstName(their, our)) ourNames.set(our.at, their);
    }
  return [rename(current, ourNames), rename(incoming, theirNames)];
}

/** Everybody has to choose the same name, and the first one is the shortest. */
function isFirstName(letter: Letter, other: Letter): boolean {
  const [actor, otherActor] = [actorOf(letter.author), actorOf(other.author)];
  return actor.length === otherActor.length ? actor < otherActor : actor.length < otherActor.length;
}

/** The names of letters that were brought back into the text and that the other one doesn't know, as one text. */
const findBrought = ({ letters }: Text, { letters: other }: Text): string =>
  [...letters.seen]
    .flatMap(([name, last]) => (isRecalled(name) && last > (other.seen.get(name) ?? -1) ? name : []))
    .sort()
    .join();

/** The text; its letters that were brought back have the names by which the other one knows them. */
function nameRecalled(text: Text, other: Text): Text {
  const names = new Map<number, Letter>();
  const unseen = findUnseen(other, text, () => true);
  for (const [place, recalled] of findUnseen(text, other, isRecalled)) {
    const known = unseen.get(place) ?? [];
    const pairs = recalled.length <= known.length ? pairEqual(text, recalled, other, known) : [];
    const seen = new Set(pairs.map(([, letter]) => letter));
    const typed = known.filter(({ author }) => !isRecalled(author));
    if (!isSeenInOrder(typed, seen)) continue;
    for (const [letter, same] of pairs)
      if (!isRecalled(same.author) || isFirstName(same, letter)) names.set(letter.at, same);
  }
  return rename(text, names);
}

/** Who has seen a letter has seen all that its author typed before. Else they are the same ones by chance. */
function isSeenInOrder(letters: readonly Letter[], seen: ReadonlySet<Letter>): boolean {
  const last = new Map<string, number>();
  for (const { author, number } of seen) last.set(author, Math.max(last.get(author) ?? -1, number));
  return letters.every((letter) => seen.has(letter) || letter.number > (last.get(letter.author) ?? -1));
}

/** The computers of which each text has letters that the other one hasn't seen, under different names. */
function findRestarted(ours: Letters, theirs: Letters): ReadonlySet<string> {
  const findActors = ({ seen }: Letters, other: Letters) =>
    Array.from(seen).flatMap(([name, last]) => (last > (other.seen.get(name) ?? -1) ? actorOf(name) : []));
  const ourActors = findActors(ours, theirs);
  if (ourActors.length === 0) return new Set();
  const theirActors = findActors(theirs, ours);
  return new Set(
    ourActors
      .filter((our) => theirActors.some((their) => their !== our && firstNameOf(their) === firstNameOf(our)))
      .map(firstNameOf),
  );
}

/** The letters of these authors that the other text hasn't seen, by the letter before them that both texts have. */
function findUnseen({ letters }: Text, { letters: other }: Text, isWanted: Names): Map<string, Letter[]> {
  const known = new Set(listLetters(other).map(nameOf));
  let here: Letter[] = [];
  const found = new Map([["", here]]);
  for (const letter of listLetters(letters)) {
    const { author, number } = letter;
    if (known.has(nameOf(letter))) {
      here = [];
      found.set(nameOf(letter), here);
    } else if ((other.seen.get(author) ?? -1) < number && isWanted(author)) here.push(letter);
  }
  return found;
}

const nameOf = ({ author, number }: Letter): string => `${number} ${author}`;

function listLetters({ runs }: Letters): Letter[] {
  let at = 0;
  return runs.flatMap(({ author, first, length }) =>
    Array.from({ length }, (_, index) => ({ author, number: first + index, at: at++ })),
  );
}

/**
 * All letters of the shorter side, where the other one begins with them. Some may have been typed since the power cut, and
 * a short new word has its letters somewhere in most sentences.
 */
function pairBeginnings(
  current: Text,
  ours: readonly Letter[],
  incoming: Text,
  theirs: readonly Letter[],
): [Letter, Letter][] {
  const length = Math.min(ours.length, theirs.length);
  const [beginning, theirBeginning] = [ours.slice(0, length), theirs.slice(0, length)];
  return readLetters(current, beginning) === readLetters(incoming, theirBeginning)
    ? beginning.map((our, index) => [our, theirBeginning[index]!])
    : [];
}

/** All letters of the shorter side, where the other one has them in that order, if possible in a row. */
function pairEqual(
  current: Text,
  ours: readonly Letter[],
  incoming: Text,
  theirs: readonly Letter[],
): [Letter, Letter][] {
  if (ours.length > theirs.length)
    return pairEqual(incoming, theirs, current, ours).map(([their, our]) => [our, their]);
  const [text, other] = [readLetters(current, ours), readLetters(incoming, theirs)];
  const start = other.indexOf(text);
  if (start >= 0) return ours.map((our, index) => [our, theirs[start + index]!]);
  const pairs: [Letter, Letter][] = [];
  for (const their of theirs) {
    const our = ours[pairs.length];
    if (our && current.text[our.at] === incoming.text[their.at]) pairs.push([our, their]);
  }
  return pairs.length === ours.length ? pairs : [];
}

const readLetters = ({ text }: Text, letters: readonly Letter[]): string =>
  letters.map(({ at }) => text[at]).join("");

function rename(text: Text, names: ReadonlyMap<number, Letter>): Text {
  if (names.size === 0) return text;
  const runs: LetterRun[] = [];
  for (const letter of listLetters(text.letters)) {
    const { author, number } = names.get(letter.at) ?? letter;
    addRuns(runs, [{ author, first: number, length: 1 }]);
  }
  return { ...text, letters: { ...text.letters, runs } };
}
