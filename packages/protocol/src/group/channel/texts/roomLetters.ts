import type { Letters } from "../../../texts/letters.js";
import { Runs } from "../../../texts/runs.js";

/**
 * Some names hold within one note only: those of authors who write without a room, and those of texts that were there before
 * anybody told their letters. In a room all names have to hold everywhere, since whoever is writing in a live note when it is
 * cleared goes on in the next one with all of its text. So the note stands before them there; `origin` is what it is in every
 * group.
 */
export const takeLetters = (letters: Letters, origin: string): Letters =>
  renameLetters(letters, origin, (name, tag) => {
    if (name === "") return name;
    if (!name.includes(" ")) return `${tag} ${name}`;
    return isVersionName(name) ? `${tag}:${name}` : name;
  });

/** The same letters as that note's group names them. */
export const shareLetters = (letters: Letters, origin: string): Letters =>
  renameLetters(letters, origin, (name, tag) => (name.startsWith(tag) ? name.slice(tag.length + 1) : name));

/** One that begins with the number of a write. A note's tag is longer, and may consist of digits alone. */
const isVersionName = (name: string): boolean => /^\d{1,15} /.test(name);

/** The same runs by their other names: mostly a room takes what it has just shared. */
const partners = new WeakMap<Runs, { readonly origin: string; readonly runs: Runs }>();

function renameLetters(
  letters: Letters,
  origin: string,
  rename: (name: string, tag: string) => string,
): Letters {
  const { ground, runs, seen } = letters;
  const tag = origin.slice(0, 16);
  const names = new Map(Array.from([ground, ...seen.keys()], (name) => [name, rename(name, tag)]));
  if ([...names].every(([name, renamed]) => name === renamed)) return letters;
  const known = partners.get(runs);
  const renamed =
    known?.origin === origin
      ? known.runs
      : Runs.of(Array.from(runs, (run) => ({ ...run, author: names.get(run.author)! })));
  partners.set(renamed, { origin, runs });
  return {
    ground: names.get(ground)!,
    runs: renamed,
    seen: new Map(Array.from(seen, ([name, last]) => [names.get(name)!, last])),
  };
}
