import { firstNameOf } from "../../document/identities.js";
import { actorOf, addRuns, type LetterRun, type Letters } from "./letters.js";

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

/**
 * A power cut may take from a computer what others have heard of it. Where a phone still has those letters, the computer
 * writes them once more, under its next name. Here they get their first names back, so that both texts have them in common:
 * letters of one computer under two names, equal and in the same place, that the other text hasn't seen.
 */
export function nameRewrittenLetters(current: Text, incoming: Text): [current: Letters, incoming: Letters] {
  const computers = findRestarted(current.letters, incoming.letters);
  if (computers.size === 0) return [current.letters, incoming.letters];
  const theirs = findUnseen(incoming, current, computers);
  const [ourNames, theirNames] = [new Map<number, Letter>(), new Map<number, Letter>()];
  for (const [place, letters] of findUnseen(current, incoming, computers))
    for (const [our, their] of pairEqual(current, letters, incoming, theirs.get(place) ?? [])) {
      const [ourActor, theirActor] = [actorOf(our.author), actorOf(their.author)];
      // Everybody has to choose the same name, and the first one is the shortest.
      if (
        ourActor.length < theirActor.length ||
        (ourActor.length === theirActor.length && ourActor < theirActor)
      )
        theirNames.set(their.at, our);
      else if (ourActor !== theirActor) ourNames.set(our.at, their);
    }
  return [rename(current.letters, ourNames), rename(incoming.letters, theirNames)];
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

/** The letters of these computers that the other text hasn't seen, by the letter before them that both texts have. */
function findUnseen(
  { letters }: Text,
  { letters: other }: Text,
  computers: ReadonlySet<string>,
): Map<string, Letter[]> {
  const known = new Set(listLetters(other).map(nameOf));
  let here: Letter[] = [];
  const found = new Map([["", here]]);
  for (const letter of listLetters(letters)) {
    const { author, number } = letter;
    if (known.has(nameOf(letter))) {
      here = [];
      found.set(nameOf(letter), here);
    } else if ((other.seen.get(author) ?? -1) < number && computers.has(firstNameOf(actorOf(author))))
      here.push(letter);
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

/** All letters of the shorter side, where the other one has them in that order: new words may have some in common by chance. */
function pairEqual(
  current: Text,
  ours: readonly Letter[],
  incoming: Text,
  theirs: readonly Letter[],
): [Letter, Letter][] {
  if (ours.length > theirs.length)
    return pairEqual(incoming, theirs, current, ours).map(([their, our]) => [our, their]);
  const pairs: [Letter, Letter][] = [];
  for (const their of theirs) {
    const our = ours[pairs.length];
    if (our && current.text[our.at] === incoming.text[their.at]) pairs.push([our, their]);
  }
  return pairs.length === ours.length ? pairs : [];
}

function rename(letters: Letters, names: ReadonlyMap<number, Letter>): Letters {
  if (names.size === 0) return letters;
  const runs: LetterRun[] = [];
  for (const letter of listLetters(letters)) {
    const { author, number } = names.get(letter.at) ?? letter;
    addRuns(runs, [{ author, first: number, length: 1 }]);
  }
  return { ...letters, runs };
}
