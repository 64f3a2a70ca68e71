/*
 * Joins two versions of a text that grew apart and checks the result in two ways. Random edits
 * build a shared base and two branches of it; the names in the joined pieces must match a plain
 * set rule, and a join of copied runs must give the same letters at the same places. A second test
 * joins 20,000 one-letter runs on each side within a time limit.
 */
import { createRandom } from "@vantorel/testing";
import { expect, test } from "vitest";
import { joinLetters } from "../../src/texts/joinLetters.js";
import { findSeen, joinLetterRuns, type Letters, writeLetters } from "../../src/texts/letters.js";
import { Runs } from "../../src/texts/runs.js";
import { findRunsOf } from "../../src/texts/textPieces.js";

/** The same letters as other objects: then all of them are looked at. */
const copy = (letters: Letters): Letters => ({
  ...letters,
  runs: Runs.of(Array.from(letters.runs, (run) => ({ ...run }))),
});

const listNames = ({ runs }: Letters): string[] =>
  Array.from(runs).flatMap(({ author, first, length }) =>
    Array.from({ length }, (_, index) => `${author} ${first + index}`),
  );

test("two texts that were typed in very many places are joined by what differs, as if everything was compared", () => {
  const random = createRandom(3);
  // Both ends can come up: pick(2) gives 0, 1 or 2, so edits may also be empty or lie at the very
  // end.
  const pick = (end: number) => Math.floor(random() * (end + 1));
  const write = (letters: Letters, name: string, times: number): Letters => {
    let written = letters;
    for (let time = 0; time < times; time++) {
      const at = pick(written.runs.length);
      const end = Math.min(written.runs.length, at + pick(2));
      // Replaces up to two letters with up to three new ones at the same place. Since nothing
      // before it moves, start and nextStart are equal.
      written = writeLetters(written, [{ start: at, end, nextStart: at, nextEnd: at + pick(3) }], name);
    }
    return written;
  };
  const runs = Runs.of([{ author: "", first: 0, length: 400 }]);
  let base: Letters = { ground: "", runs, seen: new Map([["", 399]]) };
  for (let round = 0; round < 40; round++) {
    base = write(base, `${round} both`, 20);
    // Both branches start from the same base, which itself never gets the names "1 one" and "2
    // two". A letter found on both sides therefore comes from the base. With zero edits a branch
    // is the base itself.
    const [current, incoming] = [write(base, "1 one", pick(8)), write(base, "2 two", pick(8))];
    const texts = {
      current: " ".repeat(current.runs.length),
      incoming: " ".repeat(incoming.runs.length),
    };
    for (const known of [base, undefined]) {
      const pieces = joinLetters(texts, current, incoming, known);
      const names = { base: listNames(base), current: listNames(current), incoming: listNames(incoming) };
      const joined = pieces.flatMap(({ from, length, ...piece }) => {
        const side = from === "incoming" ? "incoming" : "current";
        return names[side].slice(piece[side], piece[side] + length);
      });
      // A deletion on one side wins: a base letter that only the current side dropped is left out,
      // while a letter that the base never had stays.
      const isKept = (name: string) =>
        !names.base.includes(name) || (names.current.includes(name) && names.incoming.includes(name));
      const all = new Set([...names.current, ...names.incoming]);
      // Sorting leaves the order out of this check, but a letter that was joined twice would still
      // show, as the set holds it once.
      expect(joined.toSorted()).toEqual([...all].filter(isKept).sort());

      const compared = joinLetters(texts, copy(current), copy(incoming), known && copy(known));
      // Spells pieces out letter by letter, so that two results may cut the same letters into
      // different pieces and still be equal.
      const read = (all: typeof pieces) =>
        all.flatMap(({ length, from, ...piece }) =>
          Array.from(
            { length },
            (_, by) => `${from} ${piece.base + by} ${piece.current + by} ${piece.incoming + by}`,
          ),
        );
      expect(read(compared)).toEqual(read(pieces));
    }
  }
});

test("whatever names a member gives to thousands of letters, they are joined within a moment", () => {
  // Of equal numbers, either each one ends a part of the runs or none does.
  const write = (name: string): Letters => {
    const authors = Array.from({ length: 10_000 }, (_, index) => [
      `${index} both`,
      `${index} ${name}`,
    ]).flat();
    const runs = Runs.of(authors.map((author) => ({ author, first: 7, length: 1 })));
    return { ground: "", runs, seen: findSeen(runs) };
  };
  const text = "a".repeat(20_000);
  const [current, incoming] = [write("one"), write("two")];
  const start = performance.now();
  const pieces = joinLetters({ current: text, incoming: text }, current, incoming);
  const kept = { current: findRunsOf("current", pieces), incoming: findRunsOf("incoming", pieces) };
  // 10,000 shared letters and 10,000 of each side's own make 30,000.
  expect(joinLetterRuns(kept, current, incoming).runs.length).toBe(30_000);
  expect(performance.now() - start).toBeLessThan(5000);
});
